/*
 * Checks data about automation runs that failed to start, and the commands that resolve them,
 * before typed code uses either. The parsers build new objects from the checked properties and
 * throw on the first thing that does not fit. A failed run passes through its own checks and then
 * through `parseAutomationAdmissionFailure`, which reads the same value again for the reason and
 * the issue. Unknown keys are dropped from a failure but refused in a command.
 */
import { containsCredentialLikeValue } from '../safety/credentials.ts';
import { isPlainRecord, isWholeNumberWithin, type PlainRecord } from '../values/records.ts';
import { isUuidShaped } from '../values/uuid-shape.ts';

/** Why the cloud refused to start a run of an automation for good. */
const AUTOMATION_ADMISSION_REASONS = [
  'access',
  'template',
  'snapshot',
  'invalid',
  'configuration',
  'connector',
] as const;

/** What is wrong with the template, where the backend said so. */
export const automationAdmissionIssues = [
  'missing_entity_field',
  'invalid_entity_field',
  'invalid_entity_data',
  'empty_workflow',
  'inactive_assignee',
  'invalid_assignment',
  'independent_owner',
  'invalid_reviewer',
  'invalid_dependencies',
  'dependency_cycle',
  'invalid_workflow',
  'invalid_task',
] as const;
export type AutomationAdmissionIssue = (typeof automationAdmissionIssues)[number];

export interface AutomationAdmissionFailure {
  readonly reason: (typeof AUTOMATION_ADMISSION_REASONS)[number];
  readonly canRetry: boolean;
  readonly canDismiss: boolean;
  readonly issue?: AutomationAdmissionIssue;
  /** The field of the template's entity that the issue is about. */
  readonly fieldName?: string;
}

/** A run that failed to start and waits for the member. */
export interface FailedAutomationRun extends AutomationAdmissionFailure {
  readonly instanceId: string;
  readonly automationId: string;
  readonly revision: number;
  readonly title: string;
  /** When the run was due. */
  readonly nominalAt: string;
  readonly status: 'failed';
  readonly projectId?: string;
}

export interface ResolveAutomationFailure {
  readonly instanceId: string;
  readonly expectedRevision: number;
  readonly action: 'retry' | 'dismiss';
}

const MAX_FAILURES = 200;
const MAX_TITLE_LENGTH = 1000;
const MAX_FIELD_NAME_LENGTH = 240;
/**
 * Takes "/etc", "C:\x" and "C:/x", but only at the start, so a name such as "Price/unit" passes.
 */
const LOCAL_PATH_START = /^(?:\/|[A-Za-z]:[\\/])/;
/**
 * Typed as plain strings so that `includes` accepts any key of the input.
 */
const RESOLVE_KEYS: readonly string[] = ['instanceId', 'expectedRevision', 'action'];

/** A name that comes back from the backend may be kept and shown only when it is no path and no secret. */
export function isAutomationFieldName(value: unknown): value is string {
  // The name is judged but not changed: outer spaces stay. `Cc` covers control characters such as
  // line breaks, `Cf` invisible format characters such as zero-width joiners.
  return (
    typeof value === 'string' &&
    value.trim() !== '' &&
    value.length <= MAX_FIELD_NAME_LENGTH &&
    !/[\p{Cc}\p{Cf}]/u.test(value) &&
    !LOCAL_PATH_START.test(value) &&
    !containsCredentialLikeValue(value)
  );
}

export function parseAutomationAdmissionFailure(value: unknown): AutomationAdmissionFailure {
  // `given` keeps `reason`, `issue` and any extra keys. It is only read from and never spread into
  // the result, which is how extras get lost.
  const { canRetry, canDismiss, fieldName, ...given } = failureRecord(value);
  // `find` returns the listed literal, so the result has the narrow type without a cast.
  const reason = AUTOMATION_ADMISSION_REASONS.find((known) => known === given.reason);
  const issue = automationAdmissionIssues.find((known) => known === given.issue);
  // Only these two issues may come with a field name; with another issue, or none, a name makes
  // the whole failure invalid.
  const namesField = issue === 'missing_entity_field' || issue === 'invalid_entity_field';
  if (
    typeof canRetry !== 'boolean' ||
    typeof canDismiss !== 'boolean' ||
    reason === undefined ||
    (given.issue !== undefined && issue === undefined) ||
    (fieldName !== undefined && !(namesField && isAutomationFieldName(fieldName)))
  ) {
    throw new Error('Invalid automation failure');
  }
  // Spreading `false` adds nothing, so an absent issue or field name stays an absent key and does
  // not become one set to undefined.
  return {
    reason,
    canRetry,
    canDismiss,
    ...(issue !== undefined && { issue }),
    ...(fieldName !== undefined && { fieldName }),
  };
}

export function parseAutomationFailures(value: unknown): readonly FailedAutomationRun[] {
  // One bad entry also fails the whole list; no shorter list is returned.
  if (!Array.isArray(value) || value.length > MAX_FAILURES) throw new Error('Invalid automation failures');
  // `Array.from` visits holes as undefined, which `failureRecord` refuses; `map` would skip them.
  return Array.from(value, parseFailedRun);
}

function parseFailedRun(value: unknown): FailedAutomationRun {
  const { status, title, nominalAt, instanceId, automationId, projectId, revision } = failureRecord(value);
  // A date needs only to be readable by `Date.parse`, and the string is passed on as it came.
  if (
    status !== 'failed' ||
    typeof title !== 'string' ||
    title.length > MAX_TITLE_LENGTH ||
    typeof nominalAt !== 'string' ||
    Number.isNaN(Date.parse(nominalAt))
  ) {
    throw new Error('Invalid automation failure');
  }
  // The last spread brings only the reason, the two flags, the issue and the field name, so it
  // cannot overwrite the properties above it.
  return {
    instanceId: occurrenceId(instanceId),
    automationId: occurrenceId(automationId),
    revision: occurrenceRevision(revision),
    title,
    nominalAt,
    status,
    ...(projectId !== undefined && { projectId: occurrenceId(projectId) }),
    ...parseAutomationAdmissionFailure(value),
  };
}

export function parseResolveAutomationFailure(value: unknown): ResolveAutomationFailure {
  const command = failureRecord(value);
  const { instanceId, expectedRevision, action } = command;
  // Finds surplus keys only. A missing id or revision is caught below by its own check, with its
  // own message.
  const known = Object.keys(command).every((key) => RESOLVE_KEYS.includes(key));
  if (!known || (action !== 'retry' && action !== 'dismiss'))
    throw new Error('Invalid occurrence resolution');
  return {
    instanceId: occurrenceId(instanceId),
    expectedRevision: occurrenceRevision(expectedRevision),
    action,
  };
}

function failureRecord(value: unknown): PlainRecord {
  if (!isPlainRecord(value)) throw new Error('Invalid automation failure');
  return value;
}

function occurrenceId(value: unknown): string {
  if (!isUuidShaped(value)) throw new Error('Invalid occurrence identity');
  return value;
}

/**
 * Revisions start at 1, so 0 is refused, as are fractions and numbers too large to be exact.
 */
function occurrenceRevision(value: unknown): number {
  if (!isWholeNumberWithin(value, 1, Number.MAX_SAFE_INTEGER)) throw new Error('Invalid occurrence revision');
  return value;
}
