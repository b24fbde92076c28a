/*
 * Starts a task's agent on this computer: it checks the task's revision, clears away the last
 * run's record, sees to the folder and the dependencies, claims the task in the cloud and passes
 * on to dispatch. One key per task is held throughout, so two launches of a task cannot overlap.
 * The steps note their progress in the attempt and in `run.stage`, from which the failure handling
 * decides whether to throw, defer or leave the rest to recovery. The turning point is the saved
 * journal record: before it a failure leaves nothing to resume, after it the launch may go on by
 * itself.
 */
import { randomUUID } from 'node:crypto';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { HarnessSession } from '../../contracts/harness/sessions.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import {
  hasCloudCode,
  isCloudUnavailable,
  shuttingDown,
  TaskAgentPreparationPending,
  TaskAgentRuntimePending,
  unavailable,
  unavailableForNow,
} from '../access/errors.ts';
import { TaskRunContext } from '../access/run-context.ts';
import type { ExecutorState } from '../executor/state.ts';
import { isAtRest, readChat } from '../history/reads.ts';
import { cleanupKey } from '../journal/identities.ts';
import type { TaskAgentDispatch } from '../journal/record.ts';
import { continueLaunch } from './dispatch.ts';
import { prepareLaunch } from './preparation.ts';

interface LaunchRequest {
  readonly taskId: string;
  /**
   * The revision the caller saw. A task that has another by now is refused as a conflict.
   */
  readonly revision: number;
  readonly automatic: boolean;
  /** The failed launch that this one repeats. */
  readonly relaunchOf?: string;
}

/** How far a launch has come, for the handling of its failure. */
interface Attempt extends LaunchRequest {
  /**
   * Taken when the attempt begins, not when the folder is found missing, so the hold is given the
   * value from before the check.
   */
  readonly folderEvents: number;
  task?: TaskRecord;
  /**
   * Set once the record is saved, from when on an unclear failure need not be final.
   */
  isJournaled?: true;
  /**
   * The task moved on: its revision changed, or the cloud turned the claim down.
   */
  claimLost?: true;
}

/** Returns the run's chat once its prompt is admitted, or null when the launch was deferred or goes on by itself. */
export async function launchTask(
  state: ExecutorState,
  request: LaunchRequest,
): Promise<HarnessSession | null> {
  const { taskId, revision, automatic } = request;
  // Recovery of this task goes first. The check for draining comes after it because shutdown may
  // begin during the wait.
  await state.keys.recovered(taskId);
  if (state.draining) throw shuttingDown();
  const run = TaskRunContext.open(state);
  // Lacking activation or a running back-off puts off automatic launches only; one that was asked
  // for goes on.
  if (automatic && !run.activationReady) {
    state.deferActivation();
    return null;
  }
  if (automatic && state.holds.isBackingOff(taskId, revision)) return null;
  const end = state.keys.begin(taskId, 'launching');
  if (!end) throw unavailableForNow('This task is already launching.');
  const attempt: Attempt = { ...request, folderEvents: state.holds.folderEvents };
  run.needsActivation = automatic;
  // The failure is handled before `end` runs, so the task's key is still held while holds and
  // notices are set.
  const launched = launchSteps(run, attempt).catch((error: unknown) => handleFailure(run, attempt, error));
  return state.operations.track(launched.finally(end));
}

/** A launch that nobody asked for in the window, whose control shows it as busy meanwhile. */
export function launchAnnounced(
  state: ExecutorState,
  request: LaunchRequest,
): Promise<HarnessSession | null> {
  const { access } = state;
  // The access is read once, so the closing notice goes to the same one as the opening notice even
  // if the state has changed meanwhile.
  const announce = (launching: boolean) => access && state.notice(access, request.taskId, { launching });
  announce(true);
  return launchTask(state, request).finally(() => announce(false));
}

async function launchSteps(run: TaskRunContext, attempt: Attempt): Promise<HarnessSession | null> {
  const { state, access, journal } = run;
  const { taskId, automatic, relaunchOf } = attempt;
  let task = await run.loadTask(taskId);
  const isSameTask = task?.id === taskId && task.organizationId === access.scope.organizationId;
  if (!task || !isSameTask || task.revision !== attempt.revision) {
    // Only a new revision of the very same task counts as a lost claim, not a missing task or one
    // of another organization.
    if (isSameTask) attempt.claimLost = true;
    throw new ProductBoundaryError('conflict', 'This task changed. Refresh it before running it.');
  }
  attempt.task = task;
  await releaseEndedRun(run, task);
  if (!(await isFolderHere(run, task, attempt))) return null;
  const { prepareWorkspaceTask } = state.options;
  run.stage = 'dependencies';
  // The task that comes back replaces the loaded one, and the claim below takes its revision from
  // it.
  task = await state.preparations.join('dependencies', task, prepareWorkspaceTask, run.signal);
  run.check();

  const launchId = randomUUID();
  // Kept in the record as well as sent, because a record in the claiming phase is refused on
  // reading when it has no claim.
  const claim = { expectedRevision: task.revision, automatic };
  const prepared = await prepareLaunch(run, task, launchId);
  const record: TaskAgentDispatch = {
    creationIdentityVersion: 1,
    taskId,
    launchId,
    sessionId: null,
    phase: 'claiming',
    claim,
    prepared,
    relaunchOf,
  };
  // Written before the claim is sent: after a crash, recovery repeats the very same claim.
  if (!journal.save(record)) throw beingReconciled();
  attempt.isJournaled = true;
  run.needsActivation = false;

  run.stage = 'claim';
  const { claimed } = await run.cloud((cloud, signal) =>
    cloud.claimTaskAgent({ ...run.identity(record), ...claim }, signal),
  );
  // A plain no means that nothing runs under this launch id, so the record can go. A call that
  // throws leaves the record in place, since the cloud may have accepted the claim.
  if (!claimed) {
    journal.forget(record);
    attempt.claimLost = true;
    throw unavailable('The task was already launched or is not eligible. Refresh the task.');
  }
  journal.amend(record, { phase: 'preparing' });
  state.holds.release(taskId);
  state.reports.claimed(task, launchId);
  state.reports.changed(taskId);
  state.notice(access, taskId);

  run.stage = 'dispatch';
  // `record` still says claiming, so the copy is brought in line with what the amend above wrote.
  return continueLaunch(run, { ...record, phase: 'preparing' });
}

function beingReconciled(): ProductBoundaryError {
  return unavailableForNow(
    "This task's previous launch is being reconciled. Wait for its status before running it again.",
  );
}

/** The record of the task's last run makes way, so that this launch gets a chat of its own. */
async function releaseEndedRun(run: TaskRunContext, task: TaskRecord): Promise<void> {
  const { state, journal } = run;
  // An unreadable record is reported and deleted; otherwise it would block the task's launches for
  // good.
  const record = journal.readOrReport(task.id, (error) => {
    state.reports.warning(error, 'launch.record_discarded', task.id);
    journal.delete(task.id);
  });
  if (!record) return;
  // The old launch may still be live if the cloud names it as the task's run, if its claim is
  // undecided, or if it is being resumed. Recovery is then asked to hurry and this launch is
  // refused for now.
  if (task.runId === record.launchId || record.phase === 'claiming' || state.keys.isResuming(task.id)) {
    state.keys.markUrgent(task.id);
    throw beingReconciled();
  }
  // A run already known to be over needs no look at its chat.
  const chat = record.retired || record.stopped || record.terminal ? null : await readChat(run, record);
  const stopping = chat !== null && !isAtRest(chat);
  if (stopping) {
    // A chat still at work must be stopped first, so its record is kept. Being revoked, it is
    // filed under a key made from its launch id, which frees the task's own key for the new
    // launch.
    journal.revoke(record);
    state.keys.markUrgent(cleanupKey(record.launchId));
  } else journal.forget(record);
  state.reports.log('info', 'launch.previous_run_released', { taskId: task.id, stopping });
}

/** An automatic launch leaves the task due for a computer that has the folder. */
async function isFolderHere(run: TaskRunContext, task: TaskRecord, attempt: Attempt): Promise<boolean> {
  const { options, preparations, holds, reports } = run.state;
  run.stage = 'workspace';
  // A failed lookup becomes null and not false, so only a definite no defers or refuses the
  // launch.
  const ask = () => options.projectFolderHere(task).catch(() => null);
  const isHere = await preparations.join('folder', task, ask, run.signal);
  run.check();
  if (isHere !== false) return true;
  if (!attempt.automatic) {
    const message = "This project's folder isn't on this computer. Link it from the project's Files page.";
    throw new ProductBoundaryError('workspace_unavailable', message, true);
  }
  holds.holdForFolder(task, attempt.folderEvents);
  reports.log('info', 'launch.deferred', {
    stage: 'workspace',
    taskId: task.id,
    reason: 'project_folder_not_here',
  });
  return false;
}

/**
 * Returns null when the launch was deferred or can go on from its record, and throws otherwise.
 * Deferrals are sorted out first, so they set no back-off and send no failure notice.
 */
function handleFailure(run: TaskRunContext, attempt: Attempt, error: unknown): null {
  const { state, stage } = run;
  const { taskId, automatic, isJournaled } = attempt;
  if (isJournaled) state.keys.markUrgent(taskId);
  if (automatic && isDeferral(run, taskId, error)) return null;
  state.reports.failure(error, stage, taskId, automatic ? hold(run, attempt, error) : {});
  if (automatic && run.isCurrent) {
    // A stale revision at the claim says the same as a claim turned down: the task changed under
    // this launch.
    const claimLost = attempt.claimLost || (stage === 'claim' && hasCloudCode(error, 'stale_revision'));
    state.notice(run.access, taskId, { stage, ...(claimLost && { claimLost }) });
  }
  if (error instanceof ProductBoundaryError) throw error;
  // With a record saved, an unreachable cloud or an error from elsewhere leaves the outcome open,
  // and recovery takes over. A definite answer from the cloud is thrown below.
  if (isJournaled && (!(error instanceof CloudSupabaseError) || isCloudUnavailable(error))) return null;
  if (error instanceof CloudSupabaseError) throw error;
  throw unavailableForNow("The local agent is not ready. Check the task's settings or try again shortly.");
}

/**
 * A pending runtime or missing activation is deferred without a report. An unreachable cloud or
 * unfinished preparation is deferred too, but reported under the recovery stage.
 */
function isDeferral({ state, activationReady }: TaskRunContext, taskId: string, error: unknown): boolean {
  if (error instanceof TaskAgentRuntimePending || !activationReady) {
    state.deferActivation();
    return true;
  }
  if (isCloudUnavailable(error)) state.deferActivation();
  else if (!(error instanceof TaskAgentPreparationPending)) return false;
  state.reports.failure(error, 'recovery', taskId);
  return true;
}

/** Holds a task whose failure the next pass would only repeat. Returns what the log should know of that. */
function hold(
  { state, stage }: TaskRunContext,
  { taskId, revision, task, folderEvents }: Attempt,
  error: unknown,
) {
  const setup = state.options.dependencyFailure(error);
  // The back-off is tied to the task's revision, the same pair that launchTask asks about before
  // an automatic launch.
  if (setup || stage === 'catalog') {
    return { ...setup?.attributes, retryInMs: state.holds.backOff(taskId, revision, setup?.revision) };
  }
  const lacksFolder =
    stage === 'workspace' &&
    error instanceof ProductBoundaryError &&
    (error.issue === 'unavailable' || error.issue === 'workspace_unavailable');
  // `task` is set only after the revision check, so a launch that failed earlier sets no hold.
  if (task && lacksFolder) state.holds.holdForFolder(task, folderEvents);
  return {};
}
