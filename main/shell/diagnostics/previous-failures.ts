/*
 * Reads the warnings and errors of an earlier run back from its log and from the one kept before
 * it. Each line is checked field by field as it comes from disk, and whatever does not fit is
 * skipped without an error. Events with the same failure signature share one entry, and the number
 * of entries is bounded.
 */
import { readFileSync, statSync } from 'node:fs';
import { sanitizeAttributes } from '../../contracts/diagnostics/attributes.ts';
import type {
  DiagnosticAttributes,
  DiagnosticEvent,
  DiagnosticValue,
} from '../../contracts/diagnostics/events.ts';
import { failureSignature } from '../../contracts/diagnostics/failure-signature.ts';
import { diagnosticIdentifier } from '../../contracts/diagnostics/identifiers.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';

const MAX_FILE_BYTES = 1_048_576;
const MAX_FAILURES = 100;

/** An event read back from a file; a reduced line has no run id. */
export type StoredDiagnosticEvent = Omit<DiagnosticEvent, 'runId'> & { readonly runId?: string };

/** The warnings and errors of the previous run, each kind once, as far as its files can still be read. */
export function readDiagnosticFailures(file: string): readonly StoredDiagnosticEvent[] {
  const failures = new RecentMap<StoredDiagnosticEvent>(MAX_FAILURES);
  // The older file comes first, so that the events pass through in the order they were written.
  for (const line of [`${file}.1`, file].flatMap(readLines)) {
    const event = parseLine(line);
    if (event) failures.touch(failureSignature(event), event);
  }
  return failures.values();
}

function readLines(file: string): string[] {
  try {
    // A file above 1,048,576 bytes is skipped whole, not read in part. The pieces of a line cut
    // short and the end after the last line break are sorted out by parseLine.
    return statSync(file).size > MAX_FILE_BYTES ? [] : readFileSync(file, 'utf8').split('\n');
  } catch {
    return [];
  }
}

function parseLine(line: string): StoredDiagnosticEvent | null {
  const value = parseJson(line);
  if (!isPlainRecord(value)) return null;
  const { runId, sequence, recordedAt, level, component, code, attributes } = value;
  // Everyday events in the same file are passed over here; only warnings and errors go on.
  if (level !== 'warning' && level !== 'error') return null;
  if (typeof recordedAt !== 'string' || Number.isNaN(Date.parse(recordedAt))) return null;
  if (typeof sequence !== 'number' || !Number.isSafeInteger(sequence)) return null;
  if (typeof component !== 'string' || typeof code !== 'string') return null;
  // The values are put through the identifier and attribute rules again, since the file may hold
  // anything by now. A run id of another form is left out without losing the event, and the time
  // is brought to UTC: 14:00+02:00 becomes 12:00Z.
  return {
    ...(typeof runId === 'string' && /^[0-9a-f-]{36}$/.test(runId) && { runId }),
    sequence,
    recordedAt: new Date(recordedAt).toISOString(),
    level,
    component: diagnosticIdentifier(component, 'unknown'),
    code: diagnosticIdentifier(code, 'unknown'),
    ...(isPlainRecord(attributes) && { attributes: sanitizeAttributes(plainValues(attributes)) }),
  };
}

function plainValues(attributes: Readonly<Record<string, unknown>>): DiagnosticAttributes {
  // Nested objects and arrays are dropped one by one, while the other attributes of the event
  // stay.
  return Object.fromEntries(Object.entries(attributes).filter(isAttribute));
}

function isAttribute(entry: readonly [string, unknown]): entry is [string, DiagnosticValue] {
  // Null needs its own check, because typeof gives 'object' for it.
  return entry[1] === null || ['string', 'number', 'boolean'].includes(typeof entry[1]);
}
