import { useIsOffline, useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Select } from '../../parts/menu.tsx';
import { useTaskSteps } from './commands.ts';
import css from './panel.module.css';
import type { Task } from './task.ts';

/** How often the agent may still pause and look again. The owner can only lower the number. */
export function RetriesProperty({ task }: { readonly task: Task }) {
  const { t, numbers } = useTexts();
  const offline = useIsOffline();
  const steps = useTaskSteps();
  const { value: left, reload } = useReading('tasks.retryRemaining', { taskId: task.id });
  if (typeof left !== 'number') return null;
  const lower = async (remaining: number) => {
    if (remaining === left) return;
    await steps.runAndTell({
      kind: 'reduce_retries',
      taskId: task.id,
      expectedRevision: task.revision,
      remaining,
    });
    reload();
  };
  return (
    <div className={css.property}>
      <dt>{t('tasks.retriesLeft')}</dt>
      <dd>
        <Select
          look="property"
          label={t('tasks.retriesLeft')}
          off={offline || left === 0}
          value={String(left)}
          options={Array.from({ length: left + 1 }, (_, less) => ({
            value: String(left - less),
            label: numbers.format(left - less),
          }))}
          onChange={(value) => void lower(Number(value))}
        />
      </dd>
    </div>
  );
}
