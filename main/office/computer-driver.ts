/*
 * Finds the packaged computer-use driver, runs it as one background daemon and tells callers how
 * to connect to it. A start reuses the daemon while it is alive, and otherwise clears it away and
 * launches another with its own folder and socket. The command returned by a start runs the same
 * executable as a client of that socket. Starts and stops go through one queue because both
 * replace the daemon field. The daemon counts as ready only when it reports its socket on stderr.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { createInterface } from 'node:readline';
import type { ComputerAccessResult, ComputerStartResult } from '../governance/bridge.ts';
import { ownBrowserFolders } from '../support/browser-folders.ts';
import { SupervisedProcess } from '../support/child-process.ts';
import { deadlineSignal } from '../support/deadline.ts';
import { ensurePrivateFolder } from '../support/private-file.ts';
import { removeTree } from '../support/remove-tree.ts';
import { SerialQueue } from '../support/serial-queue.ts';
import { SharedRuns } from '../support/shared-runs.ts';
import { raceSignal, settlesWithin } from '../support/wait.ts';

const CUA_DRIVER_VERSION = '1.0.0';
const START_TIMEOUT_MS = 10_000;
const STOP_TIMEOUT_MS = 5000;

/** On Linux only a development build has a driver, and that is a stand-in. */
const TARGETS = new Set(['darwin-arm64', 'windows-x64', 'linux-arm64', 'linux-x64']);

/**
 * Only these variables of the host reach the daemon, so other settings and keys in the app's
 * environment are not passed on.
 */
const HOST_VARIABLES = new Set([
  'PATH',
  'HOME',
  'USER',
  'LOGNAME',
  'SHELL',
  'TMPDIR',
  'TMP',
  'TEMP',
  'LANG',
  'SYSTEMROOT',
  'WINDIR',
  'COMSPEC',
  'PATHEXT',
  'APPDATA',
  'LOCALAPPDATA',
  'PROGRAMDATA',
]);

interface DriverOptions {
  readonly artifactsDirectory: string;
  readonly userDataPath: string;
  /** System and architecture, as artifacts name them. */
  readonly target: string;
  readonly bundleId: string;
  /** Must not prompt the member. */
  readonly accessibilityTrusted?: () => boolean;
  readonly hostEnvironment?: NodeJS.ProcessEnv;
}

interface Daemon {
  readonly running: SupervisedProcess;
  readonly folder: string;
  readonly socket: string;
}

/**
 * For darwin-arm64 the path ends in cua-driver/v1.0.0/darwin-arm64/cua-driver. The version is part
 * of it, so raising the constant without shipping the matching folder makes computer use
 * disappear.
 */
export function cuaDriverPath(artifactsDirectory: string, target: string): string {
  const name = target.startsWith('windows') ? 'cua-driver.exe' : 'cua-driver';
  return path.join(artifactsDirectory, 'cua-driver', `v${CUA_DRIVER_VERSION}`, target, name);
}

/** Undefined where no driver is packaged: computer use is then not offered. */
export function bundledCuaDriver(options: DriverOptions): CuaDriverRuntime | undefined {
  const { artifactsDirectory, target } = options;
  const isPackaged = TARGETS.has(target) && existsSync(cuaDriverPath(artifactsDirectory, target));
  return isPackaged ? new CuaDriverRuntime(options) : undefined;
}

/** Runs the daemon. The main process does that, since macOS grants its permissions to whoever started it. */
class CuaDriverRuntime {
  readonly #options: DriverOptions;
  readonly #executable: string;
  readonly #isWindows: boolean;
  readonly #dataFolder: string;
  readonly #starts = new SharedRuns<ComputerStartResult>();
  readonly #changes = new SerialQueue();
  /**
   * Set as soon as the process runs, before it is ready, and cleared as soon as a stop begins.
   */
  #daemon: Daemon | undefined;

  constructor(options: DriverOptions) {
    this.#options = options;
    this.#executable = cuaDriverPath(options.artifactsDirectory, options.target);
    this.#isWindows = options.target.startsWith('windows');
    this.#dataFolder = path.join(options.userDataPath, 'computer-use');
  }

  /**
   * Answers without starting the daemon. A missing or throwing check gives "unknown" rather than
   * "denied", because only a definite refusal should block tools.
   */
  access(): ComputerAccessResult['accessibility'] {
    if (this.#isWindows) return 'not-needed';
    const { accessibilityTrusted } = this.#options;
    try {
      if (!accessibilityTrusted) return 'unknown';
      return accessibilityTrusted() ? 'granted' : 'denied';
    } catch {
      return 'unknown';
    }
  }

  /** Returns the command that connects to the daemon, once that is ready. */
  start(signal: AbortSignal): Promise<ComputerStartResult> {
    // Callers share one start under a single key, and that start takes its turn in the queue with
    // the stops.
    return this.#starts.join('daemon', (wanted) => this.#changes.run(() => this.#start(wanted)), signal);
  }

  stop(): Promise<void> {
    // Aborting comes before queueing, or the stop would have to wait behind a start that can take
    // ten seconds to give up.
    this.#starts.abortAll(new Error('Cua Driver startup cancelled.'));
    return this.#changes.run(() => this.#stop());
  }

  async #start(signal: AbortSignal): Promise<ComputerStartResult> {
    signal.throwIfAborted();
    // A daemon that has exited or lost its socket is cleared first. This also empties the field,
    // so the next line launches a new one.
    if (this.#daemon && !this.#isListening(this.#daemon)) await this.#stop();
    const { socket } = this.#daemon ?? (await this.#launch(signal));
    const { bundleId } = this.#options;
    return {
      command: [this.#executable, 'mcp', '--embedded', '--socket', socket, '--host-bundle-id', bundleId],
      environment: this.#driverVariables(),
    };
  }

  #isListening({ running: { child }, socket }: Daemon): boolean {
    // A process ended by a signal has no exit code, so both fields must be null for it to be
    // running. The socket is a file only outside Windows, where a named pipe is used instead.
    return child.exitCode === null && child.signalCode === null && (this.#isWindows || existsSync(socket));
  }

  async #launch(signal: AbortSignal): Promise<Daemon> {
    await ensurePrivateFolder(this.#dataFolder);
    // The temporary folder of macOS is too long a path for a socket.
    const parent = this.#isWindows ? tmpdir() : ownBrowserFolders('/tmp');
    const folder = await mkdtemp(path.join(parent, 'ostrel-cua-'));
    const socket = this.#isWindows
      ? `\\\\.\\pipe\\ostrel-cua-${randomUUID()}`
      : path.join(folder, 'driver.sock');
    try {
      // Stored before the wait for readiness so that #stop can end a daemon that never gets ready.
      // If spawning itself fails, the field stays empty and #stop does nothing, which is why the
      // folder is also removed separately below.
      this.#daemon = { running: await this.#spawn(folder, socket), folder, socket };
      // Ends at the ready line, the exit of the process, the caller's abort or the timeout,
      // whichever comes first.
      await raceSignal(readyLine(this.#daemon), deadlineSignal(START_TIMEOUT_MS, [signal]));
      return this.#daemon;
    } catch (error) {
      await this.#stop();
      await removeTree(folder);
      throw error;
    }
  }

  #spawn(folder: string, socket: string): Promise<SupervisedProcess> {
    const { bundleId, hostEnvironment = process.env } = this.#options;
    const words = [
      [
        'serve',
        '--embedded',
        '--parent-liveness-stdio',
        '--no-permissions-gate',
        '--permission-mode',
        'standard',
      ],
      ['--host-bundle-id', bundleId, '--socket', socket, '--pid-file', path.join(folder, 'driver.pid')],
    ].flat();
    // Windows may spell a name as "Path", so names are compared in upper case but passed on as
    // they were.
    const host = Object.entries(hostEnvironment).filter(([name]) => HOST_VARIABLES.has(name.toUpperCase()));
    const env = {
      ...Object.fromEntries(host),
      ...this.#driverVariables(),
      CUA_DRIVER_EMBEDDED_HOST_PID: String(process.pid),
    };
    // Stdin is a pipe because closing it is how #stop tells the daemon to leave.
    return SupervisedProcess.start(this.#executable, words, { env, stdin: 'pipe', stopGraceMs: 0 });
  }

  #driverVariables() {
    return {
      CUA_DRIVER_EMBEDDED: '1',
      CUA_DRIVER_PERMISSION_MODE: 'standard',
      CUA_DRIVER_RS_HOME: this.#dataFolder,
      CUA_HOME: this.#dataFolder,
      // One fixed version is shipped, and it reports to nobody.
      DO_NOT_TRACK: '1',
      CUA_DRIVER_RS_TELEMETRY_ENABLED: '0',
      CUA_TELEMETRY_ENABLED: 'false',
      CUA_DRIVER_RS_UPDATE_CHECK: '0',
    };
  }

  async #stop(): Promise<void> {
    if (!this.#daemon) return;
    const { running, folder } = this.#daemon;
    // Cleared before any waiting, so that even if the stop fails, the next start launches a new
    // daemon instead of reusing this one.
    this.#daemon = undefined;
    running.child.stdin?.end();
    // Only a daemon that hangs is killed with its tree: applications that it launched are the member's.
    if (!(await settlesWithin(running.exited, STOP_TIMEOUT_MS))) await running.stop();
    await removeTree(folder);
  }
}

/**
 * Resolves when the daemon names exactly the socket it was given; other lines are ignored. An exit
 * rejects, which has no effect once the promise has resolved.
 */
function readyLine({ running, socket }: Daemon): Promise<void> {
  // Nothing reads stdout, so it is drained to keep the daemon from blocking on it.
  running.child.stdout.resume();
  return new Promise((resolve, reject) => {
    // Reading goes on after the line, or the daemon would block on a full pipe.
    createInterface({ input: running.child.stderr }).on('line', (line) => {
      if (line === `Cua Driver daemon listening on ${socket}`) resolve();
    });
    void running.exited.then(() => reject(new Error('Cua Driver exited before becoming ready.')));
  });
}
