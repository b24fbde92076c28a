import { fieldsOf } from '../../contracts/values/records.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { hasCloudCode, isLastingCloudRefusal } from '../access/errors.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { continueChatAdoption } from '../adoption/adopt.ts';
import { isAtRest, readChat } from '../history/reads.ts';
import { isContinuing, journalKey, type TaskAgentDispatch } from '../journal/record.ts';
import { cancelWait, retryWaiting } from '../launch/waits.ts';
import { publishReplies, recoverClosingReply } from '../runs/closing-reply.ts';
import { cancelDispatch, revokeRun } from '../runs/ends.ts';
import { continueInterrupted } from '../runs/interruption.ts';
import { nextInQueue, resumeDispatch, takesFollowUps } from '../runs/resumption.ts';
import { recoverFinishedTask } from './finished.ts';
import { recoverLiveRun } from './live.ts';
import { finalizeRun, reportTurnEnd, type Step } from './outcomes.ts';

/** Each further look follows a step forward, so a handful is all that a record can need. */
const MAX_LOOKS = 6;

/** Compares a record with the cloud's task and the engine's chat, and takes the next step towards a settled run. */
export async function recoverLaunch(run: TaskRunContext, key: string): Promise<void> {
  let hasDoubtedAuthority = false;
  for (let looks = 0; looks < MAX_LOOKS; looks += 1) {
    const record = run.journal.read(key);
    if (!record || journalKey(record) !== key) return;
    const step = await nextStep(run, record);
    if (step === 'authority_lost') {
      // The task that was read may be older than the cloud's no, so it is read once more.
      if (hasDoubtedAuthority) return revokeRun(run, record);
      hasDoubtedAuthority = true;
    } else if (step !== 'look_again') return;
  }
}

async function nextStep(run: TaskRunContext, record: TaskAgentDispatch): Promise<Step> {
  const { state, journal, access } = run;
  if (record.retired && !isContinuing(record) && !record.revoked) return reviveRetired(run, record);
  run.check();
  if (state.keys.isResuming(record.taskId)) return state.keys.markUrgent(journalKey(record));
  if (record.revoked) {
    await cancelDispatch(run, record);
    return journal.delete(journalKey(record));
  }
  if (record.resumption) {
    await resumeDispatch(run, record);
    return;
  }
  if (record.adoptedChat?.initializing) return continueChatAdoption(run, record);
  if (record.phase === 'claiming') return repeatClaim(run, record);

  const task = await run.loadTask(record.taskId).catch((error: unknown) => {
    run.check();
    if (hasCloudCode(error, 'permission_denied', 'not_found')) return null;
    throw error;
  });
  const current = state.keys.isResetting(record.taskId) ? null : journal.current(record);
  if (!current) return;
  if (current.resumption) return 'look_again';
  if (!task) return abandon(run, current);
  if (task.id !== record.taskId || task.organizationId !== access.scope.organizationId) {
    throw new Error('Invalid task recovery destination');
  }
  if (task.ownerId !== access.scope.accountId || task.runId !== record.launchId)
    return revokeRun(run, current);
  if (task.archivedAt !== null) return endArchived(run, current, task);
  if (current.queuedPromptIds?.length) return takeQueued(run, current, task);
  if (task.status === 'waiting') {
    if (current.phase === 'admitted') await publishReplies(run, current, task);
    return retryWaiting(run, current, task);
  }
  state.wakeups.clear(task.id);
  // A run at work is looked at in every pass, however many finished ones the journal holds.
  if (task.status === 'in_progress') state.keys.markUrgent(task.id);
  if (await continueInterrupted(run, current, task)) return;
  return stepByStatus(run, journal.current(record) ?? current, task);
}

/** The member wrote in the chat while the cloud could not be asked whether the run goes on. */
function takeQueued({ journal }: TaskRunContext, record: TaskAgentDispatch, task: TaskRecord): Step {
  const next = takesFollowUps(task) ? nextInQueue(record, task.revision) : { queuedPromptIds: [] };
  if (journal.amend(record, next)) return 'look_again';
}

/** A cloud that was restored from a backup takes a run for unfinished that has long ended here. */
async function reviveRetired(run: TaskRunContext, record: TaskAgentDispatch): Promise<Step> {
  const { cache, scope } = run.access;
  const copy = fieldsOf(cache.getRecord(scope, 'tasks', record.taskId)?.payload);
  if (copy['run_id'] !== record.launchId || copy['status'] !== 'in_progress') return;
  // The copy may only be older than the end of the run.
  const task = await run.loadTask(record.taskId);
  if (task?.runId !== record.launchId || !isLive(task)) return;
  // Its answers may be lost there too. One that is not is known by its id.
  run.journal.amend(record, { retired: false, terminal: undefined, publishedReplyIds: undefined });
  return 'look_again';
}

const isLive = ({ status, runStatus }: TaskRecord) =>
  status === 'in_progress' || status === 'needs_input' || (status === 'error' && runStatus === 'reconciling');

/** Once it is restored, the task must not say that its agent still works, asks or will wake up. */
async function endArchived(run: TaskRunContext, record: TaskAgentDispatch, task: TaskRecord): Promise<void> {
  const chat = task.status === 'needs_input' ? await readChat(run, record) : null;
  const hasAnswered = chat !== null && isAtRest(chat);
  try {
    if (task.status === 'waiting') await cancelWait(run, record, task);
    else if (isLive(task) && !hasAnswered) {
      await finalizeRun(run, record, task, {
        terminalStatus: 'cancelled',
        idempotencyKey: `task-archived:${record.launchId}`,
        failureStage: 'execution_cancelled',
        sanitizedReason: 'The task was archived.',
      });
    }
  } catch (error) {
    // Whatever the cloud makes of it, the agent has to stop.
    if (!isLastingCloudRefusal(error) || hasCloudCode(error, 'stale_revision')) throw error;
  }
  revokeRun(run, record);
}

async function stepByStatus(run: TaskRunContext, record: TaskAgentDispatch, task: TaskRecord): Promise<Step> {
  const { status, runStatus } = task;
  const hasChat = record.sessionId !== null;
  const hasEnded =
    (status === 'error' && runStatus === 'failed') || (status === 'needs_input' && runStatus === 'cancelled');
  if (hasChat && hasEnded) return;
  if (
    hasChat &&
    status === 'needs_input' &&
    runStatus === 'reconciling' &&
    !(await run.sessionCurrent(record))
  ) {
    if (record.stopped) return;
    await cancelDispatch(run, record);
    return void run.journal.amend(record, { stopped: true });
  }
  const live = isLive(task);
  const isFinished = status === 'completed' || status === 'needs_review';
  // Answers are saved first: a prompt that follows at once may keep the turn's end from ever being reported.
  if ((live || isFinished) && status !== 'error' && record.phase === 'admitted') {
    await publishReplies(run, record, task);
  }
  if (live && record.terminal) return reportTurnEnd(run, record, task, record.terminal);
  if (isFinished && record.phase === 'dispatching') return recoverClosingReply(run, record, task);
  if (live) return recoverLiveRun(run, record, task);
  return isFinished && hasChat ? recoverFinishedTask(run, record, task) : abandon(run, record);
}

/** The first answer may have been lost. The same launch id wins the same claim again. */
async function repeatClaim(run: TaskRunContext, record: TaskAgentDispatch): Promise<Step> {
  const { claim } = record;
  if (!claim) return;
  run.requireActivation();
  const request = { ...run.identity(record), ...claim };
  try {
    const { claimed } = await run.cloud((cloud, signal) => cloud.claimTaskAgent(request, signal));
    if (!claimed && !(await run.claimCurrent(record))) return run.journal.forget(record);
  } catch (error) {
    if (!isLastingCloudRefusal(error)) throw error;
    run.check();
    return run.journal.forget(record);
  }
  run.journal.amend(record, { phase: 'preparing' });
  run.state.reports.changed(record.taskId);
  return 'look_again';
}

async function abandon(run: TaskRunContext, record: TaskAgentDispatch): Promise<void> {
  await cancelDispatch(run, record);
  run.journal.forget(record);
}
