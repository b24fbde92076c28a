import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import type { DiagnosticEvent } from '../main/contracts/diagnostics/events.ts';

/** Passes the runtime's output on for a person to read; its JSON records are in the log anyway. */
export function relayAsSentences(from: Readable, to: Writable): void {
  createInterface({ input: from }).on('line', (line) => {
    const sentence = sentenceFor(line);
    if (sentence !== null) to.write(`${sentence}\n`);
  });
}

/** Null for a record that tells of no failure. */
export function sentenceFor(line: string): string | null {
  const event = parseEvent(line);
  if (event === null) return line;
  if (event.level !== 'error') return null;
  const cause = event.attributes?.['errorMessage'];
  const what = `Ostrel reports a failure (${event.component}: ${event.code})`;
  return typeof cause === 'string' ? `${what}: ${cause}` : `${what}. The log has the details.`;
}

function parseEvent(line: string): DiagnosticEvent | null {
  try {
    const value = JSON.parse(line) as Partial<DiagnosticEvent> | null;
    return value?.runId === undefined ? null : (value as DiagnosticEvent);
  } catch {
    return null;
  }
}
