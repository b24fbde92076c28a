/*
 * Parses what the product API tells about workflows: list items and pages, the tasks under a list
 * item, the full view with its members, and a change of lifecycle. Records are read field by
 * field; a list item then passes rules that span several fields. Parsing turns the allowed actions
 * from a list into a set, so a page or view that goes out again has to pass its serializer, which
 * restores the list.
 */
import { taskExecutionPreferences } from '../../work-items/execution-preferences.ts';
import { memberIdentity, parsePersonView } from '../people/people.ts';
import {
  ProductContractError,
  TASK_EXECUTIONS,
  TASK_PRIORITIES,
  TASK_STATUSES,
  WORKFLOW_ACTIONS,
  absentAs,
  actionSet,
  exactRecord,
  list,
  named,
  nullableDate,
  nullableTimestamp,
  oneOf,
  openText,
  optional,
  parseId,
  parsePage,
  parsePositiveRevision,
  parseRevision,
  record,
  text,
  withActionList,
  type Page,
} from '../primitives/index.ts';
import { taskRunEvidence } from '../tasks/views.ts';
import { parseWorkflowConnection, parseWorkflowNode } from './graph.ts';

/**
 * Members and the `replace_member` command both draw on this list, so a role added here is
 * accepted in both.
 */
export const WORKFLOW_ROLES = ['editor', 'manager', 'collaborator', 'viewer'] as const;

/**
 * Applies to each list by itself: a view may carry 500 nodes and another 500 earlier runs.
 */
const MAX_TASKS = 500;
const MAX_MEMBERS = 2000;

/**
 * First step of reading a list item. Missing collaborators become an empty list and a missing
 * workspace becomes null, but a missing count stays missing until `parseWorkflowListItem` fills it
 * in.
 */
const readListItem = record({
  totalTaskCount: parseRevision,
  finalTaskCount: parseRevision,
  collaborators: absentAs([], named('workflow collaborators', list(parsePersonView, 2))),
  collaboratorCount: optional(parseRevision),
  unifiedWorkspace: absentAs(null, (workspace) => taskExecutionPreferences({ workspace }).workspace),
  projectId: optional(parseId),
  id: named('workflow id', parseId),
  title: named('workflow title', text(512)),
  itemTitle: optional(named('workflow item title', text(512))),
  description: named('workflow description', openText(32_768)),
  completedAt: nullableTimestamp,
  archivedAt: nullableTimestamp,
  revision: parsePositiveRevision,
  allowedActions: named('workflow actions', actionSet(WORKFLOW_ACTIONS)),
});
/**
 * The intersection makes the count required, though the record that is read may lack it.
 */
export type WorkflowListItem = ReturnType<typeof readListItem> & {
  /** All members; `collaborators` are the few that a list shows. */
  readonly collaboratorCount: number;
};
export type WorkflowPage = Page<WorkflowListItem>;

export function parseWorkflowListItem(value: unknown): WorkflowListItem {
  const item = readListItem(value);
  // Equal counts pass, since a workflow may have all its tasks finished: 2 of 2 is valid, 3 of 2
  // is not.
  if (item.finalTaskCount > item.totalTaskCount) {
    throw new ProductContractError('Invalid workflow task counts');
  }
  // The default steps in when no count was sent: two collaborators shown then give 2, none give 0.
  // A count that was sent is kept, so 40 with two shown stays 40, while 1 with two shown is
  // refused below.
  const { collaborators, collaboratorCount = collaborators.length } = item;
  if (collaboratorCount < collaborators.length) {
    throw new ProductContractError('Invalid workflow collaborator count');
  }
  // The count comes after the spread so that the settled number wins over a missing one.
  return { ...item, collaboratorCount };
}

export function parseWorkflowPage(value: unknown): WorkflowPage {
  return parsePage(value, parseWorkflowListItem, 100, 'workflow page');
}

export function serializeWorkflowPage(page: WorkflowPage) {
  // Called for its check alone; the result is not used, and the next line builds a new object.
  exactRecord(page, ['items', 'nextCursor']);
  return { items: page.items.map((item) => withActionList(item)), nextCursor: page.nextCursor };
}

/**
 * Leaner than the nodes of a view, without position or reviewer. Revisions here must be positive,
 * whereas a node in a view may have 0.
 */
export const parseWorkflowListTasks = record({
  workflowId: named('workflow id', parseId),
  tasks: named(
    'workflow list tasks',
    list(
      record({
        id: named('task id', parseId),
        revision: parsePositiveRevision,
        title: named('task title', text(512)),
        description: named('task description', openText(32_768)),
        instructions: named('task instructions', openText(131_072)),
        status: named('task status', oneOf(TASK_STATUSES)),
        execution: named('task execution', oneOf(TASK_EXECUTIONS)),
        priority: named('task priority', oneOf(TASK_PRIORITIES)),
        owner: parsePersonView,
        dueOn: nullableDate,
        ...taskRunEvidence,
      }),
      MAX_TASKS,
    ),
  ),
});
export type WorkflowListTasks = ReturnType<typeof parseWorkflowListTasks>;

/**
 * Carries no email: a full person record with a role added is refused for that unexpected field.
 */
export const parseWorkflowMember = record({
  ...memberIdentity,
  role: named('workflow role', oneOf(WORKFLOW_ROLES)),
});
export type WorkflowMember = ReturnType<typeof parseWorkflowMember>;

/**
 * Spread into both the full view and the lifecycle change, so a field added here becomes part of
 * both.
 */
const lifecycle = {
  id: named('workflow id', parseId),
  completedAt: nullableTimestamp,
  archivedAt: nullableTimestamp,
};

/**
 * Both revisions may be 0 here, unlike in a list item or a lifecycle change.
 */
export const parseWorkflowView = record({
  ...lifecycle,
  title: named('workflow title', text(512)),
  description: named('workflow description', openText(32_768)),
  revision: parseRevision,
  /** The revision of the task graph, which changes apart from the workflow's own. */
  graphRevision: parseRevision,
  members: named('workflow members', list(parseWorkflowMember, MAX_MEMBERS)),
  nodes: named('workflow nodes', list(parseWorkflowNode, MAX_TASKS)),
  /** The tasks that a later run of the same step replaced. */
  earlierRuns: optional(named('workflow earlier runs', list(parseWorkflowNode, MAX_TASKS))),
  connections: named('workflow connections', list(parseWorkflowConnection, 2000)),
  allowedActions: named('workflow actions', actionSet(WORKFLOW_ACTIONS)),
});
export type WorkflowView = ReturnType<typeof parseWorkflowView>;

/**
 * Undoes the one conversion that parsing makes, so a parsed view leaves equal to what came in.
 */
export function serializeWorkflowView(view: WorkflowView) {
  return withActionList(view);
}

export const parseWorkflowLifecycleChange = record({ ...lifecycle, revision: parsePositiveRevision });
export type WorkflowLifecycleChange = ReturnType<typeof parseWorkflowLifecycleChange>;
