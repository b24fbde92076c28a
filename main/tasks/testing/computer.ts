/*
 * Runs a real task executor and its attention over an engine in memory, so that tests can start,
 * kill and put a computer to sleep. Each start begins a new life with its own executor, while the
 * engine's chats, the journal and the desktop last beyond it. Cloud methods and engine operations
 * pass through one gate, where a test's hook can watch, fail or interrupt them and where calls of
 * an ended life are left hanging.
 */
import { randomUUID } from 'node:crypto';
import { ChatSubagentJournal } from '../../chat/subagent-work.ts';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { DesktopTaskAttention } from '../../harness-state/task-chats.ts';
import type { TestDesktop } from '../../product/testing/desktop.ts';
import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';
import { settlesWithin } from '../../support/wait.ts';
import { TaskAgentExecutor, type TaskAgentExecutorOptions } from '../executor.ts';
import { LaunchJournal } from '../journal/journal.ts';
import { MemoryEngine } from './engine.ts';

const MODEL_ID = randomUUID();
const HEARD_MS = 1_000;

/** A call to the cloud or the engine, before it arrives or after it took effect. */
export interface Call {
  /**
   * Cloud calls have the name of their method, engine calls that of their operation, such as
   * messages.send.
   */
  readonly name: string;
  readonly when: 'before' | 'after';
  readonly input: any;
  readonly result?: any;
}

/** One of the member's computers: the real executor, attention, journal and cloud client, over an engine in memory. */
export class Computer {
  readonly engine = new MemoryEngine();
  readonly diagnostics: DiagnosticRequest[] = [];
  readonly desktop: TestDesktop;
  readonly journal: LaunchJournal;
  /**
   * Unset until the first start and replaced by each later one. A kill leaves the stopped executor
   * here.
   */
  executor!: TaskAgentExecutor;
  /** May throw, which the caller takes for a failed call, or kill the runtime. */
  onCall: (call: Call) => void | Promise<void> = () => undefined;
  /** Calls under way. */
  busy = 0;
  asleep = false;
  readonly #time: { readonly now: Clock; readonly scheduler: Scheduler };
  readonly #power = new ListenerSet<'suspend' | 'resume'>();
  #life: { end(): void } | null = null;

  constructor(desktop: TestDesktop, now: Clock, scheduler: Scheduler) {
    this.desktop = desktop;
    this.#time = { now, scheduler };
    this.journal = new LaunchJournal(desktop.localData.access!, { now, onRunReplaced() {}, onDeleted() {} });
  }

  get isRunning(): boolean {
    return this.#life !== null;
  }

  start(more: Partial<TaskAgentExecutorOptions> = {}): void {
    const { engine, desktop } = this;
    const { localData, session } = desktop;
    // The object is needed at once, as the mark by which calls know their life. Its end is filled
    // in below, when there is something to stop.
    const life = { end: () => {} };
    this.#life = life;
    // Any method read from the cloud client comes back wrapped. The hook sees only the first
    // argument, but the real method gets them all.
    const cloud = new Proxy(desktop.cloud.collaboration, {
      get:
        (repository: any, name: string) =>
        (...input: unknown[]) =>
          this.#call(life, name, input[0], () => repository[name](...input)),
    });
    const bindings = {
      get: async (id: string) =>
        engine.chats.has(id) ? { ...engine.chats.get(id)?.session, sessionId: id } : null,
      linkTask: async (id: string, taskId: string) => void (engine.chats.get(id)!.session.taskId = taskId),
    };
    const executor = new TaskAgentExecutor({
      ...this.#time,
      runtime: engine,
      localData: {
        // Getters, so that the executor sees the present value each time and not the one from its
        // start.
        get access() {
          return localData.access;
        },
        get snapshot() {
          return localData.snapshot;
        },
        subscribe: (listener) => localData.subscribe(listener),
        applyReceipt: (targets, signal) =>
          this.#call(life, 'applyReceipt', targets, () => localData.applyReceipt(targets, signal)),
      },
      session,
      cloud,
      catalog: {
        loadCatalog: async () => ({ defaultModelId: MODEL_ID, models: [{ id: MODEL_ID }] }) as never,
        loadSkillVersions: async () => [],
        planModelsFor: () => [],
      },
      planNotReady: () => undefined,
      presence: { present: () => !this.asleep, subscribe: (listener) => this.#power.add(listener) },
      bindings,
      chatSubagents: new ChatSubagentJournal(this.#time.now),
      // The executor's own patience never ends here while an agent waits, since nobody moves the clock on meanwhile.
      async chatsHeard() {
        await settlesWithin(attention.idle(), HEARD_MS);
      },
      hasQueuedMessages: async () => false,
      projectFolderHere: async () => true,
      subscribeFolderChanges: () => () => {},
      resolveWorkspace: async () => null,
      workspaceAvailable: async () => true,
      bringBackEngine: () => undefined,
      prepareRuntime: async () => {},
      prepareWorkspaceTask: async (task) => task,
      dependencyFailure: () => null,
      changed() {},
      turnEnded: async () => {},
      record: (event) => void this.diagnostics.push(event),
      ...more,
    });
    const attention: DesktopTaskAttention = new DesktopTaskAttention({
      bindings,
      cloud,
      runs: executor,
      scheduler: this.#time.scheduler,
      isActiveOrganization: () => true,
      changed() {},
      onFailure() {},
    });
    // The end of a turn reaches the attention together with the step that records it in the
    // executor; other events go to the attention alone.
    const stopListening = engine.events.add((event) => {
      if (event.kind !== 'execution.finished') return void attention.observe(event);
      const { taskId } = engine.chats.get(event.sessionId)!.session;
      void attention.observeThen(event, () => executor.recordTerminal(taskId, event.sessionId, event));
    });
    life.end = () => {
      stopListening();
      executor.stop();
    };
    this.executor = executor;
    executor.attach({
      invoke: (request: any, _signal, creation) =>
        this.#call(life, request.operation, request.payload, () => engine.invoke(request, creation)),
    });
    // Comes last, when the listener and the executor are both in place to hear what is announced.
    engine.announceFailures();
  }

  /** The engine dies with its runtime, and no call of that life ever returns. */
  kill(): void {
    // The life ends before the engine crashes, so the dead executor hears nothing of the crash and
    // only the next start can deal with it.
    this.#life?.end();
    this.#life = null;
    this.engine.crash();
  }

  sleep(asleep: boolean): void {
    // Set before the notice, so that a listener asking for presence gets the new answer.
    this.asleep = asleep;
    this.#power.notify(asleep ? 'suspend' : 'resume');
  }

  async #call<Value>(
    life: object,
    name: string,
    input: unknown,
    send: () => Value | Promise<Value>,
  ): Promise<Value> {
    // Compares the object itself: after a kill and a new start, calls of the old life still count
    // as dead.
    const isAlive = () => this.#life === life;
    if (isAlive()) await this.onCall({ name, when: 'before', input });
    // The hook may have killed the runtime, and then the call is never sent.
    if (!isAlive()) return new Promise(() => {});
    this.busy += 1;
    // Only the call itself counts as busy, not the hooks around it, and a failure lowers the count
    // too.
    const result = await Promise.try(send).finally(() => (this.busy -= 1));
    // Reached only on success. A kill here leaves the effect in place while the caller waits for
    // ever.
    if (isAlive()) await this.onCall({ name, when: 'after', input, result });
    return isAlive() ? result : new Promise(() => {});
  }
}
