import { z } from 'zod';
import { useDraft } from '../../../app/drafts.tsx';
import { LetterSchema, type Letter } from './letter.ts';

const MAX_KEPT = 20;

const DetailsSchema = LetterSchema.pick({
  mode: true,
  sourceMessageId: true,
  sourceThreadId: true,
  bcc: true,
  attachmentPaths: true,
  forwarded: true,
});
const KeptSchema = z.array(z.object({ id: z.string(), details: DetailsSchema }));

/** What the folders do not tell of a mail that was scheduled or saved, kept so that it can be taken up again in full. */
export function useLetterDetails(state: 'scheduled' | 'saved') {
  const { draft: kept, changeDraft } = useDraft(`mail:${state}`, KeptSchema, () => []);
  return {
    find: (sought: string) => kept.find(({ id }) => id === sought)?.details,
    add: (id: string, letter: Letter) =>
      changeDraft((all) => [{ id, details: DetailsSchema.parse(letter) }, ...all].slice(0, MAX_KEPT)),
  };
}
