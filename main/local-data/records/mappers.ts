import type { JsonValue } from '../../contracts/values/json.ts';
import { AGGREGATE_CACHE_LIMIT } from '../../contracts/product/limits.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { TASK_RUN_STATUSES } from '../../contracts/work-items/task-constants.ts';
import {
  ACCESS_ROLES,
  EXECUTION_TYPES,
  TASK_ASSIGNMENT_STATUSES,
} from '../../contracts/work-items/records.ts';
import type { CacheRecordView } from '../cache/records.ts';
import {
  booleanValue,
  enumValue,
  jsonRecord,
  malformed,
  nullableString,
  nullableTimestamp,
  requiredNumber,
  requiredString,
} from './fields.ts';

export const PROJECT_ID_PATTERN = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

const TASK_STATUSES = [
  'waiting',
  'needs_input',
  'error',
  'blocked',
  'cancelled',
  'completed',
  'in_progress',
  'needs_review',
  'not_started',
] as const;
const PRIORITIES = ['critical', 'high', 'low', 'medium', 'very_low'] as const;
const COMPONENT_TYPES = ['skill', 'task_template', 'workflow_template'] as const;
const BRANCH_KINDS = ['built_in', 'personal', 'standard', 'workflow_scoped'] as const;
const SHARE_STATUSES = ['accepted', 'expired', 'ignored', 'pending', 'revoked'] as const;

type JsonObject = Readonly<Record<string, JsonValue>>;

/** What a mapper needs of a stored record. A local change on it never reaches a product record. */
export type StoredRecord = Pick<CacheRecordView, 'id' | 'payload'>;

export type CachedWorkflow = ReturnType<typeof workflowFromCache>;
export function workflowFromCache({ payload }: StoredRecord) {
  const row = jsonRecord(payload, 'workflow');
  const text = (key: string) => requiredString(row, key, 'workflow');
  return {
    ...projectOf(row, 'workflow'),
    id: text('id'),
    organizationId: text('organization_id'),
    title: text('title'),
    description: nullableString(row, 'description', 'workflow') ?? '',
    revision: requiredNumber(row, 'revision', 'workflow'),
    graphRevision: requiredNumber(row, 'graph_revision', 'workflow'),
    completedAt: nullableTimestamp(row, 'completed_at', 'workflow'),
    completedBy: nullableString(row, 'completed_by', 'workflow'),
    archivedAt: nullableTimestamp(row, 'archived_at', 'workflow'),
    archivedBy: nullableString(row, 'archived_by', 'workflow'),
    sourceLineage: null,
    createdAt: text('created_at'),
    updatedAt: text('updated_at'),
  };
}

export type CachedWorkflowMembership = ReturnType<typeof workflowMembershipFromCache>;
export function workflowMembershipFromCache({ payload }: StoredRecord) {
  const row = jsonRecord(payload, 'workflow membership');
  return {
    workflowId: requiredString(row, 'workflow_id', 'workflow membership'),
    userId: requiredString(row, 'user_id', 'workflow membership'),
    role: enumValue(row['role'], ACCESS_ROLES, 'workflow role'),
  };
}

export type CachedTask = ReturnType<typeof taskFromCache>;
export function taskFromCache({ payload }: StoredRecord) {
  const row = jsonRecord(payload, 'task');
  const text = (key: string) => requiredString(row, key, 'task');
  const textOrNull = (key: string) => nullableString(row, key, 'task');
  const { status, execution_type: executionType } = row;
  return {
    inputConnections: inputConnections(row['input_connections']),
    position: position(row['canvas_position'] ?? null),
    ...projectOf(row, 'task'),
    archivedAt: nullableTimestamp(row, 'archived_at', 'task archive date'),
    agentConfiguration: agentConfiguration(row['agent_configuration'] ?? null),
    id: text('id'),
    organizationId: text('organization_id'),
    workflowId: textOrNull('workflow_id'),
    assignmentStatus: enumValue(
      row['assignment_status'] ?? (status === 'sharing' ? 'pending' : 'assigned'),
      TASK_ASSIGNMENT_STATUSES,
      'assignment status',
    ),
    runId: textOnly(row['run_id']),
    runStatus: enumOrNull(row['run_status'], TASK_RUN_STATUSES, 'run status'),
    sharingRecipientId: textOnly(row['sharing_recipient_id']),
    sharingSenderId: textOnly(row['sharing_sender_id']),
    supersededByTaskId: textOrNull('superseded_by_task_id'),
    rerunFromStateId: textOrNull('rerun_from_state_id'),
    skippedAt: nullableTimestamp(row, 'skipped_at', 'task skip date'),
    skipReason: textOrNull('skip_reason'),
    ownerId: text('owner_id'),
    reviewerId: textOrNull('reviewer_id'),
    title: text('title'),
    description: textOrNull('description') ?? '',
    instructions: textOrNull('instructions') ?? '',
    priority: enumValue(row['priority'], PRIORITIES, 'priority'),
    executionType: enumValue(
      executionType === 'human' ? 'user' : executionType,
      EXECUTION_TYPES,
      'execution type',
    ),
    status: enumValue(status === 'sharing' ? 'not_started' : status, TASK_STATUSES, 'task status'),
    outcomeKey: enumOrNull(row['outcome_key'], ['completed'], 'task outcome'),
    executionError: textOnly(row['execution_error']),
    intendedLaunchAt: textOrNull('intended_launch_at'),
    retryAt: textOnly(row['retry_at']),
    retryReason: textOnly(row['retry_reason']),
    scheduledFor: textOrNull('scheduled_for'),
    dueOn: textOrNull('due_on'),
    resultText: textOrNull('result_text'),
    resultData: isPlainRecord(row['result_data']) ? (row['result_data'] as JsonObject) : null,
    outputHash: textOrNull('output_hash'),
    feedbackRequired: typeof row['feedback_required'] === 'boolean' ? row['feedback_required'] : true,
    reviewScore: numberOrNull(row, 'review_score', 'task'),
    reviewComment: textOrNull('review_comment'),
    reviewedBy: textOrNull('reviewed_by'),
    reviewedAt: textOrNull('reviewed_at'),
    reviewedOutputHash: textOrNull('reviewed_output_hash'),
    sourceLineage: null,
    sourceTemplateFamilyId: textOrNull('source_lineage_root_id'),
    revision: requiredNumber(row, 'revision', 'task'),
    createdAt: text('created_at'),
    updatedAt: text('updated_at'),
  };
}

export type CachedLibraryBranch = ReturnType<typeof libraryBranchFromCache>;
export function libraryBranchFromCache({ payload }: StoredRecord) {
  const row = jsonRecord(payload, 'library branch');
  const text = (key: string) => requiredString(row, key, 'library branch');
  const textOrNull = (key: string) => nullableString(row, key, 'library branch');
  return {
    id: text('id'),
    organizationId: textOrNull('organization_id'),
    lineageRootId: text('lineage_root_id'),
    parentBranchId: textOrNull('parent_branch_id'),
    parentRevisionAtFork: numberOrNull(row, 'parent_revision_at_fork', 'library branch'),
    parentContentHashAtFork: textOrNull('parent_content_hash_at_fork'),
    componentType: enumValue(row['component_type'], COMPONENT_TYPES, 'component type'),
    branchKind: enumValue(row['branch_kind'], BRANCH_KINDS, 'branch kind'),
    ownerUserId: textOrNull('owner_user_id'),
    ownerOrganizationId: textOrNull('owner_organization_id'),
    containerBranchId: textOrNull('container_branch_id'),
    containerNodeId: textOrNull('container_node_id'),
    revision: requiredNumber(row, 'revision', 'library branch'),
    contentHash: text('content_hash'),
    standardizedBy: textOrNull('standardized_by'),
    standardizedAt: textOrNull('standardized_at'),
    deletedAt: textOrNull('deleted_at'),
    createdAt: text('created_at'),
    updatedAt: text('updated_at'),
  };
}

export type CachedLibraryShare = ReturnType<typeof libraryShareFromCache>;
export function libraryShareFromCache({ payload }: StoredRecord) {
  const row = jsonRecord(payload, 'library share');
  const text = (key: string) => requiredString(row, key, 'share');
  const timeOrNull = (key: string) => nullableTimestamp(row, key, 'share');
  return {
    id: text('id'),
    organizationId: text('organization_id'),
    branchId: text('branch_id'),
    copiedBranchId: nullableString(row, 'copied_branch_id', 'share'),
    sharedTitle: nullableString(row, 'shared_title', 'share'),
    sharedComponentType: enumOrNull(row['shared_component_type'], COMPONENT_TYPES, 'shared component type'),
    sharedByUserId: text('shared_by_user_id'),
    recipientUserId: text('recipient_user_id'),
    status: enumValue(row['status'], SHARE_STATUSES, 'share status'),
    revision: requiredNumber(row, 'revision', 'share'),
    createdAt: text('created_at'),
    acceptedAt: timeOrNull('accepted_at'),
    ignoredAt: timeOrNull('ignored_at'),
    revokedAt: timeOrNull('revoked_at'),
    expiresAt: timeOrNull('expires_at'),
  };
}

/** Empty for a row outside any project. */
export function projectOf(row: PlainRecord, label: string): { readonly projectId?: string } {
  const value = row['project_id'] ?? null;
  if (value === null) return {};
  return typeof value === 'string' && PROJECT_ID_PATTERN.test(value)
    ? { projectId: value }
    : malformed(`${label} project`);
}

function inputConnections(value: unknown) {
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

function position(value: unknown): { readonly x: number; readonly y: number } | null {
  if (value === null) return null;
  const { x, y } = jsonRecord(value, 'task position');
  return Number.isFinite(x) && Number.isFinite(y)
    ? { x: x as number, y: y as number }
    : malformed('Task position');
}

function agentConfiguration(value: unknown): JsonObject | null {
  return value === null ? null : (jsonRecord(value, 'task agent configuration') as JsonObject);
}

function textOnly(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

function numberOrNull(row: PlainRecord, key: string, label: string): number | null {
  return (row[key] ?? null) === null ? null : requiredNumber(row, key, label);
}

function enumOrNull<Value extends string>(
  value: unknown,
  values: readonly Value[],
  label: string,
): Value | null {
  return value === null || value === undefined ? null : enumValue(value, values, label);
}
