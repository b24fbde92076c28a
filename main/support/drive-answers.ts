import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { systemScheduler, type Scheduler } from './deadline.ts';
import { settlesWithin } from './wait.ts';

const ANSWER_TIMEOUT_MS = 2000;
/** After a sleep, the time is up before an answer is read that has long been there. */
const GRACE_MS = 250;

interface Probe {
  readonly settled: Promise<void>;
  isLate: boolean;
}

/** The questions that are still open, by path. Each holds one of the few threads on which the process reads files. */
const probes = new Map<string, Probe>();

/**
 * False for a network or cloud drive that hangs. A missing folder is an answer too.
 * Asks from the root down, so that a drive is asked once, however many of its folders are used and wherever it is mounted.
 */
export async function driveAnswers(folder: string, scheduler: Scheduler = systemScheduler): Promise<boolean> {
  for (const place of withAncestors(folder)) {
    const probe = probes.get(place) ?? startProbe(place);
    if (probe.isLate) return false;
    const settles = (milliseconds: number) => settlesWithin(probe.settled, milliseconds, scheduler);
    probe.isLate = !(await settles(ANSWER_TIMEOUT_MS)) && !(await settles(GRACE_MS));
    if (probe.isLate) return false;
  }
  return true;
}

function withAncestors(folder: string): string[] {
  const parent = path.dirname(folder);
  return parent === folder ? [folder] : [...withAncestors(parent), folder];
}

function startProbe(place: string): Probe {
  const settle = () => void probes.delete(place);
  const probe = { settled: lstat(place).then(settle, settle), isLate: false };
  probes.set(place, probe);
  return probe;
}
