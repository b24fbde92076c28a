// Rows as the backend writes them, for tests to change in one place.
import { uuid } from '../../support/testing/uuid.ts';

/**
 * Exported so that a test can ask for the same organization and owner that the rows below carry,
 * without repeating the numbers.
 */
export const ORGANIZATION = uuid(900);
export const OWNER = uuid(901);
/**
 * Has six decimal places and a numeric offset. A `Date` keeps only milliseconds, so code that
 * parses this and writes it out again changes the text, and an exact comparison shows it.
 */
const TIME = '2025-03-01T09:30:00.123456+00:00';

/**
 * The four source columns are null together, which describes a row that was not made from a
 * library item. Both row builders spread this in.
 */
const noSource = {
  source_content_hash: null,
  source_library_branch_id: null,
  source_lineage_root_id: null,
  source_revision: null,
};

/**
 * `changes` is spread last, so it replaces any default and may add keys. The merge is shallow: a
 * new `canvas_position` must give both `x` and `y`. Nested values are built afresh on each call,
 * so a test may alter one row without touching another.
 */
export function taskRow(changes: object = {}) {
  return {
    ...noSource,
    id: uuid(1),
    organization_id: ORGANIZATION,
    owner_id: OWNER,
    created_by: OWNER,
    title: 'Taste the new harvest',
    description: null,
    instructions: 'Three cups of each.',
    execution_type: 'human',
    priority: 'medium',
    status: 'not_started',
    revision: 3,
    input_connections: [],
    outcome_key: null,
    created_at: TIME,
    updated_at: TIME,
    due_on: null,
    scheduled_for: null,
    archived_at: null,
    agent_configuration: null,
    canvas_position: { x: 0, y: 0 },
    guide_storage_reference: null,
    result_text: null,
    result_data: null,
    output_hash: null,
    feedback_required: false,
    review_comment: null,
    review_idempotency_key: null,
    review_idempotency_payload_hash: null,
    review_score: null,
    reviewed_at: null,
    reviewed_by: null,
    reviewed_output_hash: null,
    reviewer_id: null,
    sharing_sender_id: null,
    sharing_recipient_id: null,
    assignment_status: 'assigned',
    run_id: null,
    run_status: null,
    execution_error: null,
    intended_launch_at: null,
    retry_at: null,
    retry_reason: null,
    project_id: null,
    workflow_id: null,
    workflow_node_id: null,
    superseded_by_task_id: null,
    rerun_from_state_id: null,
    skipped_at: null,
    skip_reason: null,
    ...changes,
  };
}

/**
 * Takes changes in the same way as `taskRow`. The two revisions differ, 1 and 4, so a mapper that
 * reads one in place of the other gives a visibly wrong number.
 */
export function workflowRow(changes: object = {}) {
  return {
    ...noSource,
    id: uuid(800),
    organization_id: ORGANIZATION,
    title: 'Spring menu',
    description: null,
    revision: 1,
    graph_revision: 4,
    created_at: TIME,
    updated_at: TIME,
    archived_at: null,
    archived_by: null,
    completed_at: null,
    completed_by: null,
    ...changes,
  };
}

/** As the backend answers an automation, not as it stores one. */
export function automationView(automationId: string) {
  // The keys are in camel case, unlike the columns of the rows above. Only the id can be chosen,
  // so a test that needs other values spreads the result into an object of its own.
  return {
    id: automationId,
    templateBranchId: uuid(5),
    templateKind: 'task_template',
    anchorDate: '2025-03-01',
    effectiveAt: TIME,
    templateSnapshot: null,
    title: 'Count the beans',
    ownerId: OWNER,
    reviewerId: null,
    revision: 1,
    active: true,
    schedule: { kind: 'weekly', every: 1, days: [1], time: '09:00' },
    timeZone: 'Europe/Madrid',
    nextRunAt: null,
    dueAfterDays: null,
    dueDayKind: 'calendar',
  };
}

/** One use of a skill. */
export function usageEvent(runtimeEventId: string) {
  // Two events built here differ only in `runtimeEventId`, which makes batches and repeated ids
  // simple to set up. The content hash is 64 hex digits, the length of a SHA-256 digest.
  return {
    schemaVersion: 1,
    eventKind: 'library.usage',
    runtimeEventId,
    organizationId: ORGANIZATION,
    userId: OWNER,
    componentType: 'skill',
    eventType: 'activated',
    libraryBranchId: uuid(1),
    lineageRootId: uuid(1),
    branchRevision: 1,
    contentHash: 'a'.repeat(64),
    taskId: null,
    workflowId: null,
    containerNodeId: null,
    executionMode: null,
    managedConfigurationRevision: 1,
    effectivePolicyGroupIds: [],
    occurredAt: '2025-03-01T09:30:00.000Z',
  };
}
