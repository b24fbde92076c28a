/*
 * Combines the model choice of the draft with an otherwise empty prompt, so that a reply carries
 * none of the draft's text.
 */
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useCellValue } from '../../../data/cell.ts';
import { useLastModel, useModelChoice } from '../composer/models.ts';
import { useChats } from '../state/context.tsx';
import { MAX_FOLLOW_UPS } from '../state/outbox.ts';
import { EMPTY_PROMPT } from '../state/prompts.ts';

/** Sends a text as the member's next message, beside their draft. Null while the chat cannot take one. */
export function useReply(session: HarnessSession): ((text: string) => void) | null {
  const outbox = useChats().outbox(session.id);
  const selectedModelId = useCellValue(outbox.record, ({ draft }) => draft.selectedModelId);
  const modelVariant = useCellValue(outbox.record, ({ draft }) => draft.modelVariant);
  const queueFull = useCellValue(outbox.record, ({ followUps }) => followUps.length >= MAX_FOLLOW_UPS);
  const { choice } = useModelChoice(
    { ...EMPTY_PROMPT, selectedModelId, modelVariant },
    useLastModel(session),
  );
  // A chat without a usable model, with a full queue of follow-ups or in the archive gives null.
  // The form and the buttons turn themselves off on null.
  if (!choice || queueFull || session.lifecycle === 'archived') return null;
  return (text) => void outbox.sendOrQueue({ ...EMPTY_PROMPT, ...choice, text });
}
