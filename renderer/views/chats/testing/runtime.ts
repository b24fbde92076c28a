// The runtime as a chat sees it, without an engine: it checks requests and answers against the contract.
import { HarnessApprovalRequestSchema } from '../../../../main/contracts/harness/approvals.ts';
import { HarnessEventSchema, type HarnessEvent } from '../../../../main/contracts/harness/events.ts';
import { HarnessMessageSchema, type HarnessMessage } from '../../../../main/contracts/harness/messages.ts';
import type { SendHarnessPromptRequest } from '../../../../main/contracts/harness/prompts.ts';
import { HarnessSessionSchema } from '../../../../main/contracts/harness/sessions.ts';
import {
  EMPTY_UI_VALUE,
  SaveHarnessSessionUiStateRequestSchema,
  type HarnessSessionUiValue,
} from '../../../../main/contracts/harness/ui-state.ts';
import { ipcFailure, ipcSuccess, type IpcErrorCode } from '../../../../main/contracts/ipc/envelope.ts';
import {
  HARNESS_RELAY_OPERATIONS,
  type ProductHarnessRelayOperation,
} from '../../../../main/contracts/ipc/harness-relay-operations.ts';
import { ModelIdSchema } from '../../../../main/contracts/values/identifiers.ts';
import { ListenerSet } from '../../../../main/contracts/values/listeners.ts';
import type { UtcTimestamp } from '../../../../main/contracts/values/times.ts';
import { Cell } from '../../../data/cell.ts';
import { EMPTY_PROMPT, type ReadyPrompt } from '../state/prompts.ts';
import type { ChatDesktop } from '../state/relay.ts';

export const ORGANIZATION = '0b0e7a52-6c1d-4a0e-9d55-3f6f0c0a1e01';
const MODEL = ModelIdSchema.parse('0b0e7a52-6c1d-4a0e-9d55-3f6f0c0a1e02');

/**
 * Shared by the whole module. The first call gives 2020-01-01T00:00:01.000Z and each later one a
 * second more, so fixtures sort in the order in which they were made, whatever the real clock
 * says.
 */
let seconds = 0;
const nextMoment = () => new Date(Date.UTC(2020, 0, 1) + (seconds += 1) * 1000).toISOString();

export const prompt = (text: string): ReadyPrompt => ({ ...EMPTY_PROMPT, text, selectedModelId: MODEL });

export const CHAT = HarnessSessionSchema.parse({
  schemaVersion: 1,
  id: 'ses_1',
  organizationId: ORGANIZATION,
  taskId: null,
  workspaceHandleId: null,
  parentSessionId: null,
  title: 'Offers',
  state: 'idle',
  lifecycle: 'active',
  revertedMessageId: null,
  createdAt: nextMoment(),
  updatedAt: nextMoment(),
  lastUsedAt: null,
  archivedAt: null,
});

export function textPart(id: string, text: string, done = true) {
  // A null here is what `Transcript` takes for a part that is still streaming.
  const completedAt = done ? nextMoment() : null;
  return { kind: 'text', id, text, synthetic: false, ignored: false, startedAt: null, completedAt };
}

/**
 * The given fields come last and override the defaults, `createdAt` included. Parsing throws on a
 * message that breaks the contract, so a wrong fixture fails where it is made.
 */
export function message(id: string, fields: object): HarnessMessage {
  return HarnessMessageSchema.parse({
    schemaVersion: 1,
    id,
    sessionId: CHAT.id,
    parentMessageId: null,
    role: 'assistant',
    parts: [],
    state: 'complete',
    agentName: null,
    modelId: null,
    createdAt: nextMoment(),
    completedAt: null,
    finishReason: null,
    tokenUsage: null,
    error: null,
    summary: false,
    ...fields,
  });
}

/**
 * The id is the same by default. A test with two approvals at once must give them different ones,
 * or `Waits` replaces the first by the second.
 */
export function approval(fields: object = {}) {
  return HarnessApprovalRequestSchema.parse({
    schemaVersion: 1,
    approvalId: 'policy_1',
    sessionId: CHAT.id,
    messageId: null,
    toolCallId: null,
    kind: 'terminal',
    capabilityLabel: 'Run command',
    rationale: 'Runs a command.',
    patterns: ['rm -rf old'],
    workspaceHandleId: null,
    risk: 'high',
    createdAt: nextMoment(),
    ...fields,
  });
}

/**
 * Sets a refusal that is meant as an answer apart from a real error: `#call` turns only this class
 * into a failure envelope.
 */
class Refusal extends Error {
  readonly code: IpcErrorCode;

  constructor(code: IpcErrorCode) {
    super(code);
    this.code = code;
  }
}

/**
 * Returning `never` lets it stand inside an expression, as a branch or after `??`.
 */
export function refuse(code: IpcErrorCode): never {
  throw new Refusal(code);
}

/**
 * Plays the other side of the bridge. A test sets `answers`, `session` or `connected`, the page
 * calls in through `desktop`, and `publish` and `setEngine` push news out to it. Sessions and
 * messages live in plain fields, so a test can read what the page's calls have done.
 */
export class TestRuntime {
  /**
   * Replaced by a copy on change, so the shared `CHAT` stays the same for each test.
   */
  session = CHAT;
  readonly messages: HarnessMessage[] = [];
  readonly sends: SendHarnessPromptRequest[] = [];
  /** How each operation answers; a test replaces what it needs. */
  readonly answers: Partial<Record<ProductHarnessRelayOperation, (request: any) => unknown>> = {
    'sessions.list': () => [this.session],
    'messages.list': ({ limit }) => this.messages.slice(-limit),
    'messages.send': (request) => this.admit(request),
    'messages.restore': ({ sessionId, messageId }) =>
      this.messages.some(({ id }) => id === messageId)
        ? { schemaVersion: 1, sessionId, messageId, ...EMPTY_PROMPT }
        : refuse('not-found'),
    'approvals.list': () => ({ ok: true, value: [] }),
    'questions.list': () => [],
  };
  /**
   * Saved screen state by session id, with null as the key of the navigation record. The revision
   * counts the saves of that one record.
   */
  readonly #records = new Map<
    string | null | undefined,
    { revision: number; value: HarnessSessionUiValue }
  >();
  /**
   * `setEngine` raises the sequence by one each time, so a later status can be told from an
   * earlier one.
   */
  #status = { phase: 'ready', sequence: 1, enteredAt: String(CHAT.createdAt) };
  readonly #statuses = new ListenerSet<object>();
  readonly #events = new ListenerSet<HarnessEvent>();

  /** The network. The page learns of an outage only by a refresh. */
  connected = true;
  readonly cloud = {
    unreachable: new Cell(false),
    // The only place that changes `unreachable`. After a test sets `connected` to false, the cell
    // still says false until the page refreshes.
    refresh: async () => {
      this.cloud.unreachable.set(!this.connected);
      return this.connected;
    },
  };

  /**
   * Each operation of the contract gets a function that leads to `#call`. The answer is looked up
   * when the call is made, so a test may replace it after the page has taken hold of this object.
   */
  readonly desktop = {
    harness: Object.fromEntries(
      Object.keys(HARNESS_RELAY_OPERATIONS).map((name) => [
        name,
        (request: unknown) => this.#call(name as ProductHarnessRelayOperation, request),
      ]),
    ),
    engine: {
      getStatus: async () => ipcSuccess(this.#status),
      onStatusChanged: (listener: (status: object) => void) => this.#statuses.add(listener),
      onEvent: (listener: (event: HarnessEvent) => void) => this.#events.add(listener),
    },
    localChats: {
      listSessions: async () => ipcSuccess([this.session]),
      listWorkspaces: async () => ipcSuccess([]),
      // A record never saved has the revision null, which its first save must expect. The queued
      // ids come from all records, not just the one asked for: each session entry with follow-ups
      // or an ordinary send counts.
      loadUiState: async ({ sessionId }: { sessionId: string | null }) =>
        ipcSuccess({
          ...(this.#records.get(sessionId) ?? { revision: null, value: EMPTY_UI_VALUE }),
          queuedSessionIds: [...this.#records.values()]
            .flatMap(({ value }) => value.sessions)
            .filter(({ followUps, ordinarySend }) => followUps.length > 0 || ordinarySend)
            .map((entry) => entry.sessionId),
        }),
      saveUiState: async (request: unknown) => {
        const parsed = SaveHarnessSessionUiStateRequestSchema.safeParse(request);
        if (!parsed.success) return ipcFailure('invalid-request', 'Invalid.');
        const { sessionId, expectedRevision, value } = parsed.data;
        // The first save expects null and stores revision 1, the second must expect 1 and stores
        // 2. A save that still expects null then gets a conflict and stores nothing.
        const revision = this.#records.get(sessionId)?.revision ?? null;
        if (expectedRevision !== revision) return ipcFailure('conflict', 'Changed.');
        this.#records.set(sessionId, { revision: (revision ?? 0) + 1, value });
        return ipcSuccess(this.#records.get(sessionId));
      },
    },
  } as unknown as ChatDesktop;

  /** Stores a prompt and starts its run; the same id again stores nothing new. */
  admit(request: SendHarnessPromptRequest): HarnessMessage {
    // Recorded before the check for a known id, so `sends` also shows repeats that add no message.
    this.sends.push(request);
    const id = request.messageId ?? '';
    const known = this.messages.find((one) => one.id === id);
    // The part's id derives from the message's: `msg_1` gets `prt_msg_1`.
    const stored = known ?? message(id, { role: 'user', parts: [textPart(`prt_${id}`, request.text)] });
    if (!known) this.messages.push(stored);
    // Done for a repeated prompt as well. No event goes out here; a test that needs one publishes
    // it.
    this.session = { ...this.session, state: 'running', updatedAt: nextMoment() as UtcTimestamp };
    return stored;
  }

  finish(status: 'completed' | 'cancelled' | 'failed'): void {
    // Only a failed run carries an error. Completed and cancelled runs both leave the chat idle.
    const error =
      status === 'failed' ? { code: 'model_timeout', message: 'Late.', correlationId: '1' } : null;
    this.session = { ...this.session, state: error ? 'failed' : 'idle' };
    // The session goes first, so a listener that hears of the end already knows that the chat no
    // longer runs.
    this.publish({ kind: 'session.upserted', session: this.session });
    this.publish({ kind: 'execution.finished', sessionId: CHAT.id, status, error });
  }

  setEngine(phase: 'starting' | 'ready'): void {
    // Stored before the listeners are told, so one that asks `getStatus` in return gets this same
    // status.
    this.#status = { phase, sequence: this.#status.sequence + 1, enteredAt: nextMoment() };
    this.#statuses.notify(this.#status);
  }

  publish(event: object): void {
    // An event that breaks the contract throws in the test that publishes it and does not reach
    // the page.
    this.#events.notify(HarnessEventSchema.parse({ schemaVersion: 1, ...event }));
  }

  async #call(name: ProductHarnessRelayOperation, request: unknown) {
    const operation = HARNESS_RELAY_OPERATIONS[name];
    try {
      // An operation without an entry in `answers` is refused as if the engine were away.
      const answer = this.answers[name] ?? refuse('harness-unavailable');
      // The request is checked before the test's function sees it, and the awaited answer before
      // it is wrapped.
      return ipcSuccess(operation.answer(await answer(operation.request(request))));
    } catch (error) {
      // Other errors, a broken contract among them, reject the call. On the page `resultOf`
      // reports such a rejection as `harness-unavailable`, so that code in a test may hide a bad
      // fixture.
      if (error instanceof Refusal) return ipcFailure(error.code, error.message);
      throw error;
    }
  }
}
