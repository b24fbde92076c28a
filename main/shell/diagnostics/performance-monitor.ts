/*
 * Writes one file of JSON lines per run, with each startup phase and a sample of processor time,
 * memory and event loop delay every five seconds. All lines go through one queue, so they stand in
 * the order they were made. The returned function has to be awaited, as it takes a last sample and
 * waits for the pending writes.
 */
import { appendFile } from 'node:fs/promises';
import path from 'node:path';
import { monitorEventLoopDelay, performance } from 'node:perf_hooks';
import process from 'node:process';
import type { StartupSnapshot } from '../../contracts/desktop/startup.ts';
import { ensurePrivateFolder, PRIVATE_FILE_MODE } from '../../support/private-file.ts';
import { SerialQueue } from '../../support/serial-queue.ts';

const SAMPLE_EVERY_MS = 5_000;

interface FollowedStartup {
  readonly snapshot: StartupSnapshot;
  subscribe(listener: (snapshot: StartupSnapshot) => void): () => void;
}

/**
 * Measures one run for whoever tests the runtime: when each phase was reached, in milliseconds since the process began,
 * and how busy the process is from then on. Returns the function that ends it.
 */
export async function startPerformanceMonitor(
  folder: string,
  startup: FollowedStartup,
): Promise<() => Promise<void>> {
  await ensurePrivateFolder(folder);
  // Colons are replaced because Windows does not allow them in file names.
  const file = path.join(folder, `${new Date().toISOString().replaceAll(':', '-')}.jsonl`);
  const writes = new SerialQueue();
  const write = (facts: object) => {
    // The time is taken here and not when the line reaches the disk, so a slow disk does not shift
    // the measurements.
    const line = `${JSON.stringify({ atMs: Math.round(performance.now()), ...facts })}\n`;
    // A failed write loses its line and nothing more; measuring must not disturb the run.
    writes.run(() => appendFile(file, line, { mode: PRIVATE_FILE_MODE })).catch(() => undefined);
  };
  const loop = monitorEventLoopDelay({ resolution: 10 });
  loop.enable();
  // Processor time is the total since the process began, so use comes from the difference: 1200
  // and then 1700 cpuMs over 5000 ms is 10 percent of one core. The delays are measured in
  // nanoseconds and divided by 1e6 to give milliseconds.
  const sample = () => {
    const { system, user } = process.cpuUsage();
    write({
      cpuMs: Math.round((system + user) / 1000),
      residentBytes: process.memoryUsage.rss(),
      loopDelayMs: {
        half: loop.percentile(50) / 1e6,
        most: loop.percentile(99) / 1e6,
        longest: loop.max / 1e6,
      },
    });
    // Starts the delays afresh, so each sample covers only the time since the one before.
    loop.reset();
  };

  // Written before subscribing, because the phase reached by now may not be announced again.
  write({ phase: startup.snapshot.phase });
  const endPhases = startup.subscribe(({ phase }) => write({ phase }));
  const timer = setInterval(sample, SAMPLE_EVERY_MS).unref();
  return async () => {
    endPhases();
    clearInterval(timer);
    // Covers the time since the last tick, and must come before the delay measurement is switched
    // off.
    sample();
    loop.disable();
    await writes.idle();
  };
}
