import { mkdirSync } from 'node:fs';
import type { Server } from 'node:net';
import path from 'node:path';
import process from 'node:process';
import { DatabaseSync } from 'node:sqlite';
import { ListenerSet } from '../../main/contracts/values/listeners.ts';
import { isPlainRecord } from '../../main/contracts/values/records.ts';
import type { InstancePort, Remove } from '../ports.ts';
import { type Life, RELAUNCHED } from './life.ts';
import { type Answerer, askInstance, hasSocket, listenIn } from './local-socket.ts';

const LOCK_NAME = 'instance.lock';
const RELAUNCH_WAIT_MS = 10_000;
/** Longer than an orderly end takes. */
const ENDING_WAIT_MS = 40_000;
const WAIT_STEP_MS = 200;

interface InstanceOptions {
  readonly life: Life;
  /** Answers what is not a second start: the development port, where it exists. */
  readonly answerOther: Answerer;
}

/**
 * One instance for each data folder. The lock is a database's own file lock: the system gives it back when the process
 * ends, however it ends, so that a crash leaves nothing to clear up.
 */
export class Instance implements InstancePort {
  readonly #options: InstanceOptions;
  readonly #secondStart = new ListenerSet<readonly string[]>();
  #lock: DatabaseSync | null = null;
  #server: Server | null = null;

  constructor(options: InstanceOptions) {
    this.#options = options;
  }

  take(): { readonly acquired: boolean } {
    if (this.#lock !== null) return { acquired: true };
    const { life } = this.#options;
    const folder = life.dataFolder;
    this.#lock = takeTurn(folder);
    if (this.#lock === null) {
      const arrived = askInstance(folder, { secondStart: process.argv });
      // A holder that is shutting down no longer listens; this instance then quits silently as well.
      arrived.catch(() => {});
      life.beforeQuit(() => arrived);
      return { acquired: false };
    }
    delete process.env[RELAUNCHED];
    // The system gives it back only once the process has gone, which a drive that hangs can prevent.
    process.once('exit', () => this.release());
    this.#server = listenIn(folder, (request) => this.#answer(request));
    return { acquired: true };
  }

  onSecondStart(listener: (commandLine: readonly string[]) => void): Remove {
    return this.#secondStart.add(listener);
  }

  beginEnding(): void {
    this.#server?.close();
    this.#server = null;
  }

  release(): void {
    // The socket goes first: the next holder makes its own under the same name.
    this.beginEnding();
    this.#lock?.close();
    this.#lock = null;
  }

  #answer(request: unknown): unknown {
    if (!isPlainRecord(request) || !Array.isArray(request['secondStart'])) {
      return this.#options.answerOther(request);
    }
    this.#secondStart.notify(request['secondStart'].map(String));
    return null;
  }
}

/** A holder that is ending has no socket any more. Whoever starts then waits for its end. */
function takeTurn(folder: string): DatabaseSync | null {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (process.env[RELAUNCHED] === '1') return lockFolder(folder, RELAUNCH_WAIT_MS);
  const deadline = performance.now() + ENDING_WAIT_MS;
  let lock = lockFolder(folder, 0);
  while (lock === null && !hasSocket(folder) && performance.now() < deadline) {
    lock = lockFolder(folder, WAIT_STEP_MS);
  }
  return lock;
}

function lockFolder(folder: string, patience: number): DatabaseSync | null {
  const lock = new DatabaseSync(path.join(folder, LOCK_NAME), { timeout: patience });
  try {
    // A journal on the disk could not be written when that is full.
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode === 5) return null;
    throw error;
  }
}
