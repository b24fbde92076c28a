/*
 * Starts a downloaded installer below normal priority to set up a version, and recognises versions
 * already set up by the marker files in the state directory. A start takes the lease on the lock
 * file before it spawns the process, and passes its request through the environment. The lease is
 * closed when an acknowledgement file with this run's nonce appears, or at the latest when the
 * process ends. Boosting and cancelling act on that same process, and file errors around it are
 * mostly swallowed.
 */
import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, watch } from 'node:fs';
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { constants } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { once } from '../../support/once.ts';
import { PRIVATE_FILE_MODE } from '../../support/private-file.ts';
import { windowsSystemRoot } from '../../support/windows-root.ts';
import { hasExited } from '../handoff/helper.ts';
import { type Download, exitCodeOf, type Preparer, type PreparingProcess, type Spawn } from './process.ts';

const LEASE_FILE = 'install.lock';
const BOOST_FILE = 'prepare-boost';
const MARKER_FORMAT = 'ostrel-prepared-v1';
const MAX_MARKER_CHARACTERS = 1024;
const HIDDEN = { stdio: 'ignore', windowsHide: true } as const;

const ignore = () => undefined;

export interface Lease {
  close(): Promise<void>;
}

interface WindowsPreparerOptions {
  /** Null for an installation without version folders. */
  readonly stateDirectory: string | null;
  readonly spawn: Spawn;
  readonly setPriority: (pid: number, priority: number) => void;
  readonly openLease: (file: string) => Promise<Lease>;
}

/** The downloaded installer itself sets the new version up beside the installed one. */
export class WindowsPreparer implements Preparer {
  readonly #options: WindowsPreparerOptions;

  constructor(options: WindowsPreparerOptions) {
    this.#options = options;
  }

  /**
   * A missing folder or an unreadable marker means "not prepared" and never rejects.
   */
  async isPrepared({ version, tag }: Download): Promise<boolean> {
    const { stateDirectory } = this.#options;
    if (stateDirectory === null) return false;
    const folder = path.join(stateDirectory, 'prepared');
    const markers = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.prepared'));
    const texts = await Promise.all(
      markers.map((name) => readFile(path.join(folder, name), 'utf8').catch(() => '')),
    );
    // The fifth line must be the version and the sixth the tag, so another release with the same
    // version does not match. A text over the limit gives no lines, and its undefined first line
    // fails the comparison.
    return texts.some((text) => {
      const lines = text.length <= MAX_MARKER_CHARACTERS ? text.split(/\r?\n/) : [];
      return lines[0] === MARKER_FORMAT && lines[4] === version && lines[5] === tag;
    });
  }

  async start({ file, tag }: Download): Promise<PreparingProcess | 'legacy-layout' | null> {
    const { stateDirectory: state, spawn, openLease } = this.#options;
    if (!/\.exe$/i.test(file)) return null;
    if (state === null) return 'legacy-layout';
    // A boost file left by an earlier run would otherwise speed this one up from its beginning.
    await rm(path.join(state, BOOST_FILE), { force: true }).catch(ignore);
    const lease = await openLease(path.join(state, LEASE_FILE)).catch(ignore);
    if (!lease) return null;
    const nonce = randomBytes(16).toString('hex');
    // The watch begins before the spawn, so that an early acknowledgement is not missed. The fresh
    // nonce keeps a file from another run from releasing this lease.
    const release = holdUntilAcknowledged(lease, path.join(state, `prepare-ack-${nonce}`));
    try {
      const request = {
        OSTREL_PREPARE_ROOT: path.dirname(state),
        OSTREL_PREPARE_TAG: tag,
        OSTREL_PREPARE_NONCE: nonce,
      };
      const installer = spawn(file, ['/S', '--ostrel-prepare', '/NCRC'], {
        ...HIDDEN,
        env: { ...process.env, ...request },
      });
      this.#setPriority(installer, constants.priority.PRIORITY_BELOW_NORMAL);
      // A failed start gives the exit code null and also releases the lease. The code arrives only
      // after the release has finished.
      return {
        exitCode: exitCodeOf(installer).finally(release),
        cancel: () => this.#endTree(installer),
        boost: () => this.#boost(installer, path.join(state, BOOST_FILE)),
      };
    } catch (error) {
      await release();
      throw error;
    }
  }

  /**
   * Undoing the boost removes the file but leaves the process at normal priority.
   */
  async #boost(installer: ChildProcess, file: string): Promise<() => Promise<unknown>> {
    this.#setPriority(installer, constants.priority.PRIORITY_NORMAL);
    await writeFile(file, '', { mode: PRIVATE_FILE_MODE }).catch(ignore);
    return () => rm(file, { force: true }).catch(ignore);
  }

  async #endTree(installer: ChildProcess): Promise<unknown> {
    // The system may already have given the number of an ended process to another one.
    if (hasExited(installer)) return null;
    if (installer.pid === undefined) return installer.kill();
    const taskkill = path.win32.join(windowsSystemRoot(), 'System32', 'taskkill.exe');
    // The switch /T ends the installer's own child processes too.
    return exitCodeOf(this.#options.spawn(taskkill, ['/PID', String(installer.pid), '/T', '/F'], HIDDEN));
  }

  #setPriority({ pid }: ChildProcess, priority: number): void {
    try {
      if (pid !== undefined) this.#options.setPriority(pid, priority);
    } catch {
      // It works at any priority.
    }
  }
}

/**
 * An installer too old to understand the request would run a full install under the running application. The lease
 * blocks that until the installer has acknowledged the request. Returns the release.
 */
function holdUntilAcknowledged(lease: Lease, acknowledgement: string): () => Promise<void> {
  const watching = new AbortController();
  const release = once(async () => {
    watching.abort();
    await lease.close().catch(ignore);
    await rm(acknowledgement, { force: true }).catch(ignore);
  });
  try {
    // The watch reports changes to any file in the folder, so the callback looks for the one that
    // counts.
    watch(path.dirname(acknowledgement), { signal: watching.signal }, () => {
      if (existsSync(acknowledgement)) void release();
    }).on('error', ignore);
  } catch {
    // The lease is then held until the installer ends.
  }
  return release;
}
