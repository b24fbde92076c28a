/*
 * Workflows are listed, loaded, completed, archived and restored here, and their members' roles
 * are changed. Reads find the workflow with findWorkflow or, for the lists, with a query bound by
 * what the caller may see. The two commands go through ledWorkflow first, which asks for a leading
 * role and the expected revision, and then change the stored rows. Summaries and the check for
 * open work rest on currentTasks, so counts and completion look at the same set of tasks.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { setWorkflowRole } from '../boards/access.ts';
import { historyOf } from '../boards/history.ts';
import { findWorkflow, leads, roleIn } from '../boards/items.ts';
import { currentTasks, rewriteCard } from '../boards/progress.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { isAtWork } from '../runs/runs.ts';
import type { WorkflowRow } from '../store/collections.ts';
import { read } from '../store/rows.ts';
import { seen } from '../tables/sight.ts';
import { type Context, command, procedure, uuid } from './procedure.ts';
import { revision } from './task-definition.ts';

/**
 * Longer lists of tasks or memberships are cut to this length in a reply.
 */
const MAX_ROWS = 500;
/**
 * Cancelled work counts as settled, both in the summary and when a workflow is completed.
 */
const OVER = new Set(['completed', 'cancelled']);

/**
 * Each text continues a condition that begins with archived_at, hence the leading IS. Archiving
 * outweighs completion: a workflow that was completed and then archived is found under 'archived'
 * alone.
 */
const LIFECYCLES = {
  active: "IS NULL AND payload ->> '$.completed_at' IS NULL",
  viewer: "IS NULL AND payload ->> '$.completed_at' IS NULL",
  completed: "IS NULL AND payload ->> '$.completed_at' IS NOT NULL",
  archived: 'IS NOT NULL',
};

const page = {
  p_organization_id: uuid,
  p_lifecycle: z.enum(['active', 'viewer', 'completed', 'archived']),
  p_limit: z.int().min(1).max(200),
  p_after_updated_at: z.string().nullable(),
  p_after_id: uuid.nullable(),
};

type Page = z.output<z.ZodObject<typeof page>>;

/** Workflows with what a list shows of them, the last changed first. */
function listSummaries(context: Context, input: Page, projectId: string | null) {
  const { store, sight, caller } = context;
  // The condition for the lifecycle is put into the SQL text, which works because the schema
  // admits just the keys of LIFECYCLES; the values are bound. Here the id of the cursor decides
  // whether there is one, and the time and id are compared as a pair so that equal times do not
  // break the paging.
  const rows = store.database.all<{ payload: string }>(
    `SELECT payload FROM records WHERE collection = 'workflows' AND organization_id = :organizationId
     AND ${seen('workflows', 'records')} AND payload ->> '$.archived_at' ${LIFECYCLES[input.p_lifecycle]}
     AND (:projectId IS NULL OR project_id = :projectId)
     AND (:afterId IS NULL OR (updated_at, id) < (:afterTime, :afterId))
     ORDER BY updated_at DESC, id DESC LIMIT :limit`,
    {
      ...sight,
      organizationId: input.p_organization_id,
      projectId,
      afterId: input.p_after_id,
      afterTime: input.p_after_updated_at,
      limit: input.p_limit,
    },
  );
  // Tasks and members are read anew for each workflow, so the cost grows with the page. Of five
  // tasks with three completed and one cancelled, final_task_count is 4. The reply names two
  // members at most, while member_count covers them all.
  return rows.map(({ payload }) => {
    const workflow = read<'workflows'>(payload);
    const tasks = currentTasks(store, workflow.id);
    const members = store.list('workflow_members', { workflow_id: workflow.id });
    return {
      workflow,
      total_task_count: tasks.length,
      final_task_count: tasks.filter(({ status }) => OVER.has(status)).length,
      member_role: members.find(({ user_id: id }) => id === caller.id)?.role ?? null,
      member_count: members.length,
      member_ids: members.slice(0, 2).map(({ user_id: id }) => id),
      unified_workspace: workflow.settings?.['unified_workspace'] ?? null,
    };
  });
}

/** A workflow that the member leads, at the revision that they last saw. */
function ledWorkflow(context: Context, id: string, expected: number, organizationId?: string): WorkflowRow {
  // A caller that passes no organization gets the one stored with the workflow. The row found here
  // gives nothing but that; whether the workflow may be seen is still left to findWorkflow.
  const place = organizationId ?? context.store.find('workflows', id)?.organization_id ?? '';
  const workflow = findWorkflow(context, place, id);
  if (!workflow) throw refuse.notFound('workflow_not_found');
  if (!leads(roleIn(context, workflow))) throw refuse.notAllowed('workflow_not_manageable');
  // The revision comes last, so somebody who does not lead the workflow is not told whether it has
  // changed.
  if (workflow.revision !== expected) throw refuse.stale();
  return workflow;
}

/**
 * Archiving and restoring share one path and completing has its own, but all three first pass the
 * check on the archived state.
 */
function changeLifecycle(
  context: Context,
  workflow: WorkflowRow,
  action: 'complete' | 'archive' | 'restore',
): WorkflowRow {
  const { store, clock, caller } = context;
  const at = timestamp(clock.now());
  const isArchived = workflow.archived_at !== null;
  // Restoring needs an archived workflow, the other two one that is not. Archiving twice compares
  // true with false and is refused; restoring an archived one compares true with true and goes on.
  if (isArchived !== (action === 'restore')) throw refuse.state(`workflow_cannot_${action}`);
  // Archiving does not stop work that is running; it is refused until that work has ended.
  if (action === 'archive' && currentTasks(store, workflow.id).some((task) => isAtWork(store, task))) {
    throw refuse.state('Stop the running tasks before archiving this workflow.');
  }
  // The completion fields are left alone, so a completed workflow that is archived and restored
  // goes back to the completed list.
  if (action !== 'complete') {
    const archived_at = action === 'archive' ? at : null;
    const archived_by = action === 'archive' ? caller.id : null;
    return store.save('workflows', { id: workflow.id, archived_at, archived_by });
  }
  // A workflow without a board has no points, so none of its tasks can count as passed over.
  const points = store.find('workflow_board_instances', workflow.id)?.node_states ?? {};
  const isPassedOver = (node: string | null) => ['inactive', 'skipped'].includes(points[node ?? ''] ?? '');
  // A task holds up completion when it is not over and its point can still be reached. A blocked
  // task on a skipped point does not, as the board went another way.
  const isOpen = currentTasks(store, workflow.id).some(
    ({ status, workflow_node_id: node }) => !OVER.has(status) && !isPassedOver(node),
  );
  // Completing a second time is refused under the same message, which keeps the first completion
  // time and person.
  if (workflow.completed_at !== null || isOpen) throw refuse.state('workflow_has_open_tasks');
  return store.save('workflows', { id: workflow.id, completed_at: at, completed_by: caller.id });
}

/** The columns that a command on a workflow answers. */
const COMMAND_COLUMNS = [
  'archived_at',
  'archived_by',
  'completed_at',
  'completed_by',
  'created_at',
  'description',
  'graph_revision',
  'id',
  'organization_id',
  'revision',
  'source_content_hash',
  'source_library_branch_id',
  'source_lineage_root_id',
  'source_revision',
  'title',
  'updated_at',
] as const satisfies readonly (keyof WorkflowRow)[];

export const WORKFLOW_PROCEDURES = {
  load_workflow_aggregate: procedure(
    { p_organization_id: uuid, p_workflow_id: uuid },
    (context, { p_organization_id: organizationId, p_workflow_id: id }) => {
      const { store } = context;
      // A workflow that cannot be found answers null, so a client can treat it as gone without
      // handling an error.
      const workflow = findWorkflow(context, organizationId, id);
      return workflow
        ? {
            memberships: store.list('workflow_members', { workflow_id: id }).slice(0, MAX_ROWS),
            tasks: store.list('tasks', { workflow_id: id }).slice(0, MAX_ROWS),
            workflow,
          }
        : null;
    },
  ),

  list_workflow_summaries: procedure(page, (context, input) => listSummaries(context, input, null)),
  list_workflow_summaries_v2: procedure({ ...page, p_project_id: uuid }, (context, input) =>
    listSummaries(context, input, input.p_project_id),
  ),

  load_workflow_list_tasks: procedure(
    { p_organization_id: uuid, p_workflow_id: uuid },
    (context, { p_organization_id: organizationId, p_workflow_id: id }) => {
      // This list holds the current tasks, while the aggregate above takes the stored tasks of the
      // workflow as they are.
      const workflow = findWorkflow(context, organizationId, id);
      return workflow
        ? {
            organization_id: organizationId,
            workflow_id: id,
            tasks: currentTasks(context.store, id).slice(0, MAX_ROWS),
          }
        : null;
    },
  ),

  change_workflow_lifecycle_v2: command(
    'command_key',
    {
      target_organization_id: uuid,
      target_workflow_id: uuid,
      expected_revision: revision,
      action: z.enum(['complete', 'archive', 'restore']),
      command_key: uuid,
    },
    (context, input) => {
      const { target_workflow_id: id, target_organization_id: organizationId } = input;
      const workflow = ledWorkflow(context, id, input.expected_revision, organizationId);
      const changed = changeLifecycle(context, workflow, input.action);
      // The card is rewritten after the lifecycle has changed, so that it is built from the new
      // state.
      rewriteCard(context.store, id);
      return {
        id,
        revision: changed.revision,
        completedAt: changed.completed_at,
        archivedAt: changed.archived_at,
      };
    },
  ),

  replace_workflow_member_command_result: command(
    'command_key',
    {
      command_key: uuid,
      expected_revision: revision,
      member_role: z.enum(['manager', 'editor', 'collaborator', 'viewer']).nullable(),
      member_user_id: uuid,
      target_workflow_id: uuid,
    },
    (context, input) => {
      const { store } = context;
      const { target_workflow_id: id, member_user_id: userId, member_role: role } = input;
      // The input names no organization, so it is taken from the workflow once the caller's right
      // and the revision have been checked.
      const { organization_id: organizationId } = ledWorkflow(context, id, input.expected_revision);
      // A membership is stored under organization and user joined by a colon. A missing one and an
      // inactive one are refused alike.
      if (store.find('organization_members', `${organizationId}:${userId}`)?.status !== 'active') {
        throw refuse.argument('not_a_member');
      }
      setWorkflowRole(context, organizationId, id, userId, role);
      // The members are read after the change, so one check covers whatever way the last manager
      // could have been lost, including managers who lower their own role.
      if (!store.list('workflow_members', { workflow_id: id }).some((member) => member.role === 'manager')) {
        throw refuse.state('workflow_needs_manager');
      }
      // Roles are kept in workflow_members, so no column is named here; the saved row supplies the
      // revision and the columns for the reply.
      const workflow = store.save('workflows', { id });
      const value = {
        ...Object.fromEntries(COMMAND_COLUMNS.map((column) => [column, workflow[column]])),
        settings: workflow.settings ?? {},
        created_by: context.caller.id,
      };
      // As with reopening a task, the first answer says replayed: false and a repetition has the
      // flag turned to true.
      return { auditEventId: randomUUID(), replayed: false, revision: workflow.revision, value };
    },
    (reply) => ({ ...reply, replayed: true }),
  ),

  workflow_run_history: procedure(
    { target_organization_id: uuid, target_workflow_id: uuid, max_events: z.int().min(1).max(100) },
    (context, input) => {
      const workflow = findWorkflow(context, input.target_organization_id, input.target_workflow_id);
      // Unlike the loading procedures, the history treats a workflow that cannot be found as an
      // error.
      if (!workflow) throw refuse.notFound('workflow_not_found');
      return {
        workflowId: workflow.id,
        title: workflow.title,
        events: historyOf(context, workflow.id, input.max_events),
      };
    },
  ),
};
