/*
 * Turns task and comment rows into typed records and translates execution types and input
 * connections back into their database forms. taskColumns holds the readers shared by every source
 * and takes its basic readers from a RowKit; mapTaskColumns binds it to CLOUD_ROW and adds further
 * columns, and mapTask adds the project when there is one. Nested JSON values are checked field by
 * field, and a malformed one refuses the row through invalidRow. The exceptions are lenient on
 * purpose of compatibility: an unknown priority becomes medium, and a missing assignment status is
 * derived.
 */
import { named, nullish } from '../../contracts/values/field-kit.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { TASK_RUN_STATUSES } from '../../contracts/work-items/task-constants.ts';
import {
  DATABASE_EXECUTION_TYPES,
  DATABASE_TASK_STATUSES,
  TASK_ASSIGNMENT_STATUSES,
  TASK_PRIORITIES,
  type TaskPriority,
  type DatabaseExecutionType,
  type ExecutionType,
  type InputConnection,
  type OutcomeKey,
} from '../../contracts/work-items/records.ts';
import { column, rowMapper, wholeRow } from '../shared/row-mapper.ts';
import { shownStatus } from '../shared/row-schemas.ts';
import {
  asBoolean,
  asHash,
  asJsonObject,
  asOptionalJsonObject,
  asReviewScore,
  asRevision,
  asText,
  asTextOrNull,
  asTimestamp,
  invalidRow,
  oneOf,
  projectOf,
  requiredValue,
} from '../shared/row-values.ts';
import { CLOUD_ROW, type RowKit } from './row-kit.ts';

const databaseExecutionType = oneOf(DATABASE_EXECUTION_TYPES);
const textOrAbsent = nullish(asText);
const timeOrAbsent = nullish(asTimestamp);

/**
 * The database says human where the records say user; other types keep their name. The value is
 * checked against the database's list first, so a stored user is accepted only if that list has
 * it.
 */
export function mapExecutionType(value: unknown, from: string): ExecutionType {
  const type = databaseExecutionType(value, from);
  return type === 'human' ? 'user' : type;
}

/**
 * The inverse of mapExecutionType. The two must change together, or a task that is read and
 * written back would change its type.
 */
export function toDatabaseExecutionType(type: ExecutionType): DatabaseExecutionType {
  return type === 'user' ? 'human' : type;
}

/**
 * Writes the snake_case form that mapTaskConnections reads. Only these four fields are copied, so
 * anything else on a connection is not stored.
 */
export function toDatabaseTaskConnections(connections: readonly InputConnection[]) {
  return connections.map(({ id, fromTaskId, outcomeKey, required }) => ({
    from_task_id: fromTaskId,
    id,
    outcome_key: outcomeKey,
    required,
  }));
}

export interface TaskPosition {
  readonly x: number;
  readonly y: number;
}

/**
 * Both coordinates must be numbers; a numeric text such as "12" is refused and not converted.
 */
function mapTaskPosition(value: unknown): TaskPosition {
  const { x, y } = asJsonObject(value, 'Task canvas position');
  if (typeof x === 'number' && typeof y === 'number') return { x, y };
  return invalidRow('Task row contains a malformed canvas position.');
}

/**
 * Narrows the outcome key to one that is present and known, which mapTaskConnections checks before
 * it builds an entry.
 */
interface TaskConnection extends InputConnection {
  readonly outcomeKey: OutcomeKey;
}

/**
 * One malformed entry refuses the whole list, so a task is not read with some of its connections
 * silently gone. An empty array is valid and gives no connections.
 */
function mapTaskConnections(value: unknown): readonly TaskConnection[] {
  if (!Array.isArray(value)) return invalidRow('Task connections must be an array.');
  return value.map((entry) => {
    const connection = asJsonObject(entry, 'Task connection');
    const { id, from_task_id: fromTaskId, outcome_key: outcomeKey, required } = connection;
    if (
      typeof id !== 'string' ||
      typeof fromTaskId !== 'string' ||
      (outcomeKey !== 'completed' && outcomeKey !== 'error') ||
      typeof required !== 'boolean'
    ) {
      return invalidRow('Task row contains a malformed input connection.');
    }
    return { id, fromTaskId, outcomeKey, required };
  });
}

interface SourceColumns {
  readonly contentHash: string;
  readonly libraryBranchId: string;
  readonly lineageRootId: string;
  readonly revision: number;
}

/** Where a task or workflow came from: either all four columns say it, or none does. */
export function mapSource(row: PlainRecord, kind: 'Task' | 'Workflow'): SourceColumns | null {
  const {
    source_library_branch_id: branch,
    source_lineage_root_id: root,
    source_revision: revision,
    source_content_hash: hash,
  } = row;
  // Only null counts as unset in the two tests below. An absent column is undefined, so it passes
  // both and is left to the readers at the end.
  const columns = [branch, root, revision, hash];
  if (columns.every((value) => value === null)) return null;
  // A branch with a null revision, for example, ends here. The call has no return, so the code
  // below relies on invalidRow throwing.
  if (columns.includes(null)) invalidRow(`${kind} row contains partial source lineage.`);
  return {
    contentHash: asHash(requiredValue(hash, `${kind} source hash is missing.`)),
    libraryBranchId: asText(branch, 'source_library_branch_id'),
    lineageRootId: asText(root, 'source_lineage_root_id'),
    revision: asRevision(revision, 'source_revision'),
  };
}

/**
 * The workflow node is not one of the four lineage columns: it may be null or absent without
 * making the source partial. Without a source it is not read at all.
 */
function mapTaskSource(row: PlainRecord) {
  const source = mapSource(row, 'Task');
  if (source === null) return null;
  return {
    ...source,
    storageObjectKey: null,
    workflowNodeId: textOrAbsent(row['workflow_node_id'], 'workflow_node_id'),
  };
}

/**
 * A task's own key may only be completed or null, while an input connection may also wait for
 * error.
 */
function asOutcomeKey(value: unknown): 'completed' | null {
  if (value === null || value === 'completed') return value;
  return invalidRow('Task row contains an unsupported outcome key.');
}

/** The columns of a task that every source reads by its own kit. */
export function taskColumns({
  text,
  textOrNull,
  textOrAbsent,
  textOrEmpty,
  time,
  timeOrNull,
  ...kit
}: RowKit) {
  // Checks the stored status against the database's list. The field below passes the result to
  // shownStatus, so the record holds the shown status and not necessarily the stored one.
  const status = kit.oneOf(DATABASE_TASK_STATUSES);
  // The field below reads the whole row because assignment_status may be null or absent. Then the
  // stored status decides: sharing gives pending, and another status gives assigned. The derived
  // value passes this same check.
  const assignmentStatus = kit.oneOf(TASK_ASSIGNMENT_STATUSES);
  // Of the guide only its presence is told, and null and absent both mean none. The lineage root
  // is read here too, as sourceTemplateFamilyId, so that it is known even where sourceLineage is
  // not.
  return {
    id: text,
    organizationId: text,
    workflowId: textOrNull,
    ownerId: text,
    reviewerId: textOrNull,
    title: text,
    description: textOrEmpty,
    instructions: textOrEmpty,
    guideConfigured: column('guide_storage_reference', (value) => value !== null && value !== undefined),
    // One that a later version has added costs only itself.
    priority: (value: unknown): TaskPriority =>
      TASK_PRIORITIES.find((priority) => priority === value) ?? 'medium',
    status: (value: unknown, from: string) => shownStatus(status(value, from)),
    assignmentStatus: wholeRow((row) =>
      assignmentStatus(
        row['assignment_status'] ?? (row['status'] === 'sharing' ? 'pending' : 'assigned'),
        'assignment_status',
      ),
    ),
    runStatus: nullish(kit.oneOf(TASK_RUN_STATUSES)),
    dueOn: textOrNull,
    scheduledFor: timeOrNull,
    intendedLaunchAt: nullish(time),
    resultText: textOrNull,
    outputHash: kit.hashOrNull,
    reviewComment: textOrNull,
    reviewedAt: timeOrNull,
    reviewedBy: textOrNull,
    reviewedOutputHash: kit.hashOrNull,
    supersededByTaskId: textOrAbsent,
    rerunFromStateId: textOrAbsent,
    skipReason: textOrAbsent,
    /** The template, in whatever version, that the task was made from. */
    sourceTemplateFamilyId: column('source_lineage_root_id', textOrAbsent),
    revision: kit.revision,
    createdAt: time,
    updatedAt: time,
  };
}

/**
 * Adds what only this mapper reads to the shared columns. The position's type leaves room for
 * null, although mapTaskPosition itself either gives a position or refuses the row.
 */
const mapTaskColumns = rowMapper({
  ...taskColumns(CLOUD_ROW),
  archivedAt: timeOrAbsent,
  agentConfiguration: named('Task agent configuration', asOptionalJsonObject),
  executionType: mapExecutionType,
  inputConnections: mapTaskConnections,
  outcomeKey: asOutcomeKey,
  sharingRecipientId: textOrAbsent,
  sharingSenderId: textOrAbsent,
  position: column<TaskPosition | null>('canvas_position', mapTaskPosition),
  resultData: named('Task result data', asOptionalJsonObject),
  reviewScore: asReviewScore,
  feedbackRequired: asBoolean,
  retryAt: timeOrAbsent,
  retryReason: textOrAbsent,
  sourceLineage: wholeRow(mapTaskSource),
  runId: textOrAbsent,
  executionError: textOrAbsent,
  skippedAt: timeOrAbsent,
});

/** A task, from the cloud or from the local copy. Only the cloud tells `sourceLineage`. */
export interface TaskRecord extends ReturnType<typeof mapTaskColumns> {
  readonly projectId?: string;
}

export function mapTask(row: PlainRecord): TaskRecord {
  const task = mapTaskColumns(row);
  const project = projectOf(row);
  // Without a project the key is left out altogether, in keeping with the optional projectId, and
  // not set to undefined.
  return project.projectId === undefined ? task : { ...task, ...project };
}

export interface CommentAttachment {
  readonly byteSize: number;
  readonly contentHash: string;
  readonly fileName: string;
  /** The storage path, which is the attachment's identity too. */
  readonly id: string;
  readonly mimeType: string;
  readonly objectKey: string;
}

/**
 * A value that is not an array, null included, refuses the comment, and so does a single malformed
 * attachment.
 */
function mapAttachments(value: unknown): readonly CommentAttachment[] {
  if (!Array.isArray(value)) return invalidRow('Comment attachments must be an array.');
  return value.map((entry) => {
    const attachment = asJsonObject(entry, 'Comment attachment');
    const {
      byte_size: byteSize,
      file_name: fileName,
      mime_type: mimeType,
      object_path: path,
      sha256,
    } = attachment;
    if (
      typeof byteSize !== 'number' ||
      typeof fileName !== 'string' ||
      typeof mimeType !== 'string' ||
      typeof path !== 'string' ||
      typeof sha256 !== 'string'
    ) {
      return invalidRow('Comment row contains malformed attachment metadata.');
    }
    // The path serves as both id and objectKey, so two attachments with one path have the same
    // identity. The checksum was only known to be a text until asHash reads it.
    return { byteSize, contentHash: asHash(sha256), fileName, id: path, mimeType, objectKey: path };
  });
}

export type TaskComment = ReturnType<typeof mapTaskComment>;
/**
 * Only a true is_automated makes a comment automated; false, null and an absent column all give
 * user. The author may be null for either kind.
 */
export const mapTaskComment = rowMapper({
  automatedKind: textOrAbsent,
  sessionName: textOrAbsent,
  attachments: mapAttachments,
  authorUserId: asTextOrNull,
  body: asText,
  createdAt: asTimestamp,
  id: asText,
  kind: column('is_automated', (value): 'automated' | 'user' => (value === true ? 'automated' : 'user')),
  organizationId: asText,
  taskId: asText,
});
