/*
 * Carries one turn through its whole life: start an app server, open or continue a thread, start
 * the turn, wait for an outcome, then clean up. Notifications go to `ThreadEvents`, which fills
 * the shared state and resolves the outcome, while requests from the agent go to the approvals.
 * `steer` works beside `run` and depends on the connection and turn id that `run` has brought
 * about. The result is built from the shared state once the server has closed.
 */
import type { Scheduler } from '../../../support/deadline.ts';
import { raceSignal, settlesWithin } from '../../../support/wait.ts';
import { planFailureCode } from '../../text/failure-codes.ts';
import { failureText, scalar } from '../fields.ts';
import type { PlanCarriedMessage, PlanTurnInput, PlanTurnResult, PlanTurnStatus } from '../runner.ts';
import { AppServer } from './app-server.ts';
import { CodexApprovals } from './approvals.ts';
import type { AppServerConnection } from './connection.ts';
import { resolveCodexModel } from './models.ts';
import { idOf } from './reports.ts';
import { initialThreadState, ThreadEvents, type ThreadState } from './thread-events.ts';

/**
 * Any other effort is left out of the request instead of being sent on.
 */
const CODEX_EFFORTS = new Set(['low', 'medium', 'high']);
const INTERRUPT_WAIT_MS = 10_000;

export const textItem = (text: string) => ({ type: 'text', text, text_elements: [] });

/** One turn, from the start of its app server to that server's end. */
export class CodexTurn {
  readonly #input: PlanTurnInput;
  readonly #scheduler: Scheduler;
  readonly #state: ThreadState;
  readonly #approvals: CodexApprovals;
  readonly #events: ThreadEvents;
  /**
   * Resolved by the completed turn or by the closing of the connection, whichever comes first; the
   * second has no effect.
   */
  readonly #outcome = Promise.withResolvers<PlanTurnStatus>();
  /** Withdraws the questions and approval cards of an agent that is gone. */
  readonly #ended = new AbortController();
  #connection: AppServerConnection | undefined;

  constructor(input: PlanTurnInput, scheduler: Scheduler) {
    this.#input = input;
    this.#scheduler = scheduler;
    this.#state = initialThreadState(input.resumeSessionId, input.model);
    // Questions are withdrawn when the caller stops the turn and also when the turn ends by
    // itself.
    this.#approvals = new CodexApprovals(input.sink, AbortSignal.any([input.signal, this.#ended.signal]));
    this.#events = new ThreadEvents(this.#state, input.sink, this.#approvals, this.#outcome.resolve);
  }

  async run(modelCatalog: string | null): Promise<PlanTurnResult> {
    const { signal, tools } = this.#input;
    if (signal.aborted) return this.#result('cancelled', '');
    // Outside the `try` on purpose: a server that cannot start makes `run` reject, while later
    // failures become a `failed` result.
    const server = await AppServer.start(
      this.#input,
      { tools, mode: 'workspace', modelCatalog },
      {
        onRequest: (method, params) => this.#approvals.answer(method, params),
        onNotification: (method, params) => this.#events.read(method, params),
      },
    );
    this.#connection = server.connection;
    // Without this, a server that dies in the middle of a turn would leave the wait below open.
    void server.connection.closed.then(() => this.#outcome.resolve(signal.aborted ? 'cancelled' : 'failed'));

    let status: PlanTurnStatus;
    let failure = '';
    try {
      await server.initialize();
      await this.#openThread(server.connection);
      await this.#startTurn(server.connection);
      status = await raceSignal(this.#outcome.promise, signal);
    } catch (error) {
      // The server is still running here, and must be, for the interruption to reach it.
      if (signal.aborted) await this.#interrupt(server.connection);
      status = signal.aborted ? 'cancelled' : 'failed';
      failure = failureText(error);
    }
    this.#ended.abort();
    // Subagents still open are closed as `failed` even after a completed turn, because their own
    // end was not seen.
    this.#events.finishSubagents(signal.aborted ? 'cancelled' : 'failed');
    await server.close();
    // Read after closing, so that the last error output can help to find the failure code.
    return this.#result(status, `${failure} ${server.stderr}`);
  }

  async steer(text: string, messageId: string): Promise<boolean> {
    const { threadId, turnId, steered } = this.#state;
    // Without a turn id there is nothing to steer, and the caller learns that the message was not
    // taken in.
    if (!this.#connection || !turnId) return false;
    // Added before the request, because the agent may announce the message before the reply
    // arrives. Added later, that announcement would find no entry and `steered` would not be
    // reported.
    steered.add(messageId);
    const params = {
      threadId,
      expectedTurnId: turnId,
      clientUserMessageId: messageId,
      input: [textItem(text)],
    };
    try {
      await this.#connection.request('turn/steer', params);
      return true;
    } catch {
      steered.delete(messageId);
      return false;
    }
  }

  async #openThread(connection: AppServerConnection): Promise<void> {
    // `resumeSessionId` and `resumeAt` choose the request: neither starts a thread, the first
    // alone resumes it, and both fork it at the given turn.
    const { workingDirectory, systemPrompt, resumeSessionId, resumeAt, carry = [], sink } = this.#input;
    const state = this.#state;
    state.model = await resolveCodexModel(connection, state.model);
    // Naming a sandbox mode here would replace the permission profile of the command line.
    const thread = {
      cwd: workingDirectory,
      developerInstructions: systemPrompt,
      approvalPolicy: 'untrusted',
      ...(state.model && { model: state.model }),
    };
    const continued = { ...thread, threadId: resumeSessionId, excludeTurns: true };
    const reply = await (!resumeSessionId
      ? connection.request('thread/start', thread)
      : resumeAt
        ? connection.request('thread/fork', { ...continued, lastTurnId: resumeAt })
        : connection.request('thread/resume', continued));
    // A resumed thread keeps its id, so the old one can stand in for a missing one. After a fork
    // it would name the original conversation instead of the copy, so a missing id is an error
    // there.
    const threadId = idOf(reply['thread']) || (resumeAt ? null : resumeSessionId);
    if (!threadId) throw new Error('Codex did not start a thread');
    // Goes in before the turn starts, so the earlier exchanges precede the new message.
    if (carry.length > 0)
      await connection.request('thread/inject_items', { threadId, items: carry.map(carriedItem) });
    // After a fork, this makes the copy the main thread for `ThreadEvents`; until now it was the
    // original.
    state.threadId = threadId;
    state.model = scalar(reply['model']) || state.model;
    sink.session(threadId, state.model);
  }

  async #startTurn(connection: AppServerConnection): Promise<void> {
    const { text, images, effort } = this.#input;
    const reply = await connection.request('turn/start', {
      threadId: this.#state.threadId,
      ...(effort && CODEX_EFFORTS.has(effort) && { effort }),
      input: [textItem(text), ...images.map(({ dataUrl }) => ({ type: 'image', url: dataUrl }))],
    });
    // The reply may come before or after the `turn/started` notification; whichever is first makes
    // steering and interrupting possible.
    this.#events.turnStarted(reply['turn']);
  }

  /** Gives the agent time to record the interruption, so that its thread can be continued. */
  async #interrupt(connection: AppServerConnection): Promise<void> {
    const { threadId, turnId } = this.#state;
    if (!turnId) return;
    // Not awaited, since what matters is the end of the turn and not the reply. The `catch` keeps
    // a failed request from becoming an unhandled rejection.
    connection.request('turn/interrupt', { threadId, turnId }, null).catch(() => undefined);
    // Waits at most ten seconds for the turn to complete or the connection to close. The status is
    // `cancelled` either way.
    await settlesWithin(this.#outcome.promise, INTERRUPT_WAIT_MS, this.#scheduler);
  }

  #result(status: PlanTurnStatus, failure: string): PlanTurnResult {
    const { threadId, model, turns, usage, context, contextWindow, failureCode } = this.#state;
    return {
      status,
      failureCode: status === 'failed' ? (failureCode ?? planFailureCode(failure)) : null,
      vendorSessionId: threadId,
      model,
      turns,
      usage,
      costUsd: null,
      contextWindow,
      context,
    };
  }
}

/**
 * The content type must match the role: text from the user is input, and text from the assistant
 * is output.
 */
function carriedItem({ role, text }: PlanCarriedMessage) {
  return { type: 'message', role, content: [{ type: role === 'user' ? 'input_text' : 'output_text', text }] };
}
