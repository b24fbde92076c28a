/*
 * Starts a failed task afresh if its journal record and its chat both show that no work began.
 * Conditions are checked from the cheapest to the chat itself, then the task is reset in the cloud
 * and launched under the new revision. `state.relaunchedRuns` limits this to one attempt per
 * launch, and `relaunchPending` feeds in the tasks that `reportTurnEnd` has put into
 * `state.pendingRelaunches`.
 */
import type { TaskRecord } from '../../repositories/records.ts';
import { TaskRunContext } from '../access/run-context.ts';
import type { ExecutorState } from '../executor/state.ts';
import { isAtRest, readChat, readMessages } from '../history/reads.ts';
import type { TaskAgentDispatch } from '../journal/record.ts';
import { launchAnnounced } from '../launch/launch.ts';
import { resetRun } from '../runs/ends.ts';

/**
 * Runs a task again whose first message the engine never took, which repeats nothing. Without a revision it is the
 * executor's own idea, and is tried once. Returns the reset task, or null when nothing was relaunched.
 */
export async function relaunchUnstarted(
  state: ExecutorState,
  taskId: string,
  revision?: number,
): Promise<TaskRecord | null> {
  const automatic = revision === undefined;
  await state.keys.recovered(taskId);
  const run = state.draining || state.keys.isInUse(taskId) ? null : TaskRunContext.tryOpen(state);
  const record = run?.journal.readOrReport(taskId, (error) =>
    state.reports.failure(error, 'recovery', taskId),
  );
  // The new launch is given `relaunchOf`, so if it fails too, the executor does not start a third
  // by itself. A caller with a revision still may.
  if (!run || !record || (automatic && record.relaunchOf)) return null;
  const { launchId } = record;
  if (state.relaunchedRuns.has(launchId)) return null;
  const task = await run.loadTask(taskId);
  const hasFailed = task?.status === 'error' && task.runStatus === 'failed' && task.runId === launchId;
  // A caller that saw revision 4 gets null once the task is at 5. Without a revision this
  // comparison cannot fail.
  if (!hasFailed || (revision ?? task.revision) !== task.revision) return null;
  // Two calls can both pass the first check and wait here. The second check and the `add` have no
  // await between them, so only one goes on.
  if (!(await neverStarted(run, record)) || state.relaunchedRuns.has(launchId)) return null;

  state.relaunchedRuns.add(launchId);
  state.reports.log('info', 'relaunch.started', {
    stage: 'relaunch',
    taskId,
    reason: automatic ? 'failure' : 'opened',
  });
  const reset = await resetRun(state, taskId, task.revision);
  state.reports.changed(taskId);
  // Not awaited: the caller gets the reset task at once, and a launch that fails later is only
  // reported.
  launchAnnounced(state, { taskId, revision: reset.revision, automatic: false, relaunchOf: launchId }).catch(
    (error: unknown) => state.reports.failure(error, 'relaunch', taskId),
  );
  return reset;
}

async function neverStarted(run: TaskRunContext, record: TaskAgentDispatch): Promise<boolean> {
  const {
    phase,
    terminal,
    receiptConfirmed,
    promptMessageId,
    resumption,
    adoptedChat,
    childWork = [],
  } = record;
  // Each of these is a trace of a prompt taken or work begun, and one is enough to rule out a
  // relaunch.
  const hasBegun = receiptConfirmed || promptMessageId || resumption || adoptedChat || childWork.length > 0;
  if ((phase !== 'dispatching' && phase !== 'ready') || terminal?.status !== 'failed' || hasBegun)
    return false;
  try {
    const chat = await readChat(run, record);
    return !chat || (isAtRest(chat) && (await readMessages(run, record)).length === 0);
  } catch (error) {
    run.check();
    run.state.reports.failure(error, 'recovery', record.taskId);
    // An unreadable chat proves nothing, so the run counts as started.
    return false;
  }
}

export async function relaunchPending(run: TaskRunContext): Promise<void> {
  const { state } = run;
  // The loop goes over a copy because the set changes while the relaunches are awaited.
  for (const taskId of Array.from(state.pendingRelaunches)) {
    if (!run.isCurrent) return;
    if (!run.activationReady) return state.deferActivation();
    // Removed only after both checks, so tasks not reached stay pending, but before the attempt,
    // so one that fails is not repeated from here.
    state.pendingRelaunches.delete(taskId);
    await relaunchUnstarted(state, taskId).catch((error: unknown) =>
      state.reports.failure(error, 'relaunch', taskId),
    );
  }
}
