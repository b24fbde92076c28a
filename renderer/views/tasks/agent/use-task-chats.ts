import { useEffect, useMemo } from 'react';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { compareCodeUnits } from '../../../../main/contracts/values/text.ts';
import { useCellValue } from '../../../data/cell.ts';
import { pickTaskChatSession } from '../../../rules/tasks.ts';
import { useChats } from '../../chats/state/context.tsx';
import type { Task } from '../task.ts';

/** The chats of these tasks and of their workflow that lie on this computer, the newest first. */
export function useTaskChats(taskIds: readonly string[], workflowId?: string): readonly HarnessSession[] {
  const { directory } = useChats();
  const sessions = useCellValue(directory.state, (state) => state.sessions);
  const key = taskIds.join();
  const ids = useMemo(() => new Set(key.split(',').filter(Boolean)), [key]);
  useEffect(() => {
    for (const id of ids) void directory.readTask(id);
  }, [directory, ids]);
  return useMemo(
    () =>
      [...sessions.values()]
        .filter(({ taskId, workflowRunId }) =>
          taskId ? ids.has(taskId) : workflowId && workflowRunId === workflowId,
        )
        .filter(({ isSubagent }) => !isSubagent)
        .toSorted((left, right) => compareCodeUnits(right.createdAt, left.createdAt)),
    [sessions, ids, workflowId],
  );
}

/** The chat in which the task's agent works or last worked. A fork of it is only the member's copy. */
export function useRunChat(task: Task): HarnessSession | undefined {
  const chats = useTaskChats(task.execution === 'user' ? [] : [task.id]).filter(
    ({ lifecycle }) => lifecycle === 'active',
  );
  const originals = chats.filter(({ parentSessionId }) => !chats.some(({ id }) => id === parentSessionId));
  // A task that was made of a fork has no chat without a parent.
  return pickTaskChatSession(task, originals) ?? originals[0];
}
