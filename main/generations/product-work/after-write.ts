import { deadlineSignal } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';

const AFTER_WRITE_MS = 5000;

/** What follows an answered write gets this long in all: without it the write is still saved, and must be reported so. */
export function afterWrite(signal: AbortSignal): AbortSignal {
  return deadlineSignal(AFTER_WRITE_MS, [signal]);
}

/** Settles with the work or at the limit, and never rejects. */
export async function untilLimit(work: Promise<unknown>, limit: AbortSignal): Promise<void> {
  await raceSignal(work, limit).catch(() => undefined);
}
