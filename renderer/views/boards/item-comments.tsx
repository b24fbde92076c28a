import { useReading } from '../../data/context.tsx';
import { CommentField, Comments } from '../tasks/comments.tsx';
import type { Step } from '../workflows/steps.ts';
import css from './item.module.css';

/** Each task costs a request. Comments of earlier ones are in their own panels. */
const MAX_TASKS = 12;

/** Comments belong to tasks: an item shows those of the tasks it has reached, and new ones go to its current task. */
export function ItemComments({
  steps,
  current,
}: {
  readonly steps: readonly Step[];
  readonly current: Step;
}) {
  const { value: task } = useReading('tasks.load', { taskId: current.id });
  const others = steps
    .filter(({ id, status }) => id !== current.id && status !== 'blocked')
    .slice(-MAX_TASKS);
  return (
    <div className={css.comments}>
      {others.map(({ id, title }) => (
        <Comments key={id} taskId={id} heading={title} hideEmpty />
      ))}
      <Comments key={current.id} taskId={current.id} heading={current.title} />
      {task && <CommentField key={`field:${task.id}`} task={task} />}
    </div>
  );
}
