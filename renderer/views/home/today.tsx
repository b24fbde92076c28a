/*
 * Shows up to five due tasks on the start view, each opening in the tasks view. One reading
 * supplies the rows, the count in the heading and the choice between an empty remark, a failure
 * and placeholders. The arrow keys are handled on the list itself, by finding the row that has the
 * focus.
 */
import { ArrowRight } from 'lucide-react';
import { useNavigation } from '../../app/route.tsx';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { AnswerButton } from '../tasks/agent/answer-button.tsx';
import { faultText } from '../tasks/faults.ts';
import { TaskRow } from '../tasks/row.tsx';
import { UNFILTERED } from '../tasks/sections.ts';
import { statusGroup, type Task } from '../tasks/task.ts';
import css from './home.module.css';
import { moveWithArrows } from './row-keys.ts';

/**
 * Serves as the limit of the query, as the number of placeholder rows and as the mark from which
 * the heading speaks of the first tasks.
 */
const MAX_TASKS = 5;

/** The first tasks that are due. */
export function Today({ today }: { readonly today: string }) {
  const { t } = useTexts();
  const { go } = useNavigation();
  const { value, fault, reload } = useReading('tasks.list', {
    query: {
      ...UNFILTERED,
      status: 'today',
      dueThrough: today,
      cursor: null,
      limit: MAX_TASKS,
    },
  });
  // Empty until the reading answers, so the heading shows no count and the list has no rows.
  const tasks = value?.items ?? [];
  const open = ({ id }: Task) => go({ view: 'tasks', taskId: id });
  // A value wins over a fault, so tasks that were read stay in sight when a reload fails. Without
  // a value, the fault 'saved' keeps the placeholders and is not worded as a failure.
  return (
    <section className={css.today} aria-labelledby="today">
      <div className={css.head}>
        <h2 id="today">{t('common.today')}</h2>
        {tasks.length > 0 && (
          <span>
            {/* The runtime answers no more than these, however many are due. */}
            {tasks.length < MAX_TASKS
              ? t('home.tasks', { count: tasks.length })
              : t('home.firstTasks', { count: MAX_TASKS })}
          </span>
        )}
        <Button small look="quiet" onClick={() => go({ view: 'tasks' })}>
          {t('home.allTasks')}
          <ArrowRight size={14} strokeWidth={2} aria-hidden="true" />
        </Button>
      </div>
      {value ? (
        tasks.length === 0 && <p className={css.nothing}>{t('home.nothingDue')}</p>
      ) : fault && fault !== 'saved' ? (
        <Failure title={t('tasks.listFailed')} text={faultText(t, fault)} onRetry={reload} />
      ) : (
        <SkeletonRows count={MAX_TASKS} />
      )}
      <ul className={css.tasks} onKeyDown={moveWithArrows}>
        {tasks.map((task) => (
          <li key={task.id}>
            <TaskRow
              roomy
              task={task}
              action={<NextStep task={task} onOpen={open} />}
              onOpen={() => open(task)}
            />
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * The row's action follows the task's group: a remark while the agent works, an answer button when
 * somebody is needed. In other groups the result is false, which React renders as nothing.
 */
function NextStep({ task, onOpen }: { readonly task: Task; readonly onOpen: (task: Task) => void }) {
  const { t } = useTexts();
  const group = statusGroup(task);
  if (group === 'agent_working')
    return <span className={css.working}>{t('tasks.groups.agent_working')}</span>;
  return group === 'needs_someone' && <AnswerButton task={task} onOpen={onOpen} />;
}
