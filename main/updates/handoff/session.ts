import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { z } from 'zod';
import { monotonicClock } from '../../support/clock.ts';
import { PRIVATE_FILE_MODE } from '../../support/private-file.ts';
import type { HostSystem } from '../../../platform/ports.ts';
import { type HandoffPhase, HELPER_COMMANDS, SESSION_FILES } from '../helper-protocol.ts';

export const ACTIVE_SESSION_FILE = 'active.json';
export const SESSION_NAME = /^[0-9a-f-]{36}$/;
export const TARGET_VERSION = /^[0-9A-Za-z.+_-]{1,64}$/;

const MAX_SESSION_BYTES = 4096;
const PROBE_TIMEOUT_MS = 10_000;
const RENAME_DEADLINE_MS = 2_000;
const RENAME_PAUSE_MS = 50;
const MAX_RENAME_ATTEMPTS = 40;
const HELD_FILE_CODES = new Set(['EPERM', 'EACCES', 'EBUSY']);

export interface HandoffOptions {
  readonly platform: HostSystem;
  /** Where this installation and its helper meet. */
  readonly directory: string;
  /** The installation's entry point. */
  readonly executable: string;
  readonly version: string;
  readonly helper: string;
  /** The helper's texts in the member's language, read when an update starts. */
  readonly helperText?: () => Readonly<Record<string, string>>;
}

const activeSession = z.object({
  generation: z.string().regex(SESSION_NAME),
  executable: z.string(),
  from: z.string(),
  to: z.string().regex(TARGET_VERSION),
});
export type ActiveSession = z.infer<typeof activeSession>;

/** Null unless there is a readable session of this installation. */
export function readSession({ directory, executable }: HandoffOptions): ActiveSession | null {
  const file = path.join(directory, ACTIVE_SESSION_FILE);
  try {
    if (statSync(file).size > MAX_SESSION_BYTES) return null;
    const session = activeSession.parse(JSON.parse(readFileSync(file, 'utf8')));
    return session.executable === path.resolve(executable) && session.from !== session.to ? session : null;
  } catch {
    return null;
  }
}

/** Whether the session's phase is one of these. False when it cannot be read. */
export function hasPhase(session: string, phases: readonly HandoffPhase[]): boolean {
  try {
    const written = readFileSync(path.join(session, SESSION_FILES.phase), 'utf8');
    return phases.some((phase) => phase === written);
  } catch {
    return false;
  }
}

interface PhaseOptions {
  readonly platform: HostSystem;
  readonly signal?: AbortSignal | undefined;
  readonly move?: typeof rename;
}

/** On Windows a reader of the phase blocks its replacement for a moment, so the rename is tried again there. */
export async function setPhase(session: string, phase: HandoffPhase, options: PhaseOptions): Promise<void> {
  const { platform, signal, move = rename } = options;
  signal?.throwIfAborted();
  const temporary = path.join(session, `phase-${randomUUID()}`);
  try {
    await writeFile(temporary, phase, { flag: 'wx', mode: PRIVATE_FILE_MODE });
    const deadline = monotonicClock() + RENAME_DEADLINE_MS;
    for (let attempt = 1; ; attempt++) {
      try {
        return await move(temporary, path.join(session, SESSION_FILES.phase));
      } catch (error) {
        const left = deadline - monotonicClock();
        const isHeld =
          platform === 'win32' && HELD_FILE_CODES.has((error as NodeJS.ErrnoException).code ?? '');
        if (!isHeld || attempt === MAX_RENAME_ATTEMPTS || left <= 0) throw error;
        await delay(Math.min(RENAME_PAUSE_MS, left), undefined, { signal });
      }
    }
  } finally {
    await rm(temporary, { force: true });
  }
}

/** A session whose helper no longer runs counts as over, whatever its phase says. */
export function helperOwnsLock(helper: string, session: string): boolean {
  const options = { stdio: 'ignore', timeout: PROBE_TIMEOUT_MS, windowsHide: true } as const;
  return spawnSync(helper, [HELPER_COMMANDS.probe, session], options).status === 0;
}
