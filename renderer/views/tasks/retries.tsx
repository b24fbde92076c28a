/*
 * Shows how many looks an agent has left and lets the number be lowered through a menu. The number
 * comes from a reading of its own, not from the task, so it is read again after each attempt to
 * change it.
 */
import { useIsOffline, useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Select } from '../../parts/menu.tsx';
import { useTaskSteps } from './commands.ts';
import css from './panel.module.css';
import type { Task } from './task.ts';

/** The cloud lowers it to no other number. */
const LOWER = [5, 4, 3, 2, 1, 0];

/** How often the agent may still pause and look again. The owner can only lower the number. */
export function RetriesProperty({ task }: { readonly task: Task }) {
  const { t } = useTexts();
  const offline = useIsOffline();
  const steps = useTaskSteps();
  const { value: left, reload } = useReading('tasks.retryRemaining', { taskId: task.id });
  // Without a number the whole row is left out, not shown empty.
  if (typeof left !== 'number') return null;
  const lower = async (remaining: number) => {
    // The present number is among the options, and picking it must not send a command.
    if (remaining === left) return;
    await steps.runAndTell({
      kind: 'reduce_retries',
      taskId: task.id,
      expectedRevision: task.revision,
      remaining,
    });
    reload();
  };
  // With 3 left the options are 3, 2, 1, 0; the filter keeps 3 from appearing twice. At 0 nothing
  // lower remains, so the menu is off.
  return (
    <div className={css.property}>
      <dt>{t('tasks.looksAgain')}</dt>
      <dd>
        <Select
          look="property"
          label={t('tasks.looksAgain')}
          off={offline || left === 0}
          value={String(left)}
          options={[left, ...LOWER.filter((count) => count < left)].map((count) => ({
            value: String(count),
            label: t('tasks.looksLeft', { count }),
          }))}
          onChange={(value) => void lower(Number(value))}
        />
      </dd>
    </div>
  );
}
