import process from 'node:process';
import type { DiagnosticEvent } from '../../contracts/diagnostics/events.ts';

const DELAY_MS = 100;

/**
 * Writes events to standard output for whoever watches. Each write to a pipe holds up the whole process, and an agent's
 * step makes a dozen events, so they go together. The log file has each of them at once.
 */
export function createWatchedOutput(
  output: Pick<NodeJS.WriteStream, 'write'>,
): (event: DiagnosticEvent) => void {
  let lines: string[] = [];
  let timer: NodeJS.Timeout | undefined;
  const flush = () => {
    clearTimeout(timer);
    timer = undefined;
    if (lines.length > 0) output.write(lines.join(''));
    lines = [];
  };
  process.once('exit', flush);
  return (event) => {
    lines.push(`${JSON.stringify(event)}\n`);
    timer ??= setTimeout(flush, DELAY_MS).unref();
  };
}
