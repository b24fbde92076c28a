/*
 * Describes the stored rows as plain objects of first values and derives the types from them, so
 * that a column is written down once. Groups of columns that several kinds share, such as stamps
 * and identified, are spread into the entries of COLLECTIONS; RowOf turns an entry back into a row
 * type. IDENTITY and recordId settle which columns name a row, and FEED_COLLECTIONS ties the
 * shared contract's list to the names that exist here.
 */
import { CACHE_REFRESH_V5_COLLECTIONS } from '../../../main/contracts/cloud/collections.ts';
import type { TaskPriority, DatabaseExecutionType } from '../../../main/contracts/work-items/records.ts';
import { MCP_SERVER_COLUMNS } from '../local-connectors/schema.ts';
import { AUTOMATION_COLUMNS } from './automation-columns.ts';
import { POLICY_GROUP_COLUMNS } from './policy-group-columns.ts';

// Every kind of row with its columns and their first values: the select lists, the row types and the payloads of the
// change feed all follow from here.

const optional = <Value>(): Value | null => null;
/**
 * Like optional above, this is there for its type. A bare null would be inferred as null alone and
 * a bare {} as an object without known keys, and neither could later take a real value with its
 * type intact.
 */
const json = (): Readonly<Record<string, unknown>> => ({});

/**
 * The status column of tasks casts its first value, 'not_started', to this union. Without the cast
 * the column would be inferred as plain string and accept any text.
 */
export type TaskStatus =
  | 'waiting'
  | 'sharing'
  | 'blocked'
  | 'not_started'
  | 'in_progress'
  | 'needs_input'
  | 'needs_review'
  | 'completed'
  | 'cancelled'
  | 'error';
/**
 * This union and the next come from the contracts, so a value added there widens the columns of
 * both tasks and task_templates.
 */
export type ExecutionType = DatabaseExecutionType;
export type Priority = TaskPriority;
/**
 * The role within a project, a workflow or a template's board. Project and workflow members start
 * as 'editor'; boards hold a map from string keys to these roles instead of one row for each
 * member.
 */
export type Role = 'manager' | 'editor' | 'collaborator' | 'viewer';
/**
 * Kept apart from Role, with no value in common. Members and invites both use it and both start at
 * 'member', so an invite's role can be carried over to a member row as it is.
 */
export type OrganizationRole = 'owner' | 'administrator' | 'member';
/**
 * The values of node_states in workflow_board_instances. That column starts as an empty map, so a
 * reader has to expect keys without a state.
 */
export type NodeState = 'pending' | 'ready' | 'done' | 'inactive' | 'skipped';

/**
 * An element of input_connections on a task. The links are part of the task row that has the
 * inputs, not a collection of their own, so changing one means writing that task.
 */
interface InputConnection {
  readonly id: string;
  readonly from_task_id: string;
  /**
   * Wider than the outcome_key column of tasks, which holds only 'completed' or null.
   */
  readonly outcome_key: 'completed' | 'error';
  readonly required: boolean;
}

/**
 * The same fields that reserve_comment_attachment returns and redeemAttachments compares. A field
 * added here is not checked against the reservation until that comparison names it too.
 */
export interface Attachment {
  readonly byte_size: number;
  readonly file_name: string;
  readonly mime_type: string;
  /**
   * Serves as the key of an attachment within its comment: remove_comment_attachment filters the
   * list by it and deletes the stored object under the same path.
   */
  readonly object_path: string;
  readonly sha256: string;
}

/** Set by the store at each write. */
const stamps = { created_at: '', updated_at: '', revision: 0 };
/**
 * For rows known by a plain id within an organization. Kinds that IDENTITY names by other columns
 * spread stamps alone and have no id column. organizations also spreads stamps and adds just an
 * id, as it has no organization above it.
 */
const identified = { ...stamps, id: '', organization_id: '' };

/**
 * Spread into workflows and tasks, so both record their source under the same column names. All of
 * it starts as null, and code that reads a source has to allow for its absence.
 */
const lineage = {
  source_content_hash: optional<string>(),
  source_library_branch_id: optional<string>(),
  source_lineage_root_id: optional<string>(),
  source_revision: optional<number>(),
};

/**
 * One object stands under two names in COLLECTIONS, for the live connections and for their drafts.
 * A column added here therefore reaches both, and a change made to the object at run time would
 * show in both as well.
 */
const connection = {
  ...identified,
  mcp_server_id: '',
  authentication_strategy: '',
  external_account_label: optional<string>(),
  owner_organization_id: optional<string>(),
  owner_user_id: optional<string>(),
  scopes: [] as readonly string[],
  status: 'ready',
};

/**
 * satisfies checks the shape without widening it, so the keys stay literal names, from which
 * Collection is built; a type annotation would reduce them to string. The casts on first values do
 * similar work for columns: 'member' alone would be typed as string, and the cast keeps the union.
 * First values are not all blank: revision starts at 0, the epochs and graph_revision at 1, and
 * some flags at true, so a new column's value here should suit a row that does not set it.
 */
export const COLLECTIONS = {
  profiles: { ...stamps, user_id: '', display_name: '', avatar_path: optional<string>() },

  organizations: {
    ...stamps,
    id: '',
    name: '',
    slug: '',
    status: 'active',
    website_domain: optional<string>(),
    creator_email_domain: optional<string>(),
    capability_revocation_epoch: 1,
    managed_policy_epoch: 1,
  },

  organization_members: {
    ...stamps,
    organization_id: '',
    user_id: '',
    role: 'member' as OrganizationRole,
    status: 'active' as 'active' | 'suspended',
    capability_revocation_epoch: 1,
    department_label: optional<string>(),
    job_title: optional<string>(),
    manager_user_id: optional<string>(),
    onboarded_at: optional<string>(),
    team_label: optional<string>(),
  },

  organization_invites: {
    ...identified,
    email: '',
    display_name: optional<string>(),
    role: 'member' as OrganizationRole,
    status: 'pending' as 'pending' | 'accepted' | 'revoked',
    invited_by: '',
    expires_at: '',
    accepted_at: optional<string>(),
    delivery_status: 'sent',
    delivery_attempted_at: optional<string>(),
    email_sent_at: optional<string>(),
    opened_at: optional<string>(),
    account_created_at: optional<string>(),
    onboarding_finished_at: optional<string>(),
    download_started_at: optional<string>(),
    completed_at: optional<string>(),
    department_label: optional<string>(),
    job_title: optional<string>(),
    manager_user_id: optional<string>(),
    policy_group_ids: [] as readonly string[],
    team_label: optional<string>(),
  },

  projects: {
    ...identified,
    name: '',
    kind: 'shared' as 'private' | 'shared',
    icon: 'folder',
    brief: '',
    memory_enabled: true,
    workspace: optional<Readonly<Record<string, unknown>>>(),
    created_by: '',
    build_workflow_families: [] as readonly string[],
  },

  project_members: {
    ...stamps,
    organization_id: '',
    project_id: '',
    user_id: '',
    role: 'editor' as Role,
    added_by: optional<string>(),
  },

  workflows: {
    ...identified,
    ...lineage,
    project_id: optional<string>(),
    title: '',
    description: optional<string>(),
    graph_revision: 1,
    archived_at: optional<string>(),
    archived_by: optional<string>(),
    completed_at: optional<string>(),
    completed_by: optional<string>(),
    settings: optional<Readonly<Record<string, unknown>>>(),
  },

  workflow_members: { ...stamps, organization_id: '', workflow_id: '', user_id: '', role: 'editor' as Role },

  workflow_board_instances: {
    ...stamps,
    organization_id: '',
    workflow_id: '',
    branch_id: '',
    state_id: '',
    definition: json(),
    entity_data: json(),
    initial_entity: json(),
    /** By decision task: the way out that was taken. */
    selected_tasks: {} as Readonly<Record<string, string>>,
    node_states: {} as Readonly<Record<string, NodeState>>,
    /** By move point: how often it has sent the item back. */
    route_backs: {} as Readonly<Record<string, number>>,
  },

  /** Who works with the items of a template's board, those to come included. */
  workflow_boards: {
    ...stamps,
    organization_id: '',
    branch_id: '',
    members: {} as Readonly<Record<string, Role>>,
  },

  workflow_cards: {
    ...stamps,
    organization_id: '',
    workflow_id: '',
    branch_id: optional<string>(),
    state_id: optional<string>(),
    title: '',
    entity_data: json(),
    owner_ids: [] as readonly string[],
    attention: optional<{ readonly taskId: string; readonly title: string; readonly status: string }>(),
    total_task_count: 0,
    archived_at: optional<string>(),
    completed_at: optional<string>(),
  },

  tasks: {
    ...identified,
    ...lineage,
    project_id: optional<string>(),
    workflow_id: optional<string>(),
    workflow_node_id: optional<string>(),
    title: '',
    description: optional<string>(),
    instructions: optional<string>(),
    execution_type: 'human' as ExecutionType,
    priority: 'medium' as Priority,
    status: 'not_started' as TaskStatus,
    owner_id: '',
    reviewer_id: optional<string>(),
    created_by: '',
    due_on: optional<string>(),
    scheduled_for: optional<string>(),
    intended_launch_at: optional<string>(),
    input_connections: [] as readonly InputConnection[],
    canvas_position: { x: 0, y: 0 },
    agent_configuration: optional<Readonly<Record<string, unknown>>>(),
    guide_storage_reference: optional<Readonly<Record<string, unknown>>>(),
    outcome_key: optional<'completed'>(),
    output_hash: optional<string>(),
    result_text: optional<string>(),
    result_data: optional<Readonly<Record<string, unknown>>>(),
    feedback_required: false,
    review_comment: optional<string>(),
    review_score: optional<number>(),
    review_idempotency_key: optional<string>(),
    review_idempotency_payload_hash: optional<string>(),
    reviewed_at: optional<string>(),
    reviewed_by: optional<string>(),
    reviewed_output_hash: optional<string>(),
    assignment_status: 'assigned' as 'assigned' | 'pending' | 'declined' | 'cancelled',
    sharing_sender_id: optional<string>(),
    sharing_recipient_id: optional<string>(),
    run_id: optional<string>(),
    run_status: optional<string>(),
    execution_error: optional<string>(),
    retry_at: optional<string>(),
    retry_reason: optional<string>(),
    archived_at: optional<string>(),
    archived_by_workflow_id: optional<string>(),
    superseded_by_task_id: optional<string>(),
    rerun_from_state_id: optional<string>(),
    skipped_at: optional<string>(),
    skip_reason: optional<string>(),
  },

  task_comments: {
    ...identified,
    task_id: '',
    author_user_id: optional<string>(),
    body: '',
    attachments: [] as readonly Attachment[],
    is_automated: false,
    automated_kind: optional<string>(),
    session_name: optional<string>(),
  },

  managed_configurations: {
    ...identified,
    user_id: '',
    effective_config: json(),
    schema_version: 1,
    source_policy_epoch: 1,
    source_policy_group_ids: [] as readonly string[],
  },

  policy_groups: { ...identified, ...POLICY_GROUP_COLUMNS },
  mcp_servers: { ...identified, ...MCP_SERVER_COLUMNS },

  policy_group_members: { ...stamps, organization_id: '', policy_group_id: '', user_id: '' },

  library_branches: {
    ...identified,
    project_id: optional<string>(),
    component_type: 'workflow_template' as 'skill' | 'task_template' | 'workflow_template',
    branch_kind: 'standard' as 'built_in' | 'personal' | 'standard' | 'workflow_scoped',
    lineage_root_id: '',
    content_hash: '',
    owner_organization_id: optional<string>(),
    owner_user_id: optional<string>(),
    container_branch_id: optional<string>(),
    container_node_id: optional<string>(),
    parent_branch_id: optional<string>(),
    parent_content_hash_at_fork: optional<string>(),
    parent_revision_at_fork: optional<number>(),
    standardized_at: optional<string>(),
    standardized_by: optional<string>(),
    deleted_at: optional<string>(),
  },

  workflow_templates: {
    ...identified,
    project_id: optional<string>(),
    library_branch_id: '',
    owner_id: '',
    title: '',
    description: optional<string>(),
    definition: json(),
    content_hash: '',
  },

  task_templates: {
    ...identified,
    library_branch_id: '',
    owner_id: '',
    title: '',
    description: optional<string>(),
    instructions: optional<string>(),
    execution_type: 'human' as ExecutionType,
    priority: 'medium' as Priority,
    agent_configuration: optional<Readonly<Record<string, unknown>>>(),
    guide_storage_reference: optional<Readonly<Record<string, unknown>>>(),
    content_hash: '',
  },

  skills: {
    ...stamps,
    organization_id: '',
    library_branch_id: '',
    display_name: '',
    slug: '',
    description: '',
    status: 'active',
    compatibility: json(),
    package_hash: '',
    package_manifest: json(),
    storage_object_path: '',
  },

  library_shares: {
    ...identified,
    branch_id: '',
    shared_by_user_id: '',
    recipient_user_id: '',
    status: 'pending',
    shared_title: optional<string>(),
    shared_component_type: optional<string>(),
    copied_branch_id: optional<string>(),
    accepted_at: optional<string>(),
    expires_at: optional<string>(),
    ignored_at: optional<string>(),
    revoked_at: optional<string>(),
  },

  template_automations: { ...identified, ...AUTOMATION_COLUMNS },

  integration_connections: connection,
  /** Changes of the organization's own connections that wait for deployment. A member's take effect at once. */
  integration_connection_drafts: connection,
} satisfies Readonly<Record<string, Readonly<Record<string, unknown>>>>;

/**
 * The union of the keys above. Adding an entry to COLLECTIONS extends it, and a misspelled
 * collection name fails to compile wherever this type is asked for.
 */
export type Collection = keyof typeof COLLECTIONS;
/**
 * Readonly reaches only the columns themselves. Nested values are protected as far as their own
 * types say so: attachments is a readonly array of readonly fields, whereas x and y of
 * canvas_position can still be assigned. To change a nested value, build a new one and save it.
 */
export type RowOf<Name extends Collection> = Readonly<(typeof COLLECTIONS)[Name]>;
export type TaskRow = RowOf<'tasks'>;
export type WorkflowRow = RowOf<'workflows'>;

/** What the desktop keeps a copy of, in the order in which the feed names the collections. */
export const FEED_COLLECTIONS = CACHE_REFRESH_V5_COLLECTIONS satisfies readonly Collection[];

/**
 * Taken from the list itself, so a name added to the contract's list widens this type as well, and
 * one that is no collection here fails the satisfies check above.
 */
export type FeedCollection = (typeof FEED_COLLECTIONS)[number];

/** The columns whose values name a row, joined by ":"; a plain `id` for all others. */
const IDENTITY: Partial<Record<Collection, readonly string[]>> = {
  profiles: ['user_id'],
  organization_members: ['organization_id', 'user_id'],
  project_members: ['project_id', 'user_id'],
  policy_group_members: ['policy_group_id', 'user_id'],
  workflow_members: ['workflow_id', 'user_id'],
  workflow_board_instances: ['workflow_id'],
  workflow_cards: ['workflow_id'],
  workflow_boards: ['branch_id'],
  skills: ['library_branch_id'],
};

/**
 * An organization_members row with organization_id 'o1' and user_id 'u1' gives 'o1:u1', and a task
 * with id 't1' gives 't1'. The order of columns in IDENTITY is part of the result, so swapping two
 * of them changes the ids. A missing column does not fail but becomes the text 'undefined', so a
 * partial row must bring its identity columns along, and a new kind without an id column needs an
 * entry in IDENTITY.
 */
export function recordId(collection: Collection, row: Readonly<Record<string, unknown>>): string {
  return (IDENTITY[collection] ?? ['id']).map((column) => String(row[column])).join(':');
}
