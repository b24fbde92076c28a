/*
 * Holds a tool call back until the member allows it or answers its questions. Each request is
 * registered as waiting, announced as an event, and settled either by an answer from the same
 * folder or by a stop of the turn. Both paths run through one `settle`, which publishes the
 * outcome before the waiting call goes on. The rules are consulted first, so a permission request
 * reaches the member only when they call for it.
 */
import { notAllowedMessage } from '../../main/contracts/agents/approval-requests.ts';
import { EngineRefusal } from '../../main/contracts/engine/calls.ts';
import type {
  EnginePermissionRequest,
  EngineQuestion,
  EngineQuestionRequest,
  PermissionReply,
  PermissionRule,
} from '../../main/contracts/engine/parts.ts';
import type { PermissionAsk, ToolContext } from '../../main/contracts/engine/tool.ts';
import { createId } from '../identifiers.ts';
import type { Publish } from '../sessions/sessions.ts';
import { decide } from './rules.ts';

type Caller = Pick<ToolContext, 'directory' | 'sessionID' | 'messageID' | 'callID' | 'abort'>;

/** Requests that wait for the member, each within its folder. */
class WaitingRequests<Request extends { readonly id: string }, Answer> {
  /**
   * An entry lives from `wait` until it settles, and `settle` is the one way to remove it.
   */
  readonly #waiting = new Map<
    string,
    { readonly directory: string; readonly request: Request; readonly settle: (answer: Answer) => void }
  >();

  list(directory: string): Request[] {
    return [...this.#waiting.values()]
      .filter((entry) => entry.directory === directory)
      .map(({ request }) => request);
  }

  answer(directory: string, id: string, answer: Answer): void {
    const entry = this.#waiting.get(id);
    // An ID from another folder gets the same refusal as one that is unknown or already settled.
    if (entry?.directory !== directory)
      throw new EngineRefusal('NotFoundError', 'The request no longer waits.');
    entry.settle(answer);
  }

  /** A stop answers with `withdrawn`. `announce` runs at once, so that its event arrives before the turn ends. */
  wait(
    caller: Caller,
    request: Request,
    withdrawn: Answer,
    announce: (answer: Answer) => void,
  ): Promise<Answer> {
    // The function given to Promise runs at once, so the request is already registered when `wait`
    // returns.
    return new Promise((resolve) => {
      const withdraw = () => settle(withdrawn);
      // Deleting the entry first means a second answer finds nothing, and removing the listener
      // keeps a later stop from announcing again.
      const settle = (answer: Answer) => {
        this.#waiting.delete(request.id);
        caller.abort.removeEventListener('abort', withdraw);
        announce(answer);
        resolve(answer);
      };
      this.#waiting.set(request.id, { directory: caller.directory, request, settle });
      // The event does not fire on a signal that has already aborted, so callers check the signal
      // first, with no await in between.
      caller.abort.addEventListener('abort', withdraw);
    });
  }
}

export class Interactions {
  readonly permissions = new WaitingRequests<EnginePermissionRequest, PermissionReply>();
  /** Null dismisses the question. */
  readonly questions = new WaitingRequests<EngineQuestionRequest, string[][] | null>();
  readonly #publish: Publish;

  constructor(publish: Publish) {
    this.#publish = publish;
  }

  /** Throws what the model should read when the rules or the member refuse. */
  async requirePermission(
    caller: Caller,
    rules: readonly PermissionRule[],
    ask: PermissionAsk,
  ): Promise<void> {
    const { directory, sessionID, messageID, callID, abort } = caller;
    abort.throwIfAborted();
    // Without a pattern there would be no action to judge, and the call would pass as allowed.
    const patterns = ask.patterns.length > 0 ? ask.patterns : ['*'];
    const actions = patterns.map((pattern) => decide(rules, ask.permission, pattern));
    // One denied pattern refuses the whole call before anyone is asked: allow, ask and deny
    // together end here. A single "ask" among allowed patterns leads to one request that covers
    // them all.
    if (actions.includes('deny')) {
      throw new Error(
        `The permission "${ask.permission}" is denied for this call. Nothing was done. Do not retry.`,
      );
    }
    if (!actions.includes('ask')) return;

    const request = { id: createId('per'), sessionID, ...ask, tool: { messageID, callID } };
    // Registered before the event below goes out, so that even an immediate reply finds the
    // request. A stop counts as "reject".
    const answered = this.permissions.wait(caller, request, 'reject', (reply) =>
      this.#publish(directory, {
        type: 'permission.replied',
        properties: { sessionID, requestID: request.id, reply },
      }),
    );
    this.#publish(directory, { type: 'permission.asked', properties: request });
    const reply = await answered;
    // A stop also arrives as "reject"; throwing the abort here keeps it from reading as a refusal
    // by the member.
    abort.throwIfAborted();
    // Until then the runtime shows the chat as waiting for the member.
    const waiting = [...this.permissions.list(directory), ...this.questions.list(directory)];
    // With two calls of one session waiting, the first reply leaves the status alone and the
    // second sets it to busy. Requests of other sessions in the folder do not count.
    if (!waiting.some((other) => other.sessionID === sessionID)) {
      this.#publish(directory, {
        type: 'session.status',
        properties: { sessionID, status: { type: 'busy' } },
      });
    }
    // Checked after the status, so the chat is shown as busy again after a refusal too. Any other
    // reply lets the call go on.
    if (reply === 'reject') throw new Error(notAllowedMessage('denied'));
  }

  /**
   * Works like requirePermission but without rules: the questions go to the member each time. The
   * answers come back as one list of strings per entry.
   */
  async askQuestions(caller: Caller, questions: EngineQuestion[]): Promise<string[][]> {
    const { directory, sessionID, messageID, callID, abort } = caller;
    abort.throwIfAborted();
    const request = { id: createId('que'), sessionID, questions, tool: { messageID, callID } };
    const ids = { sessionID, requestID: request.id };
    // Null stands for both a dismissal and a stop. An empty list of answers is not null and counts
    // as a reply.
    const answered = this.questions.wait(caller, request, null, (answers) =>
      this.#publish(
        directory,
        answers
          ? { type: 'question.replied', properties: { ...ids, answers } }
          : { type: 'question.rejected', properties: ids },
      ),
    );
    this.#publish(directory, { type: 'question.asked', properties: request });
    const answers = await answered;
    // Must come before the check for null, or a stop would be reported as a dismissed question.
    abort.throwIfAborted();
    if (!answers) throw new Error('The user dismissed this question.');
    return answers;
  }
}
