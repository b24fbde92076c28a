import type { HarnessEvent } from '../../contracts/harness/events.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { shuttingDown, unavailable, unavailableForNow } from '../access/errors.ts';
import { TaskRunContext } from '../access/run-context.ts';
import type { ExecutorState } from '../executor/state.ts';
import { cancelPrompt, isAtRest, readChat, readMessages } from '../history/reads.ts';
import { findPrompt } from '../history/replies.ts';
import { hasPendingChildren } from '../journal/child-work.ts';
import { cleanupKey } from '../journal/identities.ts';
import { isSuperseded, runPromptId, type TaskAgentDispatch } from '../journal/record.ts';
import { PROMPT_ANSWER_DEADLINE_MS } from '../launch/dispatch.ts';
import { recordOfChat } from './queries.ts';

export type TurnEnd = Extract<HarnessEvent, { kind: 'execution.finished' }>;

/** The prompt whose outcome decides the run. */
function decidingPromptId(record: TaskAgentDispatch): string {
  return record.resumption?.promptMessageId ?? runPromptId(record);
}

/** Whether the event decides the run, and not only ends some other turn of its chat. */
export function endsCurrentTurn(
  record: TaskAgentDispatch,
  event: { readonly status: TurnEnd['status']; readonly promptMessageId?: string | undefined },
): boolean {
  const { status, promptMessageId } = event;
  const isCompleted = status === 'completed';
  if (record.adoptedChat?.waitingForNextPrompt) return false;
  // The agent has only taken note that the member does not answer.
  if (isCompleted && record.dismissedQuestions?.length) return false;
  if (promptMessageId !== undefined) {
    return promptMessageId === decidingPromptId(record) && !isSuperseded(record, promptMessageId);
  }
  // An unnamed end may be that of a compaction, or of an answer not seen whole, which recovery looks for in the chat.
  // But a chat can also fail before it has a prompt, and then it fails the launch whose prompt was to be its first.
  return !isCompleted && record.promptMessageId === undefined && !record.resumption;
}

/** Journals how the run's turn ended; the next pass tells the cloud. */
export function recordTerminal(
  state: ExecutorState,
  taskId: string,
  sessionId: string,
  event: TurnEnd,
): void {
  const journal = state.journalFor(taskId);
  const record = recordOfChat(state, taskId, sessionId);
  if (!journal || !record || !endsCurrentTurn(record, event)) return;
  const { status, error, promptMessageId } = event;
  const { interrupted } = record;
  const isCompleted = status === 'completed';
  const current = decidingPromptId(record);
  // A stop for sleep names the prompt last seen at work, which may be the one before.
  const wasStoppedHere =
    interrupted && (interrupted.promptMessageId === current || !interrupted.continuationMessageId);
  if (!isCompleted && (state.draining || state.asleep || wasStoppedHere)) {
    const mark = interrupted?.continuationMessageId ? interrupted : { promptMessageId: current };
    journal.amend(record, { interrupted: mark });
  } else {
    journal.amend(record, {
      interrupted: undefined,
      ...(promptMessageId && { activePromptId: current, awaitingPrompt: false }),
      terminal: {
        promptMessageId,
        status: isCompleted ? 'succeeded' : status === 'cancelled' && !error ? 'cancelled' : 'failed',
        stage: error?.code ?? status,
        reason: error?.message ?? '',
      },
    });
  }
  state.keys.recoverSoon(taskId);
}

/** Resets the task in the cloud. The next pass stops whatever its old chat is still doing. */
export async function resetRun(
  state: ExecutorState,
  taskId: string,
  expectedRevision: number,
): Promise<TaskRecord> {
  if (state.draining) throw shuttingDown();
  const run = TaskRunContext.tryOpen(state);
  if (!run) throw unavailable('Sign in to reset this task.');
  const end = state.keys.begin(taskId, 'resetting');
  if (!end) throw new ProductBoundaryError('conflict', 'This task is already being reset.');
  const { journal } = run;
  try {
    const record = journal.readOrReport(taskId, (error) =>
      state.reports.warning(error, 'launch.record_discarded', taskId),
    );
    const request = { taskId, expectedRevision, deviceId: journal.deviceId };
    const task = await state.operations.track(
      run.cloud((cloud, signal) => cloud.resetTaskAgent(request, signal)),
    );
    if (record) revokeRun(run, record);
    else journal.delete(taskId);
    return task;
  } finally {
    end();
  }
}

export function revokeRun({ journal, state }: TaskRunContext, record: TaskAgentDispatch): void {
  journal.revoke(record);
  state.keys.recoverSoon(cleanupKey(record.launchId));
}

/** Stops the turn of a run that is no longer the task's, and has the cloud confirm it. Throws while that is not certain. */
export async function cancelDispatch(run: TaskRunContext, record: TaskAgentDispatch): Promise<void> {
  const { state, journal } = run;
  const { taskId, launchId, phase } = record;
  if (record.revoked) await state.keys.recovered(taskId);
  if (
    record.revoked &&
    state.keys.isRunning(taskId) &&
    (journal.read(taskId) ?? record).launchId === launchId
  ) {
    throw unavailableForNow('Previous prompt admission is still being reconciled.');
  }
  const chat = phase === 'dispatching' || phase === 'admitted' ? await readChat(run, record) : null;
  const mayStillArrive =
    phase === 'dispatching' && state.now() < (record.dispatchedAt ?? 0) + PROMPT_ANSWER_DEADLINE_MS;
  if (chat && mayStillArrive && !findPrompt(await readMessages(run, record), runPromptId(record))) {
    throw unavailableForNow('Previous prompt admission is unconfirmed.');
  }
  if (chat && (!isAtRest(chat) || hasPendingChildren(record))) await cancelPrompt(run, record);
  const isConfirmed = await run.cloud((cloud, signal) =>
    cloud.confirmTaskRunStopped(run.identity(record), signal),
  );
  // The cloud cannot confirm a launch whose claim it never got.
  if (!isConfirmed && phase !== 'claiming')
    throw unavailableForNow('The previous run stop is not acknowledged.');
}
