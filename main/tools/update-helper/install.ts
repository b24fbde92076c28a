import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as delay } from 'node:timers/promises';
import { deadlineSignal } from '../../support/deadline.ts';
import { replacePrivateFile } from '../../support/private-file.ts';
import {
  FINISHED_PHASES,
  type HandoffPhase,
  type NativeInstall,
  nativeInstall,
  SESSION_FILES,
} from '../../updates/helper-protocol.ts';
import { STAGING_PREFIX } from '../../updates/mac-bundle.ts';
import { installedBundle, unpack, verifiedBundle } from './bundle.ts';
import { takeLock } from './lock.ts';
import { claimPreparedCopy } from './prepare.ts';
import type { HelperTools } from './system-tools.ts';

const POLL_MS = 100;
/** Longer than the runtime's own longest install deadline. */
const SESSION_TIMEOUT_MS = 1_500_000;

const ENGLISH_TEXTS = {
  title: 'Ostrel update',
  reopen: 'Ostrel opens again by itself.',
  expiredTitle: 'The update was not completed',
  expiredDetail: 'Close this window and open Ostrel again to retry.',
};

/** Stays from the runtime's hand-off until the new version runs. Returns whether it does. */
export async function install(folder: string, tools: HelperTools, stopped: AbortSignal): Promise<boolean> {
  await using lock = await takeLock();
  if (!lock) return false;
  const session = new Session(folder, deadlineSignal(SESSION_TIMEOUT_MS, [stopped]));
  const texts = await session.texts();
  const closeWindow = tools.showWindow(texts.title, texts.reopen);
  try {
    const request = await session.read(SESSION_FILES.nativeInstall);
    // On Windows the runtime starts the installer itself.
    if (request === null) await session.reportReady();
    else if (!(await replaceBundle(nativeInstall.parse(JSON.parse(request)), session, tools))) return false;
    await session.until(() => session.isFinished());
    return (await session.phase()) === 'complete';
  } catch (error) {
    // Before "installing" the runtime still lives, and recovers by itself.
    if ((await session.phase()) === 'installing') tools.showWindow(texts.expiredTitle, texts.expiredDetail);
    await session.finish(stopped.aborted ? 'interrupted' : 'expired');
    throw error;
  } finally {
    closeWindow();
  }
}

/** False when the runtime gave the install up. The installed bundle is touched only after the runtime has ended. */
async function replaceBundle(update: NativeInstall, session: Session, tools: HelperTools): Promise<boolean> {
  const bundle = installedBundle(update);
  // Beside the bundle, so that the exchange is two renames on one volume.
  const staging = path.join(path.dirname(bundle), STAGING_PREFIX + randomUUID().toUpperCase());
  const previous = path.join(staging, 'previous');
  try {
    const prepared = update.prepared === undefined ? null : await claimPreparedCopy(update.prepared, update);
    const isAdopted =
      prepared !== null &&
      (await rename(prepared, staging).then(
        () => true,
        () => false,
      ));
    if (!isAdopted) await unpack(update, staging, tools, session.signal);
    const candidate = await verifiedBundle(update, staging, tools, session.signal);
    await session.reportReady();
    await session.until(async () => !isRunning(update.pid) || (await session.isFinished()));
    if ((await session.phase()) !== 'installing') {
      await session.finish('interrupted');
      return false;
    }
    await rename(bundle, previous);
    await rename(candidate, bundle).catch(async (error: unknown) => {
      await rename(previous, bundle);
      throw error;
    });
    await tools.run('/usr/bin/open', [bundle]);
    return true;
  } finally {
    // If the old bundle could not be put back, it is the only one there is.
    if (existsSync(bundle)) await rm(staging, { recursive: true, force: true });
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

class Session {
  readonly signal: AbortSignal;
  readonly #folder: string;

  constructor(folder: string, signal: AbortSignal) {
    this.#folder = folder;
    this.signal = signal;
  }

  read(name: string): Promise<string | null> {
    return readFile(path.join(this.#folder, name), 'utf8').catch(() => null);
  }

  phase(): Promise<string | null> {
    return this.read(SESSION_FILES.phase);
  }

  /** Also when the folder is gone: nobody can write another phase then. */
  async isFinished(): Promise<boolean> {
    const written = await this.phase();
    if (written === null) return !existsSync(this.#folder);
    return FINISHED_PHASES.some((phase) => phase === written);
  }

  async texts(): Promise<typeof ENGLISH_TEXTS> {
    const lines = ((await this.read(SESSION_FILES.text)) ?? '').matchAll(/^(\w+)=(.*)$/gm);
    return { ...ENGLISH_TEXTS, ...Object.fromEntries(lines.map(([, key, value]) => [key, value])) };
  }

  reportReady(): Promise<void> {
    return replacePrivateFile(path.join(this.#folder, SESSION_FILES.ready), 'ready');
  }

  /** The runtime's own last word stands. */
  async finish(phase: HandoffPhase): Promise<void> {
    if (!(await this.isFinished()))
      await replacePrivateFile(path.join(this.#folder, SESSION_FILES.phase), phase);
  }

  async until(holds: () => Promise<boolean>): Promise<void> {
    while (!(await holds())) await delay(POLL_MS, undefined, { signal: this.signal });
  }
}
