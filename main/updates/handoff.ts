import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { copyFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { deadlineSignal, type Scheduler, systemScheduler } from '../support/deadline.ts';
import { ensurePrivateFolder, PRIVATE_FILE_MODE, replacePrivateFile } from '../support/private-file.ts';
import { SerialQueue } from '../support/serial-queue.ts';
import { formatHelperText, hasExited, waitForHelper } from './handoff/helper.ts';
import {
  ACTIVE_SESSION_FILE,
  type ActiveSession,
  type HandoffOptions,
  hasPhase,
  helperOwnsLock,
  readSession,
  setPhase,
  TARGET_VERSION,
} from './handoff/session.ts';
import {
  type HandoffPhase,
  HELPER_COMMANDS,
  LIVE_PHASES,
  type NativeInstall,
  SESSION_FILES,
} from './helper-protocol.ts';

const HELPER_READY_MS = 10_000;
/** With an archive, the helper unpacks and verifies it before it answers. */
const HELPER_READY_WITH_ARCHIVE_MS = 600_000;

/** Hands an install to the helper, which outlives this process. One hand-off for each process. */
export class InstallHandoff {
  readonly options: HandoffOptions;
  readonly #scheduler: Scheduler;
  readonly #phaseWrites = new SerialQueue();
  readonly #cancelled = new AbortController();
  #session: string | null = null;
  #helper: ChildProcess | null = null;

  constructor(options: HandoffOptions, scheduler = systemScheduler) {
    this.options = options;
    this.#scheduler = scheduler;
  }

  /** Resolves when the helper runs and is ready. */
  async prepare(version: string, archive?: string, preparedFolder?: string): Promise<void> {
    const { directory, executable, helper, version: from } = this.options;
    if (this.#session !== null || version === from || !TARGET_VERSION.test(version)) {
      throw new Error('Invalid update handoff');
    }
    const generation = randomUUID();
    const session = path.join(directory, generation);
    await ensurePrivateFolder(session);
    this.#session = session;
    const { signal } = this.#cancelled;
    try {
      // The packaged helper is among the files that the install replaces.
      const copy = path.join(session, path.basename(helper));
      await copyFile(helper, copy);
      for (const [name, content] of this.#instructions(version, archive, preparedFolder)) {
        await writeFile(path.join(session, name), content, { mode: PRIVATE_FILE_MODE });
      }
      await this.#publish(session, 'preparing', signal);
      const active: ActiveSession = { generation, executable: path.resolve(executable), from, to: version };
      await replacePrivateFile(path.join(directory, ACTIVE_SESSION_FILE), JSON.stringify(active), {
        temporaryName: `active-${generation}.json`,
      });
      signal.throwIfAborted();
      const child = spawn(copy, [HELPER_COMMANDS.run, session], { detached: true, stdio: 'ignore' });
      this.#helper = child.on('error', () => undefined);
      const limit = archive === undefined ? HELPER_READY_MS : HELPER_READY_WITH_ARCHIVE_MS;
      await waitForHelper(session, child, deadlineSignal(limit, [signal], this.#scheduler));
      child.unref();
    } catch (error) {
      await this.cancel();
      throw error;
    }
  }

  /** Rejects when the helper is gone: the runtime must not quit into an install that nobody carries out. */
  async installing(): Promise<void> {
    await this.#publish(this.#liveSession(), 'installing', this.#cancelled.signal);
    this.#liveSession();
  }

  /** Never rejects. The session folder stays for the next pruning. */
  async cancel(): Promise<void> {
    if (this.#session === null) return;
    this.#cancelled.abort();
    const published = this.#publish(this.#session, 'cancel').catch(() => undefined);
    this.#helper?.kill();
    this.#helper = null;
    await published;
  }

  #liveSession(): string {
    if (this.#session !== null && this.#helper && !hasExited(this.#helper)) return this.#session;
    throw new Error('Update helper exited before installation');
  }

  async #publish(session: string, phase: HandoffPhase, signal?: AbortSignal): Promise<void> {
    await this.#phaseWrites.run(() => setPhase(session, phase, { platform: this.options.platform, signal }));
    signal?.throwIfAborted();
  }

  /** The files that tell the helper what to do, with their contents. */
  *#instructions(version: string, archive?: string, prepared?: string): Generator<[string, string]> {
    const { executable, platform } = this.options;
    if (platform === 'win32') {
      const text = this.#helperText();
      if (text !== null) yield [SESSION_FILES.text, text];
      const state = path.resolve(executable, '../.v');
      if (existsSync(state)) yield [SESSION_FILES.installLock, path.join(state, 'install.lock')];
    }
    if (archive === undefined) return;
    if (platform !== 'darwin' || !archive.endsWith('.zip')) throw new Error('Invalid native update archive');
    const install: NativeInstall = { archive, executable, version, pid: process.pid, prepared };
    yield [SESSION_FILES.nativeInstall, JSON.stringify(install)];
  }

  /** The helper has English texts of its own, so a broken catalogue stops no update. */
  #helperText(): string | null {
    try {
      const texts = this.options.helperText?.();
      return texts ? formatHelperText(texts) : null;
    } catch {
      return null;
    }
  }
}

interface HandoffInspection {
  /** The old version was started while its update installs, and must end at once. */
  readonly yield: boolean;
  /** Tells the helper that the new version runs. Never rejects. */
  readonly complete: () => Promise<void>;
}

/** Anything unreadable means a normal start. */
export function inspectInstallHandoff(options: HandoffOptions): HandoffInspection {
  const { directory, helper, platform, version } = options;
  const normalStart = { yield: false, complete: () => Promise.resolve() };
  const active = readSession(options);
  if (!active) return normalStart;
  const session = path.join(directory, active.generation);
  if (!hasPhase(session, LIVE_PHASES) || !helperOwnsLock(helper, session)) return normalStart;
  if (version !== active.to) return { ...normalStart, yield: version === active.from };
  return { yield: false, complete: () => setPhase(session, 'complete', { platform }).catch(() => undefined) };
}
