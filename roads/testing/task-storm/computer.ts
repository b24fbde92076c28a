import { fork, type ChildProcess } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { appendFileSync, closeSync, globSync, mkdirSync, openSync, readFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { createInterface } from 'node:readline';
import { DatabaseSync } from 'node:sqlite';
import type { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { Turn } from '../../../main/tasks/testing/invariants.ts';
import type { Backend } from '../../../standins/backend/main.ts';
import { runtimeSettings } from '../../../standins/backend/settings.ts';
import type { Network } from './network.ts';
import type { Order, Phase, Report, Setup } from './runtime-program.ts';

const ENGINE_PATIENCE_MS = 120_000;
const PROGRAM = path.join(import.meta.dirname, 'runtime-program.ts');

const processFile = (pid: number | undefined, name: string) => {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'utf8');
  } catch {
    return '';
  }
};

/** One of Mara's computers: a runtime process and its engine, and what can happen to them. */
export class Computer {
  readonly network: Network;
  /** The tasks whose first prompt was on its way during a fault. */
  readonly cutOffSends = new Set<string>();
  /** The runtime has stopped itself at the phase that was ordered. */
  isStopped = false;
  /** The runtime takes orders. */
  isAtWork = false;
  readonly #backend: Backend;
  readonly #folder: string;
  readonly #epoch = Date.now();
  readonly #events = new EventEmitter();
  /** By task, the phase that its record last entered. */
  readonly #phases = new Map<string, Phase>();
  #isStruck = false;
  #sleptMs = 0;
  #runtime: ChildProcess | undefined;

  constructor(backend: Backend, network: Network, folder: string) {
    this.#backend = backend;
    this.network = network;
    this.#folder = folder;
    mkdirSync(folder);
  }

  /** A fault lasts until the engine is back: a runtime sends on for a moment before it notices. */
  async strike(name: string, fault: (computer: Computer) => Promise<void>): Promise<void> {
    appendFileSync(this.#log, `${new Date().toISOString()} ${name}\n`);
    for (const [taskId, phase] of this.#phases) if (phase === 'dispatching') this.cutOffSends.add(taskId);
    this.#isStruck = true;
    await fault(this);
    await this.engineReady();
    this.#isStruck = false;
  }

  get #log(): string {
    return path.join(this.#folder, 'runtime.log');
  }

  async start(): Promise<void> {
    const setup: Setup = {
      folder: this.#folder,
      environment: runtimeSettings({ ...this.#backend, origin: this.network.origin }),
      email: 'mara@northfold.example',
      password: this.#backend.password ?? '',
      epoch: this.#epoch,
      sleptMs: this.#sleptMs,
    };
    const log = openSync(this.#log, 'a');
    const runtime = fork(PROGRAM, [JSON.stringify(setup)], {
      execArgv: [],
      stdio: ['ignore', log, log, 'pipe', 'ipc'],
      env: { ...process.env, NODE_COMPILE_CACHE: path.join(this.#folder, 'compiled') },
    });
    closeSync(log);
    this.#runtime = runtime;
    createInterface(runtime.stdio[3] as Readable).on('line', (line) => this.#hear(JSON.parse(line)));
    await Promise.race([once(this.#events, 'ready'), once(runtime, 'exit')]);
    this.#assertRunning();
    this.isAtWork = true;
  }

  /** Waits until the runtime has an engine again. */
  async engineReady(): Promise<void> {
    await this.goOn();
    this.order({ order: 'await-engine' });
    await once(this.#events, 'engine', { signal: AbortSignal.timeout(ENGINE_PATIENCE_MS) });
  }

  order(order: Order): void {
    this.#assertRunning();
    this.#runtime?.send(order);
  }

  /** Lets a runtime go on that has stopped itself. */
  async goOn(): Promise<void> {
    await this.#stoodStill();
    this.isStopped = false;
    this.#runtime?.kill('SIGCONT');
  }

  /** The engine is left to notice that by itself. */
  async kill(): Promise<void> {
    const runtime = this.#runtime;
    this.isStopped = false;
    this.isAtWork = false;
    if (runtime?.kill('SIGKILL')) await once(runtime, 'exit');
  }

  killEngine(): void {
    this.#signalEngines('SIGKILL');
  }

  /** The processes stand still for a moment, in which hours pass on the executor's clock. */
  async sleep(stillMs: number, sleptMs: number): Promise<void> {
    await this.#stoodStill();
    this.#runtime?.kill('SIGSTOP');
    this.#signalEngines('SIGSTOP');
    this.network.cut('down');
    await wait(stillMs);
    this.network.mend();
    this.#sleptMs += sleptMs;
    this.order({ order: 'resume', sleptMs: this.#sleptMs });
    this.#signalEngines('SIGCONT');
    await this.goOn();
  }

  async dispose(): Promise<void> {
    this.killEngine();
    await this.kill();
    this.network.close();
  }

  /** Straight from the engine's database. */
  chats(): { readonly title: string; readonly turns: Turn[] }[] {
    return globSync('data/harness/**/*.db', { cwd: this.#folder }).flatMap((file) => {
      using database = new DatabaseSync(path.join(this.#folder, file), { readOnly: true, timeout: 5_000 });
      const all = (query: string, ...values: string[]): any[] =>
        database
          .prepare(query)
          .all(...values)
          .map(({ data }) => JSON.parse(String(data)));
      return all('SELECT data FROM sessions').map(({ id, title }) => {
        const messages = all('SELECT data FROM messages WHERE session_id = ? ORDER BY created', id);
        const parts = all('SELECT data FROM parts WHERE session_id = ? ORDER BY position', id);
        return { title, turns: turnsOf(messages, parts) };
      });
    });
  }

  /** Its report comes a moment before its stop, and a signal in between would be lost. */
  async #stoodStill(): Promise<void> {
    while (this.isStopped && !processFile(this.#runtime?.pid, 'status').includes('(stopped)')) await wait(1);
  }

  #hear(news: Report): void {
    if (news.report !== 'phase') return void this.#events.emit(news.report);
    this.#phases.set(news.taskId, news.phase);
    if (this.#isStruck && news.phase === 'dispatching') this.cutOffSends.add(news.taskId);
    this.isStopped ||= news.stops;
  }

  #signalEngines(signal: NodeJS.Signals): void {
    const pid = this.#runtime?.pid;
    for (const child of processFile(pid, `task/${pid}/children`).split(' ').filter(Boolean).map(Number)) {
      if (processFile(child, 'environ').includes('OPENCODE_SERVER_PASSWORD')) process.kill(child, signal);
    }
  }

  #assertRunning(): void {
    if (this.#runtime?.exitCode === null && this.#runtime.signalCode === null) return;
    throw new Error(`The runtime has ended by itself:\n${readFileSync(this.#log, 'utf8').slice(-3_000)}`);
  }
}

/** One for each text of a prompt, so a prompt that was stored twice shows twice. */
function turnsOf(messages: readonly any[], parts: readonly any[]): Turn[] {
  const textsOf = ({ id }: { id: string }): string[] =>
    parts
      .filter(({ messageID, type, synthetic }) => messageID === id && type === 'text' && !synthetic)
      .map(({ text }) => text);
  return messages
    .filter(({ role }) => role === 'user')
    .flatMap((prompt) => {
      const answers = messages.filter(({ parentID }) => parentID === prompt.id);
      const replies = answers.filter(({ finish, error }) => finish === 'stop' && !error).flatMap(textsOf);
      const error = answers.at(-1)?.error;
      const hasFailed = error !== undefined && error.name !== 'MessageAbortedError';
      return textsOf(prompt).map((text) => ({ promptId: prompt.id, text, replies, hasFailed }));
    });
}
