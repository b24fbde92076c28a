/*
 * Checks unknown values against the automation model and hands them back typed, or throws at the
 * first fault. parseTaskRecurrence is the outermost parser: it passes the nested check, approval,
 * snapshot and schedule to their own functions and tests the remaining fields itself. All of them
 * rest on small helpers at the end that throw a TypeError and narrow the type for the code after
 * the call. Schedules are rebuilt in a normal form, while the other nested records are validated
 * and passed on as they came.
 */
import { areDistinct } from '../values/distinct.ts';
import { hasExactKeys, isPlainRecord, isWholeNumberWithin, type PlainRecord } from '../values/records.ts';
import { CLOCK_TIME_PATTERN, OPAQUE_ID_PATTERN, SHA256_HEX_PATTERN } from '../values/text-forms.ts';
import { isDateOrTime, isRealDate, requireTimeZone } from '../values/times.ts';

export type TaskRecurrenceSchedule =
  | { readonly kind: 'after_meeting' }
  | { readonly kind: 'cron'; readonly expression: string }
  /** ISO weekdays, 1 for Monday, of every `every`-th week from the week of the anchor date. */
  | {
      readonly kind: 'weekly';
      readonly every: number;
      /**
       * Distinct, but in the order given: parsing does not sort them.
       */
      readonly days: readonly number[];
      readonly time: string;
    }
  | { readonly kind: 'monthly'; readonly days: readonly number[]; readonly time: string };

export type TimedRecurrenceSchedule = Exclude<TaskRecurrenceSchedule, { kind: 'after_meeting' }>;

export interface TaskRecurrenceCheck {
  readonly mode: 'per_item' | 'batch';
  /** Whether the occurrence is skipped or runs anyway when the check fails. */
  readonly onFailure: 'skip' | 'run';
  readonly startFrom: string;
  readonly lookbackDays: number;
  /**
   * Names only; which connector a tool belongs to is not carried here.
   */
  readonly tools: readonly string[];
  readonly consecutiveFailures: number;
  /**
   * Null when there is no last run.
   */
  readonly lastOutcome: 'nothing_new' | 'created' | 'failed' | 'ran_anyway' | null;
  /**
   * The nominal time of the last run, as withAutomationCheck fills it in.
   */
  readonly lastRunAt: string | null;
  /** Why the last run failed. Only whoever runs the automation learns it. */
  readonly lastError?: string;
}

interface TaskRecurrenceApproval {
  readonly state: 'approved' | 'declined' | 'waiting';
  readonly fingerprint: string;
  readonly runsFrom: string | null;
  readonly automatic: boolean;
  readonly setUpByName: string | null;
}

/** An automation: what makes a template create work on a schedule. */
export interface TaskRecurrence {
  readonly id: string;
  readonly templateBranchId: string;
  readonly templateKind: 'task_template' | 'workflow_template';
  /** The first day that occurrences count from. */
  readonly anchorDate: string;
  readonly effectiveAt: string;
  /** The template as frozen for the runs. */
  readonly templateSnapshot: { readonly branch: PlainRecord; readonly content: PlainRecord } | null;
  readonly title: string;
  readonly ownerId: string;
  readonly reviewerId: string | null;
  readonly revision: number;
  readonly active: boolean;
  readonly schedule: TaskRecurrenceSchedule;
  readonly timeZone: string;
  readonly nextRunAt: string | null;
  /** Days from an occurrence to the due date of what it creates. */
  readonly dueAfterDays: number | null;
  readonly dueDayKind: 'calendar' | 'business';
  readonly projectId?: string;
  readonly check?: TaskRecurrenceCheck;
  readonly approval?: TaskRecurrenceApproval;
}

/**
 * Keys that must be present even where their value may be null. The optional projectId, check and
 * approval are named where the keys are tested.
 */
const RECURRENCE_KEYS = [
  'id',
  'templateBranchId',
  'templateKind',
  'anchorDate',
  'effectiveAt',
  'templateSnapshot',
  'title',
  'ownerId',
  'reviewerId',
  'revision',
  'active',
  'schedule',
  'timeZone',
  'nextRunAt',
  'dueAfterDays',
  'dueDayKind',
];
const CHECK_KEYS = [
  'mode',
  'onFailure',
  'startFrom',
  'lookbackDays',
  'tools',
  'consecutiveFailures',
  'lastOutcome',
  'lastRunAt',
];
/**
 * Typed as unknown so that includes accepts a value not yet narrowed.
 */
const CHECK_OUTCOMES: readonly unknown[] = [null, 'nothing_new', 'created', 'failed', 'ran_anyway'];
const APPROVAL_KEYS = ['state', 'fingerprint', 'runsFrom', 'automatic', 'setUpByName'];
/**
 * Counted in characters of the JSON text, not in bytes.
 */
const MAX_SNAPSHOT_LENGTH = 4_000_000;
const DAY_MINUTES = 1440;
const MIN_INTERVAL_MINUTES = 15;

export function isTimedRecurrenceSchedule(
  schedule: TaskRecurrenceSchedule,
): schedule is TimedRecurrenceSchedule {
  return schedule.kind !== 'after_meeting';
}

/** The values that one field of a cron expression names, ascending. */
export function cronField(field: string, least: number, most: number): number[] {
  // A set, because items may overlap: 1-5,3 names 3 twice.
  const values = new Set<number>();
  for (const item of field.split(',')) {
    // For 10-40/15, start is the whole range 10-40, end is 40 and step is 15. Text that does not
    // match leaves start undefined, which the next line refuses.
    const [, start, end, step] = /^(\*|\d{1,2}(?:-(\d{1,2}))?)(?:\/(\d{1,2}))?$/.exec(item) ?? [];
    ensure(start !== undefined, 'Invalid cron field');
    const stride = wholeNumber(Number(step ?? 1), 1, most - least + 1);
    // parseInt stops at the hyphen, so a range such as 1-5 gives its first number.
    const first = start === '*' ? least : wholeNumber(Number.parseInt(start, 10), least, most);
    // A lone 5 ends at itself, but 5/20 runs on to the upper bound.
    const single = step === undefined && start !== '*' ? first : most;
    // The lower bound is first, so a reversed range such as 10-5 throws instead of naming nothing.
    const last = end === undefined ? single : wholeNumber(Number(end), first, most);
    for (let value = first; value <= last; value += stride) values.add(value);
  }
  // The comparison is needed because the default sort compares as text and would put 10 before 9.
  return [...values].toSorted((left, right) => left - right);
}

export function parseTaskRecurrenceSchedule(value: unknown): TaskRecurrenceSchedule {
  const schedule = plainRecord(value);
  switch (schedule['kind']) {
    case 'after_meeting':
      requireKeys(schedule, ['kind']);
      return { kind: 'after_meeting' };
    case 'cron':
      requireKeys(schedule, ['kind', 'expression']);
      return { kind: 'cron', expression: cronExpression(schedule['expression']) };
    case 'weekly':
      requireKeys(schedule, ['kind', 'every', 'days', 'time']);
      // The order of these properties decides which fault is reported when there are several:
      // days, then time, then every.
      return {
        kind: 'weekly',
        days: recurrenceDays(schedule['days'], 7),
        time: recurrenceTime(schedule['time']),
        every: wholeNumber(schedule['every'], 1, 52),
      };
    case 'monthly':
      requireKeys(schedule, ['kind', 'days', 'time']);
      return {
        kind: 'monthly',
        days: recurrenceDays(schedule['days'], 31),
        time: recurrenceTime(schedule['time']),
      };
    default:
      throw new TypeError('Invalid recurrence kind');
  }
}

export function parseTaskRecurrenceCheck(value: unknown): TaskRecurrenceCheck {
  const check = plainRecord(value);
  requireKeys(check, CHECK_KEYS, ['lastError']);
  const { mode, onFailure, startFrom, tools, lastOutcome, lastRunAt, lastError } = check;
  // The limits of 50 tools, 200 characters for a name and 365 days below are also set in check.ts.
  // They are written out separately, so a change has to be made in both places.
  ensure(
    (mode === 'per_item' || mode === 'batch') &&
      (onFailure === 'skip' || onFailure === 'run') &&
      isDateOrTime(startFrom) &&
      Array.isArray(tools) &&
      tools.length <= 50 &&
      tools.every((tool) => typeof tool === 'string' && tool.length <= 200) &&
      CHECK_OUTCOMES.includes(lastOutcome) &&
      isTimeOrNull(lastRunAt) &&
      (lastError === undefined || typeof lastError === 'string'),
    'Invalid automation check',
  );
  // The two calls are made just for their throw; the numbers stay in the record.
  wholeNumber(check['consecutiveFailures'], 0, Number.MAX_SAFE_INTEGER);
  wholeNumber(check['lookbackDays'], 1, 365);
  // The same object that came in, not a copy.
  return value as TaskRecurrenceCheck;
}

export function parseTaskRecurrenceApproval(value: unknown): asserts value is TaskRecurrenceApproval {
  const approval = plainRecord(value);
  requireKeys(approval, APPROVAL_KEYS);
  const { state, fingerprint, runsFrom, automatic, setUpByName } = approval;
  ensure(
    (state === 'approved' || state === 'declined' || state === 'waiting') &&
      typeof fingerprint === 'string' &&
      SHA256_HEX_PATTERN.test(fingerprint) &&
      isTimeOrNull(runsFrom) &&
      typeof automatic === 'boolean' &&
      (setUpByName === null || (typeof setUpByName === 'string' && setUpByName.length <= 512)),
    'Invalid automation approval',
  );
}

/** The one parser of automations. It stops at the first fault and never repairs or defaults a value. */
export function parseTaskRecurrence(value: unknown): TaskRecurrence {
  const definition = plainRecord(value);
  const { projectId, templateKind, timeZone, dueAfterDays, dueDayKind, reviewerId } = definition;
  // Testing for the key rather than the value tells absent from null: a projectId of null is
  // refused.
  if (Object.hasOwn(definition, 'projectId')) {
    ensure(typeof projectId === 'string' && OPAQUE_ID_PATTERN.test(projectId), 'Invalid automation project');
  }
  // The nested records come before the key test of the automation, so a fault inside them is
  // reported ahead of a missing or unknown field.
  if (Object.hasOwn(definition, 'check')) parseTaskRecurrenceCheck(definition['check']);
  if (Object.hasOwn(definition, 'approval')) parseTaskRecurrenceApproval(definition['approval']);
  requireKeys(definition, RECURRENCE_KEYS, ['projectId', 'check', 'approval']);
  // Must stay ahead of the date and time zone tests: their casts to string hold only because this
  // loop has proved that the values are strings.
  for (const key of ['id', 'templateBranchId', 'ownerId', 'title', 'timeZone', 'anchorDate', 'effectiveAt']) {
    const text = definition[key];
    ensure(typeof text === 'string' && text !== '' && text.length <= 512, 'Invalid recurrence identity');
  }
  ensure(
    templateKind === 'task_template' || templateKind === 'workflow_template',
    'Invalid automation template kind',
  );
  if (definition['templateSnapshot'] !== null) {
    requireSnapshot(definition['templateSnapshot'], definition['templateBranchId']);
  }
  ensure(
    isRealDate(definition['anchorDate'] as string) && isDateOrTime(definition['effectiveAt']),
    'Invalid automation dates',
  );
  ensure(reviewerId === null || typeof reviewerId === 'string', 'Invalid recurrence reviewer');
  ensure(typeof definition['active'] === 'boolean', 'Invalid recurrence state');
  ensure(isTimeOrNull(definition['nextRunAt']), 'Invalid next occurrence');
  ensure(dueDayKind === 'calendar' || dueDayKind === 'business', 'Invalid deadline kind');
  requireTimeZone(timeZone as string);
  // A shallow copy: check, approval and templateSnapshot are still the caller's objects. The
  // schedule is replaced by its normal form. A dueAfterDays of 0 is kept apart from null.
  return {
    ...(definition as unknown as TaskRecurrence),
    revision: wholeNumber(definition['revision'], 1, Number.MAX_SAFE_INTEGER),
    schedule: parseTaskRecurrenceSchedule(definition['schedule']),
    dueAfterDays: dueAfterDays === null ? null : wholeNumber(dueAfterDays, 0, 3650),
  };
}

function cronExpression(expression: unknown): string {
  // The length is measured before trimming, so long padding alone can get an expression refused.
  ensure(typeof expression === 'string' && expression.length <= 128, 'Invalid cron expression');
  const fields = expression.trim().split(/\s+/);
  // The empty defaults only satisfy the types; the next line refuses a wrong number of fields
  // before any of them is used.
  const [minute = '', hour = '', dayOfMonth = '', month = '', dayOfWeek = ''] = fields;
  ensure(fields.length === 5, 'Use five cron fields');
  const minutes = cronField(minute, 0, 59);
  // The starts of one day in minutes after midnight, ascending because both lists are. For 0,30
  // 9,10 they are 540, 570, 600 and 630.
  const times = cronField(hour, 0, 23).flatMap((value) => minutes.map((offset) => value * 60 + offset));
  // The day and month fields are parsed just to refuse bad ones; their values play no part in the
  // spacing.
  cronField(dayOfMonth, 1, 31);
  cronField(month, 1, 12);
  cronField(dayOfWeek, 0, 7);
  // The last start is compared with the first one of the following day, as if the schedule ran
  // daily. So 5,55 0,23 * * 1 is refused: from 23:55 to 0:05 is 10 minutes, although it names a
  // single weekday. With one start a day the gap is 1440.
  const isSpaced = times.every((time, index) => {
    const next = times[index + 1] ?? (times[0] ?? 0) + DAY_MINUTES;
    return next - time >= MIN_INTERVAL_MINUTES;
  });
  ensure(isSpaced, 'Minimum recurrence is 15 minutes');
  // Joined by single spaces, so expressions that differ only in spacing come out equal.
  return fields.join(' ');
}

/**
 * The bound serves twice, as the highest day and as the longest list, since distinct days cannot
 * outnumber it.
 */
function recurrenceDays(value: unknown, most: number): number[] {
  ensure(Array.isArray(value) && value.length >= 1 && value.length <= most, 'Select recurrence days');
  const days = value.map((day) => wholeNumber(day, 1, most));
  ensure(areDistinct(days), 'Duplicate recurrence day');
  return days;
}

function recurrenceTime(value: unknown): string {
  ensure(typeof value === 'string' && CLOCK_TIME_PATTERN.test(value), 'Invalid recurrence time');
  return value;
}

function requireSnapshot(value: unknown, templateBranchId: unknown): void {
  const snapshot = plainRecord(value);
  requireKeys(snapshot, ['branch', 'content']);
  // Of the branch, just id and revision are tested, and other keys may be present. Content needs
  // only to be a plain record.
  const branch = plainRecord(snapshot['branch']);
  plainRecord(snapshot['content']);
  wholeNumber(branch['revision'], 1, Number.MAX_SAFE_INTEGER);
  ensure(branch['id'] === templateBranchId, 'Template snapshot identity mismatch');
  ensure(jsonLength(snapshot) <= MAX_SNAPSHOT_LENGTH, 'Template snapshot too large');
}

function jsonLength(value: PlainRecord): number {
  try {
    // JSON.stringify throws on a cycle or when nesting exhausts the stack. Infinity then exceeds
    // the limit, so the caller refuses the snapshot as too large.
    return JSON.stringify(value).length;
  } catch {
    // Nested beyond what can be written.
    return Infinity;
  }
}

function isTimeOrNull(value: unknown): boolean {
  return value === null || isDateOrTime(value);
}

function plainRecord(value: unknown): PlainRecord {
  ensure(isPlainRecord(value), 'Invalid recurrence record');
  return value;
}

function requireKeys(record: PlainRecord, required: readonly string[], optional?: readonly string[]): void {
  ensure(hasExactKeys(record, required, optional), 'Invalid recurrence fields');
}

/**
 * Returns the number so that a check can stand directly in an object literal or an expression.
 */
function wholeNumber(value: unknown, least: number, most: number): number {
  ensure(isWholeNumberWithin(value, least, most), 'Invalid recurrence number');
  return value;
}

function ensure(condition: boolean, message: string): asserts condition {
  if (!condition) throw new TypeError(message);
}
