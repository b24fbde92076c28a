/*
 * Reads three kinds of report from the product window: navigation steps, interface errors and
 * failed harness calls. Strict readers limit nearly everything to listed words, bounded numbers
 * and patterned texts. Error reports are then rebuilt in a fixed field order so that equal ones
 * serialise alike. Harness failures carry a free set of details instead, whose keys decide how
 * each value is checked, and whose messages are redacted while parsing.
 */
import { redactDiagnosticErrorText } from '../diagnostics/error-text.ts';
import { isPlainRecord, isWholeNumberWithin } from '../values/records.ts';
import {
  boundedText,
  choice,
  flag,
  invalid,
  listOf,
  strictRecord,
  wholeNumber,
} from '../values/strict-records.ts';
import { isUuidShaped } from '../values/uuid-shape.ts';
import { optional } from '../values/record-reader.ts';

// What the product window tells of itself. Only known words, counts and redacted texts get into the log.

export const navigationViews = [
  'home',
  'tasks',
  'workflows',
  'automations',
  'library',
  'chat',
  'pending',
  'projects',
  'collaborators',
  'files',
  'project-settings',
  'templates',
  'workflow-templates',
  'learning',
] as const;

export const parseNavigationDiagnostic = strictRecord('navigation diagnostic', {
  phase: choice('navigation diagnostic', ['requested', 'view-visible']),
  view: choice('navigation diagnostic', navigationViews),
});
export type NavigationDiagnostic = ReturnType<typeof parseNavigationDiagnostic>;

const REPORT = 'renderer diagnostic';
const FRAME = 'renderer diagnostic frame';
/**
 * Exactly eight word characters or hyphens, as in "index-a1"; "index" is too short.
 */
const BUNDLE_PATTERN = /^[\w-]{8}$/;
const FARTHEST = 10_000_000;

/**
 * Infers the union of the words passed in, so the report's type lists them without a separate
 * declaration.
 */
function known<const Word extends string>(...words: readonly Word[]) {
  return choice(REPORT, words);
}

/**
 * The order of these entries matters: parseRendererErrorReport writes its result in this order, so
 * moving a field changes the JSON text of reports that contain it.
 */
const reportFields = {
  eventType: optional(known('error-event', 'rejection-event', 'event')),
  eventTarget: optional(
    known('window', 'document', 'script', 'link', 'img', 'audio', 'video', 'source', 'other'),
  ),
  eventTrusted: optional(flag(REPORT)),
  messageKind: optional(known('empty', 'script-error', 'resize-observer-loop', 'other')),
  sourceKind: optional(known('renderer-bundle', 'app', 'remote', 'file', 'data', 'blob', 'other', 'missing')),
  sourceBundle: optional(boundedText(REPORT, 8, 8, BUNDLE_PATTERN)),
  exceptionValue: optional(
    known('missing', 'object', 'string', 'number', 'boolean', 'bigint', 'symbol', 'function'),
  ),
  coordinateSource: optional(known('stack', 'event', 'none')),
  /** Two known failures of stale state in the interface layer. */
  signature: optional(known('stale-show', 'stale-match')),
  kind: known('boundary', 'uncaught', 'unhandled-rejection', 'resource-error', 'browser-event'),
  surface: known(
    'app',
    'home',
    'tasks',
    'workflows',
    'automations',
    'library',
    'chat',
    'achievements',
    'integrations',
    'settings',
    'artifact',
    'pending',
    'projects',
    'collaborators',
    'files',
    'project-settings',
    'templates',
    'workflow-templates',
    'learning',
  ),
  errorName: known(
    'Error',
    'TypeError',
    'RangeError',
    'ReferenceError',
    'SyntaxError',
    'URIError',
    'EvalError',
    'AggregateError',
    'DOMException',
    'NotFoundError',
    'InvalidStateError',
    'DataCloneError',
    'SecurityError',
    'NetworkError',
    'AbortError',
    'QuotaExceededError',
    'Unknown',
  ),
  frames: listOf(
    REPORT,
    8,
    strictRecord(FRAME, {
      bundle: boundedText(FRAME, 8, 8, BUNDLE_PATTERN),
      line: wholeNumber(FRAME, 1, FARTHEST),
      column: wholeNumber(FRAME, 1, FARTHEST),
    }),
  ),
};

const readReport = strictRecord(REPORT, reportFields);
export type RendererErrorReport = ReturnType<typeof readReport>;

/** Equal reports have equal JSON texts, by which they are counted and recognised. */
export function parseRendererErrorReport(value: unknown): RendererErrorReport {
  const report = readReport(value);
  // The keys come from the field table and not from the report, whose own order may follow the
  // sender.
  const keys = Object.keys(reportFields) as (keyof RendererErrorReport)[];
  // Objects keep the insertion order of such keys, and JSON.stringify follows it. Absent optional
  // fields are left out, so they do not appear as undefined entries.
  return Object.fromEntries(
    keys.filter((key) => key in report).map((key) => [key, report[key]]),
  ) as unknown as RendererErrorReport;
}

const FAILURE = 'diagnostic';
const MAX_DETAILS = 28;
const MAX_DETAIL_LENGTH = 512;
/**
 * The prefix is "error" or "cause1" to "cause3", and the captured ending selects the check:
 * "cause2Status" yields "Status", while "cause4Name" does not match at all.
 */
const DETAIL_KEY_PATTERN = /^(?:error|cause[123])(Code|Name|Message|Locations|Status|CorrelationId)$/;
const WORD_PATTERN = /^[\w.-]{1,80}$/;
const LOCATIONS_PATTERN = /^[\w.:; -]*$/;

/** Whether an entry of a harness failure may be logged. */
export function validDetail(key: string, value: unknown): value is string | number {
  // The result is null for an unknown key, and the optional access turns that into undefined.
  const ending = DETAIL_KEY_PATTERN.exec(key)?.[1];
  if (ending === undefined) return false;
  if (ending === 'Status') return isWholeNumberWithin(value, 100, 599);
  if (ending === 'CorrelationId') return isUuidShaped(value);
  // The numeric and id endings have returned by now, so what remains must be a text of at most 512
  // characters.
  if (typeof value !== 'string' || value.length > MAX_DETAIL_LENGTH) return false;
  // A message may hold any characters here, because parseDetails redacts it afterwards. A caller
  // that uses this check alone still holds the raw text.
  if (ending === 'Message') return true;
  // Locations may be empty and may contain blanks, colons and semicolons; codes and names need 1
  // to 80 characters without blanks, so "a b" fails as a code.
  return (ending === 'Locations' ? LOCATIONS_PATTERN : WORD_PATTERN).test(value);
}

function parseDetails(value: unknown): Readonly<Record<string, string | number>> {
  if (!isPlainRecord(value)) throw invalid(FAILURE);
  const details = Object.entries(value);
  // Counted first, so an overlong record is refused before its entries are matched.
  if (details.length > MAX_DETAILS) throw invalid(FAILURE);
  return Object.fromEntries(
    details.map(([key, detail]) => {
      // One bad entry refuses the whole record; nothing is dropped silently.
      if (!validDetail(key, detail)) throw invalid(FAILURE);
      // The type test also narrows the value to a string, which the redaction needs.
      const isMessage = typeof detail === 'string' && key.endsWith('Message');
      return [key, isMessage ? redactDiagnosticErrorText(detail) : detail];
    }),
  );
}

/** A failed harness call as the bridge of the window saw it. */
export const HarnessFailureDiagnosticSchema = Object.freeze({
  parse: strictRecord(FAILURE, {
    source: choice(FAILURE, ['transport', 'adapter', 'provider', 'bridge']),
    operation: boundedText(FAILURE, 80, 1, WORD_PATTERN),
    details: parseDetails,
  }),
});
export type HarnessFailureDiagnostic = ReturnType<typeof HarnessFailureDiagnosticSchema.parse>;
