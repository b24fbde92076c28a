/*
 * Says why the change of one field is not saved, and offers two buttons that hand the field to
 * retry or discard of the task's TaskChanges.
 */
import { useTexts } from '../../i18n/context.tsx';
import { LinkButton } from '../../parts/button.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import type { Change, TaskChanges, TaskField } from './changes.ts';
import { faultText } from './faults.ts';

interface ChangeNoteProps {
  readonly field: TaskField;
  readonly change: Change | undefined;
  readonly changes: TaskChanges;
  /** What somebody else chose meanwhile, in words. */
  readonly theirs: string;
}

/** Stands under a value that could not be saved; the value itself stays. */
export function ChangeNote({ field, change, changes, theirs }: ChangeNoteProps) {
  const { t } = useTexts();
  // Three phases get past this line: conflict, restored and failed. The last takes its words from
  // the fault, with "unknown" in place of null.
  if (!change || change.phase === 'saving') return null;
  // In a conflict, retry sets the member's value against the one now seen, so the button says
  // keepMine.
  const conflict = change.phase === 'conflict';
  const restored = change.phase === 'restored';
  return (
    <FaultLine>
      {conflict
        ? t('tasks.changedByOther', { value: theirs })
        : restored
          ? t('tasks.notSavedYet')
          : faultText(t, change.fault ?? 'unknown')}
      <LinkButton onClick={() => changes.retry(field)}>
        {t(conflict ? 'tasks.keepMine' : restored ? 'common.save' : 'common.retry')}
      </LinkButton>
      <LinkButton onClick={() => changes.discard(field)}>
        {t(conflict ? 'tasks.takeTheirs' : 'tasks.discard')}
      </LinkButton>
    </FaultLine>
  );
}
