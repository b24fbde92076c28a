import type { Readable } from 'node:stream';
import { finished } from 'node:stream/promises';
import { SupervisedProcess, type ProcessExit, type StartOptions } from '../../support/child-process.ts';
import { settlesWithin } from '../../support/wait.ts';

const OUTPUT_DRAIN_MS = 2_000;
/** The Windows status of an illegal instruction, unsigned and signed. */
const ILLEGAL_INSTRUCTION_CODES = [0xc000001d, 0xc000001d | 0];

/** Starts a tool as the leader of a process group, with all three streams piped. `stop()` ends the whole group. */
export function spawnTool(
  executable: string,
  words: readonly string[],
  options: Omit<StartOptions, 'stdin'>,
): Promise<SupervisedProcess> {
  return SupervisedProcess.start(executable, words, { ...options, stdin: 'pipe' });
}

/** Waits briefly for the last output; a process that the tool left behind may hold the streams open for ever. */
export async function outputEnded(child: {
  readonly stdout: Readable;
  readonly stderr: Readable;
}): Promise<void> {
  const streams = [child.stdout, child.stderr];
  await settlesWithin(Promise.allSettled(streams.map((stream) => finished(stream))), OUTPUT_DRAIN_MS);
  for (const stream of streams) stream.destroy();
}

export function diedOfOldProcessor({ code, signal }: ProcessExit): boolean {
  return signal === 'SIGILL' || ILLEGAL_INSTRUCTION_CODES.includes(code ?? 0);
}
