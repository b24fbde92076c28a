/*
 * Turns the payloads of cached rows into the records that the product services use. The row
 * mappers are built once, when the module loads, from shared column sets and the field readers
 * that `storedRow` supplies. Each exported mapper first requires the payload to be an object and
 * then runs its row mapper; tasks and workflows get their project added last. A malformed field
 * throws, so no partly read record comes back, save for a few task columns that fall back to null
 * or a default.
 */
import { AGGREGATE_CACHE_LIMIT } from '../../contracts/product/limits.ts';
import { named, nullish } from '../../contracts/values/field-kit.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { BRANCH_KINDS } from '../../contracts/work-items/library.ts';
import { EXECUTION_TYPES } from '../../contracts/work-items/records.ts';
import {
  column,
  libraryBranchColumns,
  libraryShareMapper,
  rowMapper,
  taskColumns,
  workflowColumns,
  workflowMembershipMapper,
  type LibraryBranch,
  type LibraryShare,
  type RowKit,
  type TaskRecord,
  type WorkflowMembership,
  type WorkflowRecord,
} from '../../repositories/records.ts';
import type { CacheRecordView } from '../cache/records.ts';
import {
  booleanValue,
  enumValue,
  jsonRecord,
  malformed,
  requiredString,
  storedNumber,
  storedText,
  storedTextOrNull,
  storedTimeOrNull,
} from './fields.ts';

/**
 * Has no `g` flag, and must not get one: `test` on a shared global pattern remembers its last
 * position and would give changing answers for the same id.
 */
export const PROJECT_ID_PATTERN = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

type JsonObject = Readonly<Record<string, JsonValue>>;

/** What a mapper needs of a stored record. A local change on it never reaches a product record. */
export type StoredRecord = Pick<CacheRecordView, 'id' | 'payload'>;

/** Refusals name the record, except those of an enumeration, which name the column. */
function storedRow(label: string, owner = label): RowKit {
  const text = named(label, storedText);
  const textOrNull = named(label, storedTextOrNull);
  // With owner `workflow`, a bad `role` is reported as "workflow role"; `branch_kind` would become
  // "branch kind".
  const columnName = (from: string) =>
    /^(?:status|role)$/.test(from) ? `${owner} ${from}` : from.replaceAll('_', ' ');
  // `time` asks only for text that is not empty, while `timeOrNull` also checks the form of a date
  // or time.
  return {
    text,
    textOrNull,
    textOrAbsent: textOrNull,
    textOrEmpty: (value) => textOrNull(value) ?? '',
    time: text,
    timeOrNull: named(label, storedTimeOrNull),
    revision: named(label, storedNumber),
    revisionOrNull: named(label, nullish(storedNumber)),
    hash: text,
    hashOrNull: textOrNull,
    // `enumValue` is reached only when no choice matches, and then throws a `TypeError`; the other
    // readers here refuse with a `ProductBoundaryError`.
    oneOf: (choices) => (value, from) =>
      choices.find((choice) => choice === value) ?? enumValue(value, choices, columnName(from)),
  };
}

/**
 * Keys after the spread win, so the lineage is null whatever the stored row holds.
 */
const mapWorkflow = rowMapper({ ...workflowColumns(storedRow('workflow')), sourceLineage: () => null });
const mapMembership = workflowMembershipMapper(storedRow('workflow membership', 'workflow'));
const mapShare = libraryShareMapper(storedRow('share'));
const mapBranch = rowMapper({
  ...libraryBranchColumns(storedRow('library branch')),
  branchKind: (value) => enumValue(value, BRANCH_KINDS, 'branch kind'),
});

const templateRow = storedRow('workflow template');
/** What its editor works on. */
const mapWorkflowTemplate = rowMapper({
  contentHash: templateRow.hash,
  definition: (value) => jsonRecord(value, 'workflow template definition'),
  description: templateRow.textOrEmpty,
  id: templateRow.text,
  libraryBranchId: templateRow.text,
  revision: templateRow.revision,
  title: templateRow.text,
});
/**
 * Inferred from the mapper, so a column added there appears in the type as well.
 */
export type StoredWorkflowTemplate = ReturnType<typeof mapWorkflowTemplate>;

// Beside the common columns, those that a stored row may lack or hold in an older form.
const mapTask = rowMapper({
  inputConnections,
  position: column('canvas_position', position),
  ...taskColumns(storedRow('task')),
  archivedAt: named('task archive date', storedTimeOrNull),
  skippedAt: named('task skip date', storedTimeOrNull),
  agentConfiguration: nullish((value) => jsonRecord(value, 'task agent configuration') as JsonObject),
  // Older rows say `human` where the product says `user`: `human` is read as `user`, and other
  // values must be among the known types as they stand.
  executionType: (value) => enumValue(value === 'human' ? 'user' : value, EXECUTION_TYPES, 'execution type'),
  outcomeKey: nullish((value) => enumValue(value, ['completed'], 'task outcome')),
  // Anything but a plain object, such as a list or a bare string, counts as no result and does not
  // refuse the task.
  resultData: (value) => (isPlainRecord(value) ? (value as JsonObject) : null),
  // Only a stored `false` turns feedback off; a missing or null value means that it is required.
  feedbackRequired: (value) => value !== false,
  reviewScore: named('task', nullish(storedNumber)),
  runId: textOnly,
  sharingRecipientId: textOnly,
  sharingSenderId: textOnly,
  executionError: textOnly,
  retryAt: textOnly,
  retryReason: textOnly,
  sourceLineage: () => null,
});

export function taskFromCache({ payload }: StoredRecord): TaskRecord {
  const row = jsonRecord(payload, 'task');
  // Outside a project the key `projectId` is absent, not undefined, which matters to code that
  // tests for the key.
  return Object.assign(mapTask(row), projectOf(row, 'task'));
}

export function workflowFromCache({ payload }: StoredRecord): WorkflowRecord {
  const row = jsonRecord(payload, 'workflow');
  return Object.assign(mapWorkflow(row), projectOf(row, 'workflow'));
}

export function workflowMembershipFromCache({ payload }: StoredRecord): WorkflowMembership {
  return mapMembership(jsonRecord(payload, 'workflow membership'));
}

export function libraryBranchFromCache({ payload }: StoredRecord): LibraryBranch {
  return mapBranch(jsonRecord(payload, 'library branch'));
}

export function workflowTemplateFromCache({ payload }: StoredRecord): StoredWorkflowTemplate {
  return mapWorkflowTemplate(jsonRecord(payload, 'workflow template'));
}

export function libraryShareFromCache({ payload }: StoredRecord): LibraryShare {
  return mapShare(jsonRecord(payload, 'library share'));
}

/** Empty for a row outside any project. */
export function projectOf(row: PlainRecord, label: string): { readonly projectId?: string } {
  // A missing column and a stored null mean the same. An empty string does not: it fails the
  // pattern and is refused.
  const value = row['project_id'] ?? null;
  if (value === null) return {};
  return typeof value === 'string' && PROJECT_ID_PATTERN.test(value)
    ? { projectId: value }
    : malformed(`${label} project`);
}

function inputConnections(value: unknown) {
  // A missing list is refused too, not taken as empty. The length is checked before an entry is
  // read, so an oversized list costs nothing.
  if (!Array.isArray(value) || value.length > AGGREGATE_CACHE_LIMIT) return malformed('Task dependency data');
  return value.map((entry: unknown) => {
    const row = jsonRecord(entry, 'task dependency');
    return {
      id: requiredString(row, 'id', 'task dependency'),
      fromTaskId: requiredString(row, 'from_task_id', 'task dependency'),
      outcomeKey: enumValue(row['outcome_key'], ['completed', 'error'], 'dependency outcome'),
      required: booleanValue(row['required'], 'dependency required'),
    };
  });
}

/**
 * The default turns a missing value into null, so both mean that the task has no position.
 */
function position(value: unknown = null): { readonly x: number; readonly y: number } | null {
  if (value === null) return null;
  const { x, y } = jsonRecord(value, 'task position');
  // `Number.isFinite` converts nothing: the string "3" is refused like NaN, which is why the casts
  // below hold. One bad coordinate refuses the position.
  return Number.isFinite(x) && Number.isFinite(y)
    ? { x: x as number, y: y as number }
    : malformed('Task position');
}

/**
 * Lenient on purpose of use: a value of another type becomes null and the task stays readable. An
 * empty string is kept.
 */
function textOnly(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
