import { z } from 'zod';
import { useDraft } from '../../../app/drafts.tsx';
import { LetterSchema, type Letter } from './letter.ts';

const MAX_KEPT = 20;

const DetailsSchema = LetterSchema.pick({
  mode: true,
  sourceMessageId: true,
  bcc: true,
  attachmentPaths: true,
});
const KeptSchema = z.array(z.object({ id: z.string(), details: DetailsSchema }));

/** What the Scheduled folder does not tell of a mail, kept so that it can be edited or tried again in full. */
export function useScheduledDetails() {
  const { draft: kept, changeDraft } = useDraft('mail:scheduled', KeptSchema, () => []);
  return {
    find: (queuedId: string) => kept.find(({ id }) => id === queuedId)?.details,
    add: (id: string, letter: Letter) =>
      changeDraft((all) => [{ id, details: DetailsSchema.parse(letter) }, ...all].slice(0, MAX_KEPT)),
  };
}
