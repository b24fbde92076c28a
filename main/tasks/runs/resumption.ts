import { randomUUID } from 'node:crypto';
import type { TaskRecord } from '../../repositories/records.ts';
import { hasCloudCode, isLastingCloudRefusal } from '../access/errors.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { runPromptId, withIds, type TaskAgentDispatch } from '../journal/record.ts';

type Resumption = NonNullable<TaskAgentDispatch['resumption']>;

const WORKING_STATUSES: ReadonlySet<TaskRecord['status']> = new Set([
  'in_progress',
  'needs_input',
  'error',
  'needs_review',
  'completed',
  'waiting',
]);

/** Whether a prompt in its chat continues the task's run. */
export function takesFollowUps({ status, archivedAt, executionType }: TaskRecord): boolean {
  return WORKING_STATUSES.has(status) && archivedAt === null && executionType !== 'user';
}

/** Whether a turn that was cut off may go on. */
export function takesContinuation(
  { dismissedQuestions }: TaskAgentDispatch,
  { status, runStatus }: TaskRecord,
): boolean {
  // An approval that the run waited for is lost with the engine, and only the agent can ask for it again.
  const hasLostItsWait =
    status === 'needs_input' && runStatus === 'waiting_for_input' && !dismissedQuestions?.length;
  return status === 'in_progress' || hasLostItsWait || (status === 'error' && runStatus === 'reconciling');
}

/** A member's prompt opens a finished task again. The executor's own, after a turn that was cut off, must not. */
export function mayResume(record: TaskAgentDispatch, task: TaskRecord, promptId: string): boolean {
  const isContinuation = record.interrupted?.continuationMessageId === promptId;
  return takesFollowUps(task) && (!isContinuation || takesContinuation(record, task));
}

export function newResumption(promptMessageId: string, expectedRevision: number): Resumption {
  return { launchId: randomUUID(), promptMessageId, expectedRevision };
}

/** Moves the run to the launch of its pending resumption, in the cloud and then here. Returns whether it moved. */
export async function resumeDispatch(run: TaskRunContext, record: TaskAgentDispatch): Promise<boolean> {
  const { state, journal } = run;
  const { resumption, taskId, launchId } = record;
  if (!resumption || record.sessionId === null) return false;
  const end = state.keys.begin(taskId, 'resuming');
  if (!end) return false;
  const stillPending = () => {
    const stored = journal.current(record);
    return stored?.resumption?.launchId === resumption.launchId ? stored : null;
  };
  // Whatever becomes of it, the next pass has something to follow up.
  state.keys.markUrgent(taskId);
  try {
    if (resumption.retry) run.requireActivation();
    const task = await resumeInCloud(run, record, resumption).catch((error: unknown) => {
      run.check();
      const stored = isLastingCloudRefusal(error) ? stillPending() : null;
      if (stored) journal.amend(stored, withoutResumption(stored, resumption));
      throw error;
    });
    const stored = state.keys.isResetting(taskId) ? null : stillPending();
    if (!stored || task.id !== taskId || task.organizationId !== run.access.scope.organizationId)
      return false;
    if (task.runId !== resumption.launchId) {
      journal.forget(stored);
      return false;
    }
    const resumed = resumedRecord(stored, resumption, task.revision);
    if (!journal.save(resumed, { replacesLaunchId: launchId })) return false;
    state.reports.changed(taskId);
    if (resumption.retry || resumed.resumption || resumed.terminal) state.keys.recoverSoon(taskId);
    return true;
  } finally {
    end();
  }
}

async function resumeInCloud(run: TaskRunContext, record: TaskAgentDispatch, resumption: Resumption) {
  const { launchId, promptMessageId, retry } = resumption;
  const send = (expectedRevision: number) => {
    const request = {
      ...run.identity(record),
      previousLaunchId: record.launchId,
      launchId,
      promptMessageId,
      expectedRevision,
    };
    return run.cloud((cloud, signal) =>
      (retry ? cloud.resumeTaskRetry : cloud.resumeTaskAgentRun)(request, signal),
    );
  };
  try {
    return await send(resumption.expectedRevision);
  } catch (error) {
    // A colleague's edit must not cost the member their follow-up.
    const task = hasCloudCode(error, 'stale_revision') ? await run.loadTask(record.taskId) : null;
    const stillFits =
      task?.runId === record.launchId &&
      (retry ? task.status === 'waiting' : mayResume(record, task, promptMessageId));
    if (!stillFits) throw error;
    return send(task.revision);
  }
}

/** The first queued prompt becomes the next resumption. */
export function nextInQueue(stored: TaskAgentDispatch, expectedRevision: number): Partial<TaskAgentDispatch> {
  const [next, ...queuedPromptIds] = stored.queuedPromptIds ?? [];
  if (next === undefined) return {};
  const resumption = newResumption(next, expectedRevision);
  return { resumption, queuedPromptIds, awaitingPrompt: stored.activePromptId !== next };
}

function withoutResumption(stored: TaskAgentDispatch, refused: Resumption): Partial<TaskAgentDispatch> {
  return {
    resumption: undefined,
    awaitingPrompt: false,
    supersededPromptIds: withIds(stored.supersededPromptIds, refused.promptMessageId),
    ...nextInQueue(stored, refused.expectedRevision),
  };
}

/** Only the chat, what is known of its prompts and the answers still owed pass on to the new launch. */
function resumedRecord(
  stored: TaskAgentDispatch,
  resumption: Resumption,
  revision: number,
): TaskAgentDispatch {
  const { taskId, sessionId, childWork, activePromptId, terminal } = stored;
  const { launchId, promptMessageId, retry } = resumption;
  const left = withIds(
    stored.supersededPromptIds,
    runPromptId(stored),
    terminal?.promptMessageId ?? promptMessageId,
  );
  return {
    taskId,
    sessionId,
    launchId,
    phase: retry ? 'ready' : 'admitted',
    prepared: retry,
    receiptConfirmed: !retry,
    childWork,
    promptMessageId,
    owedPromptId: stored.owedPromptId ?? runPromptId(stored),
    publishedReplyIds: stored.publishedReplyIds,
    adoptedChat: stored.adoptedChat && { initializing: false, waitingForNextPrompt: false },
    activePromptId,
    awaitingPrompt: activePromptId ? activePromptId !== promptMessageId : (stored.awaitingPrompt ?? false),
    supersededPromptIds: left.filter((id) => id !== promptMessageId),
    terminal: terminal?.promptMessageId === promptMessageId ? terminal : undefined,
    ...nextInQueue(stored, revision),
  };
}
