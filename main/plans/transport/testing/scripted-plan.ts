/*
 * Runs the real plan transport on in-memory substitutes, so a test can play the agent by hand. A
 * sent prompt starts a run that stays open until the test ends it or its signal aborts. In
 * between, the test speaks through the run's sink and reads what came of it from the records,
 * events, usage and notices. Those collections and the options outlive a restart, which lets a
 * test see what a new transport makes of stored records.
 */
import { setImmediate } from 'node:timers/promises';
import { PlanUsageEventSchema, type PlanUsageEvent } from '../../../contracts/agents/plan-usage.ts';
import type { PlanCliId } from '../../../contracts/ipc/plan-providers.ts';
import { PLAN_PROVIDER_KEYS } from '../../../contracts/plans/providers.ts';
import { ListenerSet } from '../../../contracts/values/listeners.ts';
import type { TransportEvent, TransportPrompt } from '../../../harness/engine-transport.ts';
import { ManualScheduler } from '../../../support/testing/scheduler.ts';
import type { PlanSessionRecord } from '../../records/record.ts';
import {
  EMPTY_USAGE,
  type PlanTurnInput,
  type PlanTurnResult,
  type PlanTurnRunner,
} from '../../runners/runner.ts';
import type { PlanToolEvent } from '../../tool-host/types.ts';
import type { PlanTransportOptions } from '../options.ts';
import { PlanTransport } from '../transport.ts';

export const CHAT = 'ses_chat';

interface ScriptedRun extends PlanTurnInput {
  /** Returns the runner's result, and resolves when the transport has done all that follows. */
  end(result?: Partial<PlanTurnResult>): Promise<void>;
}

/** A plan transport whose agent does what the test tells it, and stops when it is asked to. */
export class ScriptedPlan {
  readonly records = new Map<string, PlanSessionRecord>();
  readonly events: TransportEvent[] = [];
  readonly runs: ScriptedRun[] = [];
  readonly usage: PlanUsageEvent[] = [];
  readonly notices: unknown[] = [];
  readonly toolResults = new ListenerSet<PlanToolEvent>();
  readonly scheduler = new ManualScheduler();
  readonly runner: PlanTurnRunner;
  /**
   * Assigned by restart, which the constructor calls last.
   */
  transport!: PlanTransport;
  /**
   * While true, each save throws, and the stored record stays as it was.
   */
  isDiskFull = false;
  /** Prepared turns and calls that were not released. */
  held = 0;
  readonly #options: PlanTransportOptions;

  constructor(cli: PlanCliId = 'claude-code', options: Partial<PlanTransportOptions> = {}) {
    // Only a turn waits for the test. Steering, titles and compactions answer at once: accepted,
    // no title, completed.
    this.runner = {
      cli,
      run: (input) => this.#run(input),
      steer: async () => true,
      title: async () => null,
      compact: async () => ({ completed: true }),
    };
    const prepareCall = async () => {
      // Raised here and lowered by the release, so a test that expects 0 at the end catches a
      // missing release. Turns count as well, because they are prepared through this function.
      this.held += 1;
      const filesystem = { deny: [], read: [], write: [] };
      const release = async () => void (this.held -= 1);
      return { binary: '/agent', environment: {}, workingDirectory: '/chat', filesystem, release };
    };
    this.#options = {
      store: {
        get: async (sessionId) => this.records.get(sessionId) ?? null,
        save: async (record) => {
          if (this.isDiskFull) throw new Error('ENOSPC');
          // Stored as a JSON copy, so later changes to the object do not reach the record, and
          // anything JSON cannot hold is lost as it would be on disk.
          this.records.set(record.sessionId, JSON.parse(JSON.stringify(record)));
        },
        delete: async (sessionId) => void this.records.delete(sessionId),
      },
      runners: { 'claude-code': this.runner, codex: this.runner },
      snapshots: { track: async () => null, step: async () => null, restore: async () => null },
      prepareCall,
      prepareTurn: async () => ({
        ...(await prepareCall()),
        systemPrompt: '',
        tools: null,
        toolResults: (listener) => this.toolResults.add(listener),
        authorize: async () => ({ allowed: true }),
        beginTurn() {},
        async prepareMessage() {},
      }),
      convertMedia: async () => ({ kind: 'native', mime: 'image/png' }),
      // The same id each time, so a test with two subagents must pass its own function.
      createSubagentChat: async () => 'ses_child',
      planModels: () => [{ id: 'model', providerKey: PLAN_PROVIDER_KEYS[cli], upstreamModelId: 'upstream' }],
      planAvailable: () => true,
      billing: () => 'subscription',
      toolVersion: () => '1.0.0',
      // Parsed against the schema, so an event of the wrong shape makes the call reject instead of
      // being collected.
      recordUsage: async (event) => void this.usage.push(PlanUsageEventSchema.parse(event)),
      // Errors, plans that are not ready and limits share one list, in the order in which they
      // came.
      onUsageError: (error) => this.notices.push(error),
      onPlanNotReady: (chat) => this.notices.push(chat),
      onLimit: (_, status) => this.notices.push(status),
      // The clock stands still, so times can be compared exactly, but order cannot be told from
      // them unless the transport itself spaces them.
      now: () => 1_000_000,
      scheduler: this.scheduler,
      ...options,
    };
    this.restart();
  }

  get run(): ScriptedRun {
    // Undefined before the first prompt has reached the runner, in spite of the type.
    return this.runs.at(-1)!;
  }

  /** A new transport on the same records. */
  restart(): void {
    // The earlier transport is not stopped, and both push into the same list of events.
    this.transport = new PlanTransport(this.#options);
    this.transport.subscribe((event) => this.events.push(event));
  }

  /** Its text is also its id. */
  prompt(text: string, fields: Partial<TransportPrompt> = {}): TransportPrompt {
    const model = { providerId: PLAN_PROVIDER_KEYS[this.runner.cli], modelId: 'model' };
    return {
      sessionId: CHAT,
      messageId: text,
      text,
      model,
      agent: null,
      variant: null,
      files: [],
      ...fields,
    };
  }

  /** Resolves when the prompt has reached the agent. */
  async send(text: string, fields: Partial<TransportPrompt> = {}): Promise<ScriptedRun> {
    await this.transport.sendPrompt(this.prompt(text, fields));
    // Lets the promise callbacks that are already due run first, so the turn can get from the
    // accepted prompt to the runner.
    await setImmediate();
    return this.run;
  }

  /** Answers in the running turn, and sets a checkpoint after it. */
  answer(text: string): void {
    // The session comes first, so the agent's conversation is known before the checkpoint refers
    // to it. For the text "one", the block id is also "one" and the checkpoint is "after one".
    this.run.sink.session('vendor', null);
    this.run.sink.text(text, text);
    this.run.sink.checkpoint(`after ${text}`);
  }

  messages(sessionId = CHAT) {
    return this.transport.listMessages({ sessionId, limit: 100, beforeMessageId: null });
  }

  /** Each message as its state and its texts. */
  async outline(sessionId = CHAT): Promise<string[]> {
    // A prompt "hi" gives "> hi", and a finished reply "hello" gives "completed: hello". A part
    // that is not text shows as its type, such as "[compaction]".
    return (await this.messages(sessionId)).map(({ role, state, parts }) => {
      const texts = parts.map((part) => (part.type === 'text' ? part.text : `[${part.type}]`));
      return [role === 'user' ? '>' : `${state}:`, ...texts].join(' ');
    });
  }

  #run(input: PlanTurnInput): Promise<PlanTurnResult> {
    const { promise, resolve } = Promise.withResolvers<PlanTurnResult>();
    // What a result holds when the test gives no value; the fields passed to `end` override these.
    const unknown = {
      failureCode: null,
      vendorSessionId: null,
      model: null,
      costUsd: null,
      contextWindow: null,
    };
    // Only the first call settles the run, as a promise resolves once. An abort after the end
    // changes nothing, and neither does an end after an abort.
    const end: ScriptedRun['end'] = async (result) => {
      resolve({ ...unknown, status: 'completed', turns: 1, usage: EMPTY_USAGE, ...result });
      await setImmediate();
    };
    input.signal.addEventListener('abort', () => void end({ status: 'cancelled' }));
    this.runs.push({ ...input, end });
    return promise;
  }
}
