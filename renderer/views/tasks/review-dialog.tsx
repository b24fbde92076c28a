/*
 * Asks for a score and a comment on a task and sends them as one review command. Both live in a
 * draft kept under the task's id, not in the dialog's own state, and every change writes the whole
 * draft. The draft is cleared only after the command went through, so a refusal leaves the dialog
 * open with everything still in it.
 */
import { Radio, RadioGroup, RadioProvider } from '@ariakit/react/radio';
import { z } from 'zod';
import { useDraft } from '../../app/drafts.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, useRefusal } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { TextArea } from '../../parts/field.tsx';
import { CloudButton } from './cloud-button.tsx';
import type { TaskSteps } from './commands.ts';
import css from './panel.module.css';
import type { Task } from './task.ts';

const SCORES = [1, 2, 3, 4, 5] as const;
const MAX_COMMENT_LENGTH = 32_768;
const DraftSchema = z.object({ score: z.number(), comment: z.string() });
/**
 * A score of 0 means that none is chosen yet. It lies outside `SCORES`, and the send button stays
 * off while it stands.
 */
const NOTHING_WRITTEN = { score: 0, comment: '' };

interface ReviewDialogProps {
  readonly task: Task;
  readonly steps: TaskSteps;
  readonly onClose: () => void;
}

export function ReviewDialog({ task, steps, onClose }: ReviewDialogProps) {
  const { t, numbers } = useTexts();
  // The key holds the task's id, so reviews of different tasks do not share a draft.
  const { draft, setDraft, clearDraft, draftWarning } = useDraft(
    `review:${task.id}`,
    DraftSchema,
    () => NOTHING_WRITTEN,
  );
  const { score, comment } = draft;
  const [fault, setFault] = useRefusal();
  const send = async () => {
    const command = {
      kind: 'review',
      taskId: task.id,
      expectedRevision: task.revision,
      score,
      comment,
    } as const;
    const refusal = await steps.run(command);
    // Set before the check, so that a null result also removes the message of an earlier attempt.
    setFault(refusal);
    if (refusal !== null) return;
    // Reached only when nothing was refused. Cancelling goes straight to `onClose` and so does not
    // clear the draft.
    clearDraft();
    onClose();
  };
  // The radio group gets null for a score of 0, so no button is marked at first.
  return (
    <Dialog title={t('tasks.reviewTitle')} onClose={onClose}>
      <DialogText>{t('tasks.reviewText')}</DialogText>
      <RadioProvider
        value={score === 0 ? null : score}
        setValue={(value) => setDraft({ ...draft, score: Number(value) })}
      >
        <RadioGroup aria-label={t('tasks.score')} className={css.scores}>
          {SCORES.map((value) => (
            <Radio key={value} value={value} className={css.score} render={<button type="button" />}>
              {numbers.format(value)}
            </Radio>
          ))}
        </RadioGroup>
      </RadioProvider>
      <TextArea
        label={t('tasks.reviewComment')}
        rows={3}
        maxLength={MAX_COMMENT_LENGTH}
        value={comment}
        onChange={(event) => setDraft({ ...draft, comment: event.currentTarget.value })}
      />
      {draftWarning}
      {fault && <FaultLine>{fault}</FaultLine>}
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <CloudButton
          look="filled"
          off={score === 0}
          working={steps.working === 'review'}
          onClick={() => void send()}
        >
          {t('tasks.sendReview')}
        </CloudButton>
      </DialogActions>
    </Dialog>
  );
}
