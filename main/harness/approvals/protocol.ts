/*
 * Keeps each approval call in memory under its session, call and invocation ids, and answers the
 * four protocol actions from it. An ensure registers the call and starts a single wait through the
 * injected function; the later actions must present the handle it returned and the same scope.
 * Observers share that one wait through the call's promise, and leaving early does not end it. The
 * owner's signal, a cancel or a clear ends the call from outside, and a state set that way stands
 * against the wait's own late result. Once removed, a call's key moves to the released set.
 */
import {
  APPROVAL_OBSERVE_HOLD_MS,
  type ToolApprovalProtocolRequest,
  type ToolApprovalResponse,
  type ToolApprovalWaitRequest,
  type ToolApprovalWaitResult,
} from '../../contracts/agents/approval-requests.ts';
import { BoundedSet } from '../../contracts/values/recent-map.ts';
import { sha256 } from '../../support/digest.ts';
import { raceSignal, settlesWithin } from '../../support/wait.ts';
import type { ApprovalDiagnostic } from '../ports.ts';

const MAX_CALLS = 512;
const MAX_RELEASED = 2048;
const MAX_OBSERVERS = 8;

type Ensure = Extract<ToolApprovalProtocolRequest, { action: 'approval.ensure' }>;
type Wait = (
  request: ToolApprovalWaitRequest,
  signal: AbortSignal,
  scope: string,
) => Promise<ToolApprovalWaitResult>;

interface Call {
  readonly handle: string;
  readonly fingerprint: string;
  readonly sessionId: string;
  readonly callId: string;
  readonly scope: string;
  readonly abort: AbortController;
  readonly detach: () => void;
  state: ToolApprovalResponse['state'];
  observers: number;
  /**
   * Settles after the decision is recorded. A rejected wait does not reject it, because #decide
   * turns the rejection into a state.
   */
  done: Promise<void>;
}

/**
 * The plugin's side of an approval: ensure, observe until decided, release. The calls live here and its requests
 * only look at them, so a lost or repeated request neither loses nor duplicates a decision.
 */
export class ApprovalProtocol {
  readonly #calls = new Map<string, Call>();
  /** A call that ended can never be ensured again. */
  readonly #released = new BoundedSet<string>(MAX_RELEASED);
  readonly #wait: Wait;
  readonly #diagnostic: (diagnostic: ApprovalDiagnostic) => void;

  constructor(wait: Wait, diagnostic: (diagnostic: ApprovalDiagnostic) => void) {
    this.#wait = wait;
    this.#diagnostic = diagnostic;
  }

  async step(
    request: ToolApprovalProtocolRequest,
    observer: AbortSignal,
    owner: AbortSignal,
    scope: string,
  ): Promise<ToolApprovalResponse> {
    observer.throwIfAborted();
    owner.throwIfAborted();
    // A JSON array keeps the three ids apart whatever characters they hold; plain joining could
    // give two different calls the same key.
    const key = JSON.stringify([request.sessionId, request.callId, request.invocationId]);
    if (request.action === 'approval.ensure') return answerOf(this.#ensure(key, request, owner, scope));
    // A stop removes the call before the plugin comes to release it.
    if (request.action === 'approval.release' && this.#released.has(key)) {
      return { handle: request.handle, state: 'cancelled' };
    }
    const call = this.#calls.get(key);
    // An unknown key fails here too, since the missing call's handle is undefined.
    if (call?.handle !== request.handle || call.scope !== scope) {
      throw new Error('The original approval call is unavailable.');
    }
    if (request.action === 'approval.cancel') {
      end(call, 'cancelled');
      // The abort only asks the wait to stop. The answer is held until #decide has finished with
      // the call.
      await call.done;
    } else if (request.action === 'approval.release') {
      // Removing a pending call would leave its wait running with nobody able to look at it.
      if (call.state === 'pending') throw new Error('Cannot release a pending approval.');
      this.#record('released', call);
      this.#remove(key, call);
    } else if (call.state === 'pending') await this.#observe(call, observer);
    // Either signal may have fired during the awaits above, and then the request must fail instead
    // of handing out a state.
    observer.throwIfAborted();
    owner.throwIfAborted();
    return answerOf(call);
  }

  /** A denied call stays, so that the plugin's next look reads the denial. */
  clear(matches: (sessionId: string, scope: string) => boolean, reason: 'cancelled' | 'denied'): void {
    for (const [key, call] of this.#calls) {
      if (!matches(call.sessionId, call.scope)) continue;
      end(call, reason);
      // Deleting the current entry while iterating a Map is well defined, so the loop still
      // reaches the remaining calls.
      if (reason !== 'denied') this.#remove(key, call);
    }
  }

  #ensure(key: string, request: Ensure, owner: AbortSignal, scope: string): Call {
    // The desktop reads these facts anew for each repeat, so they may differ.
    const { automation: _, project: __, task: ___, ...action } = request;
    // The hash covers the remaining fields in their order, so a repeat must send them in the same
    // order to match.
    const fingerprint = sha256(JSON.stringify(action));
    const known = this.#calls.get(key);
    if (known) {
      if (known.fingerprint !== fingerprint || known.scope !== scope) {
        throw new Error('The original approval action changed.');
      }
      this.#record('reattached', known);
      return known;
    }
    // Decided calls count towards the limit until they are released or cleared. A repeat of a
    // known call returned earlier, so it works even at capacity.
    if (this.#calls.size >= MAX_CALLS || this.#released.has(key)) {
      throw new Error('The approval call is unavailable or at capacity.');
    }
    // The closure names a constant declared further down. That works because the listener runs
    // only on a later abort, and step has already refused an owner that was aborted.
    const invalidate = () => {
      end(call, 'invalidated');
      this.#record('invalidated', call);
    };
    owner.addEventListener('abort', invalidate, { once: true });
    const call: Call = {
      handle: crypto.randomUUID(),
      fingerprint,
      sessionId: request.sessionId,
      callId: request.callId,
      scope,
      abort: new AbortController(),
      detach: () => owner.removeEventListener('abort', invalidate),
      state: 'pending',
      observers: 0,
      done: Promise.resolve(),
    };
    this.#calls.set(key, call);
    this.#record('registered', call);
    // No await lies between registering the call and this assignment, which replaces the resolved
    // placeholder.
    call.done = this.#decide(call, request);
    return call;
  }

  async #decide(call: Call, ensure: Ensure): Promise<void> {
    const { invocationId: _, ...request } = ensure;
    const state = await this.#wait(
      { ...request, action: 'approval.wait' },
      call.abort.signal,
      call.scope,
    ).then(
      ({ allowed }) => (allowed ? 'allowed' : 'denied'),
      () => 'invalidated' as const,
    );
    // If end ran during the wait, its state stays: a call cancelled first remains cancelled even
    // when the wait then reports it as allowed.
    if (call.state === 'pending') call.state = state;
    this.#record('decided', call);
  }

  async #observe(call: Call, observer: AbortSignal): Promise<void> {
    if (call.observers >= MAX_OBSERVERS) throw new Error('Too many observers for this approval.');
    call.observers += 1;
    this.#diagnostic({ phase: 'observer_attached', sessionId: call.sessionId, callId: call.callId });
    try {
      // Only the looking is raced here. While the state is still pending afterwards, step answers
      // "pending" and the plugin can observe again.
      await raceSignal(settlesWithin(call.done, APPROVAL_OBSERVE_HOLD_MS), observer);
    } catch (reason) {
      this.#record('observer_detached', call);
      throw reason instanceof Error ? reason : new Error('Approval observation cancelled.');
    } finally {
      call.observers -= 1;
    }
  }

  /**
   * Detaching first keeps a long-lived owner signal from holding on to ended calls.
   */
  #remove(key: string, call: Call): void {
    call.detach();
    this.#calls.delete(key);
    this.#released.add(key);
  }

  #record(phase: ApprovalDiagnostic['phase'], { sessionId, callId, state }: Call): void {
    this.#diagnostic({ phase, sessionId, callId, state });
  }
}

/**
 * The state is set before the abort, so that #decide finds it no longer pending when the wait
 * returns.
 */
function end(call: Call, state: Call['state']): void {
  call.state = state;
  call.abort.abort();
}

function answerOf({ handle, state }: Call): ToolApprovalResponse {
  return { handle, state };
}
