/*
 * Keeps the wake-up timer of a waiting task and, once its time has come, prepares a prompt, enters
 * it in the journal as a resumption and dispatches that. A due task whose chat is busy or has
 * messages queued is left as it is for a later look. A chat that is gone or no longer active ends
 * the wait through cancelWait.
 */
import { randomUUID } from 'node:crypto';
import { taskWakeUpPrompt } from '../../contracts/work-items/launch-prompt.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { isAtRest, observeChat } from '../history/reads.ts';
import { hasPendingChildren } from '../journal/child-work.ts';
import { taskAgentMessageId } from '../journal/identities.ts';
import type { TaskAgentDispatch } from '../journal/record.ts';
import { hasQueuedMessages } from '../runs/queries.ts';
import { resumeDispatch } from '../runs/resumption.ts';
import { prepareLaunch } from './preparation.ts';

/** Looks after a task whose agent asked to be woken later, and wakes it in its own chat when the time has come. */
export async function retryWaiting(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
): Promise<void> {
  const { state, journal } = run;
  const { taskId, sessionId } = record;
  if (sessionId === null || task.retryAt === null) return state.wakeups.clear(taskId);
  const chat = await observeChat(run, record);
  if (record.retryCancellationRequested || chat?.lifecycle !== 'active') return cancelWait(run, record, task);
  const wakeAt = Date.parse(task.retryAt);
  if (state.takesWork) state.wakeups.schedule(taskId, wakeAt);
  if (wakeAt > state.now()) return;

  state.keys.markUrgent(taskId);
  if (!isAtRest(chat) || hasPendingChildren(journal.current(record))) return;
  if (await hasQueuedMessages(state, taskId, sessionId)) return;
  run.requireActivation();
  const launchId = randomUUID();
  const retry = await prepareLaunch(run, task, launchId, taskWakeUpPrompt(task));
  // Preparing takes a while, and a member may have written meanwhile, so the queue is asked again
  // before the wake-up is entered.
  if ((await hasQueuedMessages(state, taskId, sessionId)) || state.acceptedPromptWork.has(taskId)) return;
  run.check();
  // Made from the same launch id as the message id inside the prepared prompt, so the two agree.
  const promptMessageId = taskAgentMessageId(launchId);
  const resuming = journal.amend(record, {
    resumption: { launchId, promptMessageId, expectedRevision: task.revision, retry },
  });
  if (resuming) await resumeDispatch(run, resuming);
}

export async function cancelWait(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  task: TaskRecord,
): Promise<void> {
  run.state.wakeups.clear(task.id);
  // Entered before the cloud is asked. If that request fails, the next look finds the mark and
  // cancels again instead of waking the agent.
  run.journal.amend(record, { retryCancellationRequested: true });
  const request = { ...run.identity(record), expectedRevision: task.revision };
  if (await run.cloud((cloud, signal) => cloud.cancelTaskRetry(request, signal)))
    run.state.reports.changed(task.id);
}
