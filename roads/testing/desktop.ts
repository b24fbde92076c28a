// The whole system as a member has it: backend, runtime and window, each test with a data folder of its own.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { BACKGROUND_ARGUMENT } from '../../main/shell/lifecycle/single-instance.ts';
import { RUNTIME_FLAGS } from '../../main/support/child-process.ts';
import { ignoreMissing } from '../../main/support/missing-file.ts';
import { removeSealedTree } from '../../main/support/remove-tree.ts';
import { askInstance } from '../../platform/host/local-socket.ts';
import { driveInstance, driveOutsidePage, type PageDriver } from '../../platform/testing/driver.ts';
import { BackendControl } from '../../standins/backend/control/listener.ts';
import { type Backend, type BackendOptions, startBackend } from '../../standins/backend/main.ts';
import { runtimeSettings } from '../../standins/backend/settings.ts';
import { buildForRoads, BUILT_MAIN_ENTRY } from '../../tooling/build.ts';
import { ROOT } from '../../tooling/tool.ts';

const WINDOW_PATIENCE_MS = 80_000;

interface RunningProcess {
  readonly pid: number;
  readonly command: string;
  readonly environment: Readonly<Record<string, string>>;
}

/** What members do with the runtime, and what can happen to it. */
export class Desktop {
  readonly backend: Backend;
  readonly control: BackendControl;
  readonly dataFolder: string;
  readonly page: PageDriver;
  /** Added to the runtime's environment at its next start. */
  readonly settings: Record<string, string> = {};
  readonly #closings: (() => Promise<unknown>)[] = [];
  #runtime: ChildProcess | null = null;
  #output = '';

  private constructor(backend: Backend, dataFolder: string) {
    this.backend = backend;
    if (!backend.control) throw new Error('This backend takes no orders.');
    this.control = new BackendControl(backend.control);
    this.dataFolder = dataFolder;
    this.page = driveInstance(dataFolder);
  }

  /** Runs at a backend of its own, or at that of a colleague. */
  static async create(colleague?: Desktop, options?: BackendOptions): Promise<Desktop> {
    await buildForRoads();
    const backend = colleague?.backend ?? (await startBackend({ ...options, control: true }));
    const desktop = new Desktop(backend, await mkdtemp(path.join(tmpdir(), 'ostrel-road-')));
    if (!colleague) desktop.#closings.push(() => backend.close());
    return desktop;
  }

  /** A member of the sample organization, at their first screen. */
  static async signedIn(person = 'tomas', options?: BackendOptions): Promise<Desktop> {
    const desktop = await Desktop.create(undefined, options);
    try {
      await desktop.startAs(person);
      return desktop;
    } catch (error) {
      await desktop.dispose();
      throw error;
    }
  }

  /** Stands for the member's home folder; their project folders lie in it. */
  get homeFolder(): string {
    return `${this.dataFolder}.home`;
  }

  get pid(): number | undefined {
    return this.#runtime?.pid;
  }

  /** Everything that the runtime has said so far. */
  get output(): string {
    return this.#output;
  }

  async start(): Promise<void> {
    const runtime = this.#spawn();
    this.#runtime = runtime;
    const deadline = performance.now() + WINDOW_PATIENCE_MS;
    while (!(await this.#hasWindow())) {
      const ended = runtime.exitCode !== null || runtime.signalCode !== null;
      if (ended || performance.now() > deadline) {
        const page = ended ? 'nothing' : await this.page.evaluate('document.body.innerText').catch(String);
        throw new Error(
          `No window opened. The page shows:\n${String(page)}\nThe runtime said:\n${this.#output}`,
        );
      }
      await wait(100);
    }
    await this.page.setSize(1280, 800);
  }

  /** Opens the window, and in it the organization of a member who is not signed in yet. */
  async startAs(person: string): Promise<void> {
    await this.start();
    await this.signInWithPassword(person);
    await this.chooseOrganization();
  }

  /** As at login: no window opens. */
  startInBackground(): void {
    this.#runtime = this.#spawn(BACKGROUND_ARGUMENT);
  }

  /** A member starts the runtime although it runs. Returns how the second one ended. */
  async startAgain(): Promise<number | null> {
    const second = this.#spawn();
    await once(second, 'exit');
    return second.exitCode;
  }

  async kill(): Promise<void> {
    await this.#end('SIGKILL');
  }

  async quit(): Promise<void> {
    await this.#end('SIGTERM');
  }

  /** Until the control is reset. */
  async loseNetwork(): Promise<void> {
    await this.control.fail({ path: '*', times: 1_000_000, action: { kind: 'close', when: 'before' } });
  }

  async signInWithPassword(person: string): Promise<void> {
    // Whoever signed out last is still there.
    await this.fill('Email', this.memberOf(person).email);
    await this.page.press('Tab');
    await this.page.type(this.backend.password ?? '');
    await this.page.press('Enter');
  }

  /** Replaces what the field holds. */
  async fill(field: string, text: string): Promise<void> {
    await this.page.click('textbox', field);
    await this.page.press('Control+a');
    await this.page.type(text);
  }

  memberOf(person: string): Backend['members'][number] {
    const member = this.backend.members.find(({ email }) => email.startsWith(`${person}@`));
    if (!member) throw new Error(`Nobody is called ${person}.`);
    return member;
  }

  /** A file in the member's Private project. */
  readPrivateFile(name: string): Promise<string> {
    return readFile(path.join(this.homeFolder, 'Ostrel', 'Northfold Coffee', 'Private', name), 'utf8');
  }

  /** Answers the system's next file dialog; without a path the member cancels it. */
  async chooseInDialog(...paths: string[]): Promise<void> {
    await askInstance(this.dataFolder, { command: 'choose-files', paths });
  }

  /** Makes a project of a folder on this computer, named after it. */
  async createProject(folder: string): Promise<void> {
    await this.page.click('button', 'Projects');
    await this.page.click('button', 'New project');
    await this.chooseInDialog(folder);
    await this.page.click('button', 'Choose a folder');
    await this.page.find('button', 'Choose another');
    await this.page.click('button', 'Create project');
  }

  async showsWindow(): Promise<boolean> {
    const windows = (await askInstance(this.dataFolder, { command: 'windows' })) as { visible: boolean }[];
    return windows.some(({ visible }) => visible);
  }

  /** The latest request that a chat's agent made of its model. */
  async lastChatRequest() {
    return (await this.control.modelRequests()).findLast(({ purpose }) => purpose === 'chat');
  }

  /** What the agent was last told by a tool; empty before the first result. */
  async lastToolResult(): Promise<string> {
    return (await this.lastChatRequest())?.entries.findLast((entry) => entry.kind === 'result')?.text ?? '';
  }

  /** The pages of the member's own browser, in which a sign-in goes on. */
  get outsidePage(): PageDriver {
    return driveOutsidePage(this.dataFolder);
  }

  async chooseOrganization(name: RegExp = /Northfold/): Promise<void> {
    await this.page.click('button', name);
    // Whoever is new is asked about their work first.
    await this.page.click('button', 'Skip');
    await this.page.find('navigation', 'Navigation');
  }

  filesWith(...texts: readonly string[]): Promise<readonly string[]> {
    return filesWith(this.dataFolder, texts);
  }

  /** The runtime and all that it has started, however far down: each has the data folder in its environment. */
  async processes(): Promise<readonly RunningProcess[]> {
    const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
    const found = await Promise.all(
      pids.map(async (pid) => {
        const read = (name: string) => readFile(`/proc/${pid}/${name}`, 'utf8').catch(() => '');
        const environment = await read('environ');
        if (!environment.includes(this.dataFolder)) return [];
        const variables = environment.split('\0').map((entry) => entry.split(/=(.*)/s, 2));
        const command = (await read('cmdline')).replaceAll('\0', ' ').trim();
        return [{ pid: Number(pid), command, environment: Object.fromEntries(variables) }];
      }),
    );
    return found.flat();
  }

  async engine(): Promise<RunningProcess> {
    const engine = (await this.processes()).find(
      ({ environment }) => 'OPENCODE_SERVER_PASSWORD' in environment,
    );
    if (!engine) throw new Error(`No engine runs. The runtime said:\n${this.#output}`);
    return engine;
  }

  /** The running engine's password, and the capabilities in its configuration. */
  async engineSecrets(): Promise<Set<string>> {
    const { environment } = await this.engine();
    const configuration = await readFile(
      path.join(environment['OPENCODE_CONFIG_DIR'] ?? '', 'opencode.json'),
      'utf8',
    );
    const tokens = configuration.matchAll(/"(?:token|capability|apiKey)": "([^"]{32,})"|"Bearer ([^"]+)"/g);
    return new Set([
      environment['OPENCODE_SERVER_PASSWORD'] ?? '',
      ...tokens.map(([, one, other]) => one ?? other ?? ''),
    ]);
  }

  /** Runs once the runtime has quit. */
  onDispose(close: () => Promise<unknown>): void {
    this.#closings.push(close);
  }

  async dispose(): Promise<void> {
    await this.quit();
    for (const close of this.#closings) await close();
    await Promise.all([this.dataFolder, this.homeFolder].map(removeSealedTree));
    await rm(`${this.dataFolder}.key`, { force: true });
  }

  #spawn(...args: string[]): ChildProcess {
    const runtime = spawn(process.execPath, [...RUNTIME_FLAGS, path.join(ROOT, BUILT_MAIN_ENTRY), ...args], {
      cwd: ROOT,
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        ...process.env,
        // Of a developer's own shell every start would run the whole profile.
        SHELL: '/bin/sh',
        OSTREL_DEVELOPMENT_TEST_USER_DATA_PATH: this.dataFolder,
        OSTREL_DEVELOPMENT_MEMORY_PASS: 'off',
        ...runtimeSettings(this.backend),
        ...this.settings,
      },
    });
    for (const stream of [runtime.stdout, runtime.stderr]) {
      stream.setEncoding('utf8').on('data', (text: string) => (this.#output += text));
    }
    return runtime;
  }

  async #hasWindow(): Promise<boolean> {
    try {
      return (await this.showsWindow()) && (await this.page.findAll('main')).length > 0;
    } catch {
      return false;
    }
  }

  async #end(signal: NodeJS.Signals): Promise<void> {
    const runtime = this.#runtime;
    this.#runtime = null;
    if (!runtime || runtime.exitCode !== null || runtime.signalCode !== null) return;
    runtime.kill(signal);
    await once(runtime, 'exit');
  }
}

/** All files below a folder. The runtime that uses it may remove some of its folders meanwhile. */
export async function filesBelow(folder: string): Promise<string[]> {
  const files: string[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const place = path.join(folder, entry.name);
    if (entry.isFile()) files.push(place);
    else if (entry.isDirectory()) files.push(...((await filesBelow(place).catch(ignoreMissing)) ?? []));
  }
  return files;
}

/** The files below a folder that hold one of the texts, in whatever encoding of it a search would find. */
export async function filesWith(folder: string, texts: readonly string[]): Promise<readonly string[]> {
  const found: string[] = [];
  for (const file of await filesBelow(folder)) {
    const content = await readFile(file).catch(() => Buffer.alloc(0));
    if (texts.some((text) => content.includes(text) || content.includes(Buffer.from(text, 'utf16le')))) {
      found.push(path.relative(folder, file));
    }
  }
  return found;
}
