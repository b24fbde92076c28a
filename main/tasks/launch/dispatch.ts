/*
 * Takes a claimed launch from its saved configuration to a prompt that the engine has accepted,
 * and reports the end of the launch to the cloud. The chat is found or created first, then the
 * journal goes from ready to dispatching, and only then is the prompt sent. If the run's signal
 * fires before the answer comes, a background operation waits on and settles the same send later
 * under a fresh run. Journal writes come before the acts they announce, so that a repeat after a
 * crash can tell how far the launch had come.
 */
import { HarnessSessionIdSchema } from '../../contracts/harness/identifiers.ts';
import { HarnessSessionSchema, type HarnessSession } from '../../contracts/harness/sessions.ts';
import { containsCredentialLikeValue } from '../../contracts/safety/credentials.ts';
import { USAGE_LIMIT_MESSAGE } from '../../contracts/usage/blocking.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { TaskLaunchEnd } from '../../repositories/collaboration.ts';
import { raceSignal } from '../../support/wait.ts';
import {
  EngineReloadPendingError,
  isLastingChatRefusal,
  PromptNotAdmittedError,
  TaskAgentRuntimePending,
  unavailable,
} from '../access/errors.ts';
import { TaskRunContext } from '../access/run-context.ts';
import { observeChat } from '../history/reads.ts';
import { launchSessionId } from '../journal/identities.ts';
import {
  MAX_REASON_LENGTH,
  MAX_SEND_ATTEMPTS,
  type PreparedLaunch,
  type TaskAgentDispatch,
} from '../journal/record.ts';
import { holdClosingReply } from '../runs/closing-reply.ts';

/**
 * Ten minutes for the engine to answer the send. The caller may stop waiting sooner, which does
 * not end the send.
 */
export const PROMPT_ANSWER_DEADLINE_MS = 600_000;

/**
 * What is needed to settle a send, bundled so that a run other than the one that sent it can do
 * so.
 */
interface Send {
  /** As it was before this send. */
  readonly record: TaskAgentDispatch;
  readonly chat: HarnessSession;
  /**
   * Read just before the send. If the engine turns out to be reloading, the launch waits until the
   * generation is no longer this one.
   */
  readonly engineGeneration: number;
  readonly closingReplyHold: Promise<void>;
  /**
   * Holds the result or the error and does not reject, so both the race and the late settling can
   * await it.
   */
  readonly outcome: Promise<PromiseSettledResult<unknown>>;
}

const superseded = () => new Error('The launch was superseded.');

/** Takes a claimed launch to an admitted prompt. Every step may be repeated after a crash. */
export async function continueLaunch(
  run: TaskRunContext,
  claimed: TaskAgentDispatch,
): Promise<HarnessSession | null> {
  const { state, journal } = run;
  const { runtime } = state.options;
  const { prepared, launchId } = claimed;
  if (run.recovery) run.requireActivation();
  // A record without a prepared launch fails this comparison too, so `prepared` is known to exist
  // below.
  if (prepared?.session.organizationId !== run.access.scope.organizationId) {
    throw new Error('The saved launch configuration is unavailable.');
  }
  // The engine that put the launch off is still the one running, so another send would meet the
  // same reload.
  if (state.engineWaits.get(launchId) === runtime.generation) throw new TaskAgentRuntimePending();
  if (!(await run.claimCurrent(claimed))) throw superseded();
  // The relay would refuse the send with a code that leaves its outcome unknown.
  if (containsCredentialLikeValue(prepared.prompt.text)) {
    await failLaunch(run, claimed, 'launch_failed');
    throw unavailable('This task seems to hold a password or key. Reset it and take that part out.');
  }
  const closingReplyHold = holdClosingReply(run, claimed);
  // An earlier try may have made the chat before it was cut short, so one is looked for before
  // another is created.
  const chat = (await observeChat(run, claimed)) ?? (await createChat(run, claimed, prepared));
  const record = journal.amend(claimed, { sessionId: chat.id, phase: 'ready' });
  // Finding or creating the chat takes time in which another launch may have taken the task, hence
  // the second look at the claim.
  if (!record || !(await run.claimCurrent(record))) throw superseded();
  if (run.recovery) run.requireActivation();
  // The relay would refuse the send at shutdown, and leave its outcome unknown.
  if (state.asleep || state.draining) throw new TaskAgentRuntimePending();
  const { attempts = 0 } = record;
  // Counts sends already begun: 0, 1 and 2 let another go out, 3 ends the launch.
  if (attempts >= MAX_SEND_ATTEMPTS) {
    await failLaunch(run, record, 'launch_interrupted');
    throw unavailable('The agent could not accept this task. Check its settings, reset it and try again.');
  }

  state.engineWaits.delete(launchId);
  // Written before the prompt leaves, so that after a crash the record shows a send may have
  // reached the engine. `record` itself keeps the old count, which settleFailure restores when a
  // send should not count.
  if (!journal.amend(record, { phase: 'dispatching', attempts: attempts + 1, dispatchedAt: state.now() })) {
    throw superseded();
  }
  const engineGeneration = runtime.generation;
  // The send is given the lifecycle's signal, while the wait below ends with the run's own, so an
  // answer can still arrive after the run has stopped waiting.
  const signal = run.deadline(PROMPT_ANSWER_DEADLINE_MS, state.lifecycle.signal);
  const sent = run.invoke('messages.send', { ...prepared.prompt, sessionId: chat.id }, { signal });
  const outcome = Promise.allSettled([sent]).then(([result]) => result);
  const send = { record, chat, engineGeneration, closingReplyHold, outcome };
  // A settled outcome is an object, and so truthy, even when the send failed. Null means that the
  // run's signal won the race.
  if (await raceSignal(outcome, run.signal).catch(() => null)) return settleSend(run, send);
  awaitLateAnswer(run, send);
  return null;
}

async function createChat(run: TaskRunContext, record: TaskAgentDispatch, { session }: PreparedLaunch) {
  const { taskId, launchId } = record;
  if (record.creationIdentityVersion !== 1) {
    run.state.notice(run.access, taskId, { stage: 'dispatch' });
    throw unavailable(
      'This older launch has no recoverable chat identity. Reset the task before running it again.',
    );
  }
  // An id already on record wins. Otherwise it is worked out from the scope, task and launch, so
  // that a repeat of this step asks for the same chat and not a second one.
  const sessionId = HarnessSessionIdSchema.parse(
    record.sessionId ?? launchSessionId(run.access.scope, taskId, launchId),
  );
  // Ends the launch in the cloud before throwing. It never yields a value, so it can stand where a
  // chat is expected.
  const fail = async (message: string): Promise<never> => {
    await failLaunch(run, record, 'launch_failed');
    throw unavailable(message);
  };
  const chat = HarnessSessionSchema.parse(
    await run.ask('sessions.create', session, { creation: { sessionId } }).catch((error: unknown) => {
      // A refusal that will last ends the launch. Other errors go up with the launch still open,
      // so that it can be tried again.
      if (!isLastingChatRefusal(error)) throw error;
      return fail(error.message);
    }),
  );
  // The prompt must not go to a chat of another task, organization or folder, so the answer is
  // compared with the request.
  const isAsRequested =
    chat.taskId === session.taskId &&
    chat.organizationId === session.organizationId &&
    chat.workspaceHandleId === session.workspaceHandleId;
  return isAsRequested
    ? chat
    : fail("The agent's chat couldn't be opened in this task's folder. Reset the task and try again.");
}

async function settleSend(run: TaskRunContext, send: Send): Promise<HarnessSession | null> {
  const { state, journal } = run;
  const { record } = send;
  const { taskId } = record;
  const outcome = await send.outcome;
  // The wait may have been long, so the scope is checked before anything is written.
  run.checkScope();
  state.keys.markUrgent(taskId);
  if (outcome.status === 'rejected') {
    settleFailure(run, send, outcome.reason);
    return null;
  }
  // If the journal can no longer be amended, the receipt is skipped, but the prompt was accepted
  // all the same and the chat is still returned.
  const admitted = journal.amend(record, { phase: 'admitted' });
  await send.closingReplyHold;
  if (admitted) {
    // A failed receipt is only reported. The prompt stays admitted, and `receiptConfirmed` stays
    // unset.
    await confirmReceipt(run, admitted).catch((error: unknown) =>
      state.reports.failure(error, 'admission_receipt', taskId),
    );
  }
  state.reports.admitted(record, run.recovery !== null);
  state.notice(run.access, taskId);
  state.reports.changed(taskId);
  return send.chat;
}

/** Unless the engine refused the prompt, the record stays "dispatching" and recovery looks into the chat. */
function settleFailure(
  { state, journal }: TaskRunContext,
  { record, engineGeneration }: Send,
  error: unknown,
): void {
  const { taskId, launchId, attempts } = record;
  if (error instanceof EngineReloadPendingError) {
    // Restores the count from before the send: with one attempt on record, dispatching wrote 2 and
    // this puts back 1. Waiting for a reload thus uses up no attempt.
    journal.amend(record, { phase: 'ready', attempts });
    state.engineWaits.set(launchId, engineGeneration);
    state.reports.log('info', 'launch.deferred', {
      stage: 'prompt_admission',
      taskId,
      reason: 'engine_reload_pending',
    });
    return;
  }
  state.reports.failure(error, 'prompt_admission', taskId);
  if (!(error instanceof PromptNotAdmittedError)) return;
  // A longer reason would break the record's schema and make the stored record unreadable.
  const reason = cutWhole(error.message, MAX_REASON_LENGTH);
  const stage = reason === USAGE_LIMIT_MESSAGE ? 'quota_exceeded' : 'launch_failed';
  journal.amend(record, { phase: 'ready', terminal: { status: 'failed', stage, reason } });
  state.keys.recoverSoon(taskId);
}

function awaitLateAnswer(run: TaskRunContext, send: Send): void {
  const { state } = run;
  const { taskId } = send.record;
  const settle = async () => {
    await send.outcome;
    // The run that sent the prompt may be over, so a new one is opened, provided the scope is
    // still the same. Any phase but dispatching means that the send has been dealt with elsewhere,
    // and settling it again would overwrite that.
    const late = run.isOfCurrentScope ? TaskRunContext.open(state) : null;
    if (late?.journal.current(send.record)?.phase === 'dispatching') await settleSend(late, send);
  };
  // The task counts as sending until the late answer is settled or has failed, which is why `end`
  // is called in a finally.
  const end = state.keys.beginSending(taskId);
  void state.operations.track(
    settle()
      .catch((error: unknown) => state.reports.failure(error, 'prompt_admission', taskId))
      .finally(() => {
        end();
        state.wake();
      }),
  );
}

/**
 * Tells the cloud, by a null error, that the launch went through. Confirming twice is harmless,
 * since a confirmed record returns at once, and the flag is set only when the cloud's answer is
 * truthy.
 */
export async function confirmReceipt(run: TaskRunContext, record: TaskAgentDispatch): Promise<void> {
  if (record.receiptConfirmed) return;
  const receipt = { ...run.identity(record), error: null };
  if (await run.cloud((cloud, signal) => cloud.finishTaskAgentLaunch(receipt, signal))) {
    run.journal.amend(record, { receiptConfirmed: true });
  }
}

/**
 * Ends the launch in the cloud and leaves the journal as it is. If the cloud call fails, callers
 * that meant to throw their own message pass on that error instead.
 */
export async function failLaunch(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  error: NonNullable<TaskLaunchEnd['error']>,
): Promise<void> {
  await run.cloud((cloud, signal) => cloud.finishTaskAgentLaunch({ ...run.identity(record), error }, signal));
  run.state.reports.changed(record.taskId);
}
