import { useEffect, useRef } from 'react';
import { useRuntime } from '../../../data/context.tsx';
import { settle } from '../../../data/outcome.ts';
import { may, type Task } from '../task.ts';

/** Opening a task whose agent failed before it began runs it again. The runtime decides whether that repeats nothing. */
export function useRelaunchUnstarted(task: Task): void {
  const { desktop, readings } = useRuntime();
  const { id: taskId, revision: expectedRevision } = task;
  const hasFailed = task.status === 'error' && task.runStatus === 'failed' && may(task, 'reset');
  // Once per opening: the new run may be refused for the same reason, such as a usage limit.
  const hasRelaunched = useRef(false);
  useEffect(() => {
    if (!hasFailed || hasRelaunched.current) return;
    const reply = desktop.product['tasks.relaunchUnstarted'](
      { taskId, expectedRevision },
      crypto.randomUUID(),
    );
    void settle(reply).then((outcome) => {
      if (!outcome.ok || !outcome.value) return;
      hasRelaunched.current = true;
      readings.put('tasks.load', { taskId }, outcome.value);
    });
  }, [desktop, readings, hasFailed, taskId, expectedRevision]);
}
