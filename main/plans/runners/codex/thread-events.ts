/*
 * Sorts the notifications of one turn by what they concern and passes them on to a sink, while
 * gathering the figures that the turn's result needs. `read` handles account limits and the start
 * of a thread first, then hands the rest to the subagent or the main thread that the thread id
 * names. The `ThreadState` is shared with the caller, which reads it and also writes to it. A
 * subagent is entered when its spawn call completes and leaves when its turn completes or
 * `finishSubagents` runs.
 */
import { fieldsOf, itemsOf, recordsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { combineUsage, readTodo, scalar, wholeNumber } from '../fields.ts';
import {
  EMPTY_USAGE,
  type PlanSubagentSink,
  type PlanTurnSink,
  type PlanTurnStatus,
  type PlanUsage,
} from '../runner.ts';
import type { CodexApprovals } from './approvals.ts';
import { codexExploreSteps, commandInput, reportItem, spawnedSubagent } from './items.ts';
import { codexFailureCode, codexLimitStatus, idOf, threadUsage, turnStatus } from './reports.ts';

/**
 * In characters. Each delta sends the whole kept output again, so the cap also bounds the size of
 * every update.
 */
const MAX_LIVE_OUTPUT_LENGTH = 30_000;

/**
 * Works field by field and stops at zero, so a count that shrinks between two reports cannot give
 * negative usage.
 */
const subtract = (left: PlanUsage, right: PlanUsage) =>
  combineUsage(left, right, (total, part) => Math.max(0, total - part));

/** What the notifications of one turn have told so far. */
export interface ThreadState {
  /**
   * Starts as the id of the conversation to continue, and changes when a fork is opened.
   */
  threadId: string | null;
  /**
   * Needed to steer or interrupt; null until the agent has named its turn.
   */
  turnId: string | null;
  model: string | null;
  turns: number;
  usage: PlanUsage;
  /**
   * The last request alone, whereas `usage` adds up the whole turn.
   */
  context: PlanUsage | null;
  contextWindow: number | null;
  failureCode: string | null;
  /** Steered messages that the agent has not begun to answer. */
  readonly steered: Set<string>;
}

export function initialThreadState(threadId: string | null, model: string): ThreadState {
  const nothingYet = { turnId: null, context: null, contextWindow: null, failureCode: null };
  // An empty model name becomes null. `EMPTY_USAGE` is frozen and shared, so usage must be
  // replaced and not changed in place.
  return { ...nothingYet, threadId, model: model || null, turns: 0, usage: EMPTY_USAGE, steered: new Set() };
}

/** Turns the app server's notifications into calls of the sink. */
export class ThreadEvents {
  readonly #state: ThreadState;
  readonly #sink: PlanTurnSink;
  readonly #approvals: CodexApprovals;
  readonly #settle: (status: PlanTurnStatus) => void;
  /** By the id of their thread. */
  readonly #subagents = new Map<string, PlanSubagentSink>();
  /**
   * Running commands of the main thread by item id, with the output received so far.
   */
  readonly #commands = new Map<string, { readonly input: PlainRecord; output: string }>();
  /** The thread's total before this turn. */
  #usageBase: PlanUsage | undefined;

  constructor(
    state: ThreadState,
    sink: PlanTurnSink,
    approvals: CodexApprovals,
    settle: (status: PlanTurnStatus) => void,
  ) {
    this.#state = state;
    this.#sink = sink;
    this.#approvals = approvals;
    this.#settle = settle;
  }

  read(method: string, params: PlainRecord): void {
    const state = this.#state;
    if (method === 'account/rateLimits/updated') {
      const status = codexLimitStatus(fieldsOf(params['rateLimits']));
      if (status) this.#sink.limit(status);
      return;
    }
    if (method === 'thread/started') {
      // Just the first thread of a new conversation is taken here. Later ones, such as those of
      // subagents, must not replace the main thread's id.
      if (state.threadId || !idOf(params['thread'])) return;
      state.threadId = idOf(params['thread']);
      return this.#sink.session(state.threadId, state.model);
    }
    const item = fieldsOf(params['item']);
    // Patches are noted before the split by thread, so that the approvals also learn of file
    // changes that a subagent makes.
    if (method === 'item/fileChange/patchUpdated')
      this.#approvals.notePatch(scalar(params['itemId']), params['changes']);
    if (method === 'item/started' && item['type'] === 'fileChange')
      this.#approvals.notePatch(idOf(item), item['changes']);

    const threadId = scalar(params['threadId']);
    const subagent = this.#subagents.get(threadId);
    if (!subagent) {
      // A notification without a thread id counts as the main thread's. One from a thread that is
      // neither the main one nor a known subagent is dropped.
      if (!threadId || threadId === state.threadId) this.#readMainThread(method, params);
    } else if (method === 'item/started' || method === 'item/completed') {
      // A subagent reports whole items; its streamed deltas are not passed on.
      reportItem(item, method === 'item/completed', subagent, this.#approvals.refusalOf(idOf(item)));
    } else if (method === 'turn/completed') {
      // Removed before it is finished, so `finishSubagents` cannot finish it a second time.
      this.#subagents.delete(threadId);
      subagent.finish(turnStatus(params['turn']));
    }
  }

  /**
   * Reached both from the `turn/started` notification and from the reply to `turn/start`, so the
   * sink can get the same checkpoint twice. Turns are counted in the notification alone, or one
   * turn would count as two.
   */
  turnStarted(turn: unknown): void {
    const turnId = idOf(turn);
    if (!turnId) return;
    this.#state.turnId = turnId;
    this.#sink.checkpoint(turnId);
  }

  /**
   * Ends the subagents whose own `turn/completed` never came, then forgets them.
   */
  finishSubagents(status: PlanTurnStatus): void {
    for (const subagent of this.#subagents.values()) subagent.finish(status);
    this.#subagents.clear();
  }

  #readMainThread(method: string, params: PlainRecord): void {
    const state = this.#state;
    const itemId = scalar(params['itemId']);
    const delta = scalar(params['delta']);
    switch (method) {
      case 'turn/started':
        state.turns += 1;
        return this.turnStarted(params['turn']);
      case 'item/agentMessage/delta':
        return this.#sink.textDelta(itemId, delta);
      case 'item/reasoning/summaryTextDelta':
      case 'item/reasoning/textDelta':
        return this.#sink.reasoning(itemId, delta, false);
      case 'item/commandExecution/outputDelta':
        return this.#commandOutput(itemId, delta);
      case 'item/started':
      case 'item/completed':
        return this.#readItem(fieldsOf(params['item']), method === 'item/completed');
      case 'turn/plan/updated':
        return this.#sink.todos(recordsOf(params['plan']).map(({ step, status }) => readTodo(step, status)));
      case 'thread/tokenUsage/updated':
        return this.#readUsage(fieldsOf(params['tokenUsage']));
      case 'thread/compacted':
        return this.#sink.compacted();
      case 'error':
        // A retried error leaves the failure code alone, since the turn may still succeed.
        if (params['willRetry'] === true) this.#sink.retrying();
        else state.failureCode = codexFailureCode(params['error']);
        return;
      case 'turn/completed': {
        const turn = fieldsOf(params['turn']);
        // `??=` lets the code of an earlier `error` notification stand over the one in the turn
        // record.
        if (turn['status'] === 'failed') state.failureCode ??= codexFailureCode(turn['error']);
        return this.#settle(turnStatus(turn));
      }
    }
  }

  #readItem(item: PlainRecord, completed: boolean): void {
    const itemId = idOf(item);
    const clientId = scalar(item['clientId']);
    // `delete` returns true just for a message that was still waiting, so a repeated item does not
    // report it again.
    if (!completed && item['type'] === 'userMessage' && this.#state.steered.delete(clientId)) {
      this.#sink.steered(clientId);
    }
    if (item['type'] === 'commandExecution') {
      // Commands that `codexExploreSteps` recognises are not kept, so their output deltas find no
      // entry and are dropped.
      if (completed || codexExploreSteps(item)) this.#commands.delete(itemId);
      else this.#commands.set(itemId, { input: commandInput(item), output: '' });
    }
    reportItem(item, completed, this.#sink, this.#approvals.refusalOf(itemId));

    const isSpawn = item['type'] === 'collabAgentToolCall' && item['tool'] === 'spawnAgent';
    const thread = scalar(itemsOf(item['receiverThreadIds'])[0]);
    // The spawn call must have completed, as its first receiver thread is the key under which
    // later notifications find the subagent. A thread already entered keeps its sink.
    if (completed && isSpawn && itemId && thread && !this.#subagents.has(thread)) {
      this.#subagents.set(thread, this.#sink.subagent(itemId, spawnedSubagent(item)));
    }
  }

  #commandOutput(callId: string, delta: string): void {
    const command = this.#commands.get(callId);
    if (!command) return;
    // Keeps the end of the output: with 29,990 characters held, a delta of 50 pushes out the
    // oldest 40.
    command.output = (command.output + delta).slice(-MAX_LIVE_OUTPUT_LENGTH);
    const { input, output } = command;
    this.#sink.tool({ callId, tool: 'bash', status: 'running', input, metadata: { output } });
  }

  #readUsage(tokenUsage: PlainRecord): void {
    const state = this.#state;
    const total = threadUsage(tokenUsage, 'total');
    state.context = threadUsage(tokenUsage, 'last');
    // The first report fixes what the thread had used before this turn. With a total of 1000 and a
    // last request of 200 the base is 800, so the turn stands at 200; a later total of 1500 makes
    // it 700.
    this.#usageBase ??= subtract(total, state.context);
    state.usage = subtract(total, this.#usageBase);
    // A report without a window size keeps the one known before.
    state.contextWindow = wholeNumber(tokenUsage['modelContextWindow']) ?? state.contextWindow;
  }
}
