import { lstat } from 'node:fs/promises';
import { systemScheduler, type Scheduler } from './deadline.ts';
import { settlesWithin } from './wait.ts';

const ANSWER_TIMEOUT_MS = 2000;
/** Where a volume, a network share or a sync client's drive begins. On drive C lies the system, so its folders count singly. */
const DRIVE =
  /^(?:\/(?:Volumes|mnt)\/[^/]+|\/(?:run\/)?media\/[^/]+\/[^/]+|.*\/Library\/CloudStorage\/[^/]+|[ABD-Z]:|\\\\[^\\]+\\[^\\]+)/i;

interface Probe {
  readonly settled: Promise<void>;
  isLate: boolean;
}

/**
 * The questions that are still open, by drive. Each holds one of the few threads on which the whole process reads files,
 * so a drive gets only one at a time.
 */
const probes = new Map<string, Probe>();

/** False for a network or cloud drive that hangs. A missing folder is an answer too. */
export async function driveAnswers(folder: string, scheduler: Scheduler = systemScheduler): Promise<boolean> {
  const drive = DRIVE.exec(folder)?.[0] ?? folder;
  const probe = probes.get(drive) ?? startProbe(drive, folder);
  if (probe.isLate) return false;
  probe.isLate = !(await settlesWithin(probe.settled, ANSWER_TIMEOUT_MS, scheduler));
  return !probe.isLate;
}

function startProbe(drive: string, folder: string): Probe {
  const settle = () => void probes.delete(drive);
  const probe = { settled: lstat(folder).then(settle, settle), isLate: false };
  probes.set(drive, probe);
  return probe;
}
