/*
 * Tasks change hands here in two steps. An offer stores the sender and recipient on the task and
 * sets it to 'sharing' with a pending assignment, while the owner stays the same; a later decision
 * settles it and, on acceptance, moves the ownership. The commands load the task and compare the
 * expected revision before they pass the row to offer or resolveOffer, which write through
 * changeTask. The ids stored with an offer are also what the list queries filter by and what
 * decides who may settle it.
 */
import { z } from 'zod';
import { stateAfterOffer } from '../boards/progress.ts';
import { admitPeople } from '../boards/access.ts';
import { refuse } from '../http/errors.ts';
import { readyToStart } from '../runs/starts.ts';
import type { RowOf, TaskRow } from '../store/collections.ts';
import { seen } from '../tables/sight.ts';
import { type Context, command, procedure, uuid } from './procedure.ts';
import { assertMay, assertRevision, findTask, projectForOwner } from './task-access.ts';
import { changeTask } from './task-changes.ts';
import { assertColleague, revision } from './task-definition.ts';

/** A folder as a task's agent configuration names it. */
export const workspaceSelection = z.strictObject({
  id: z.string(),
  label: z.string(),
  owner_id: z.string(),
  device_id: z.string(),
  shared_id: z.string().exactOptional(),
});

/**
 * The two after_ fields form one cursor, taken from the last row of the page before; both are null
 * for the first page.
 */
const page = {
  target_organization_id: uuid,
  share_direction: z.enum(['received', 'sent']),
  page_limit: z.int().min(1).max(200),
  after_updated_at: z.string().max(128).nullable(),
  after_id: uuid.nullable(),
};

function sharedTasks(
  { store, sight }: Context,
  input: z.output<z.ZodObject<typeof page>>,
  projectId: string | null,
): TaskRow[] {
  // The field name goes into the SQL text itself, which works because it is one of two literals
  // chosen here. The ids, the cursor and the limit are bound as parameters, and :member comes in
  // with the spread sight.
  const side = input.share_direction === 'received' ? 'sharing_recipient_id' : 'sharing_sender_id';
  // The pair (updated_at, id) is compared as a whole, time first and id second, in the same order
  // as the sorting. Tasks changed at the same moment are therefore neither repeated nor lost
  // between pages: after (T2, b) the row (T2, a) still follows, while (T2, c) was on the page
  // before.
  return store.database
    .all<{ payload: string }>(
      `SELECT payload FROM records WHERE collection = 'tasks' AND organization_id = :organizationId
       AND ${seen('tasks', 'records')} AND payload ->> '$.${side}' = :member
       AND (:projectId IS NULL OR project_id = :projectId)
       AND (:afterTime IS NULL OR (updated_at, id) < (:afterTime, :afterId))
       ORDER BY updated_at DESC, id DESC LIMIT :limit`,
      {
        ...sight,
        organizationId: input.target_organization_id,
        projectId,
        afterTime: input.after_updated_at,
        afterId: input.after_id,
        limit: input.page_limit,
      },
    )
    .map(({ payload }) => JSON.parse(payload) as TaskRow);
}

/**
 * Owner and project change together, since the project is worked out again for the person who
 * takes the task.
 */
function takenByCaller({ store, caller }: Context, task: TaskRow): Partial<TaskRow> {
  return { owner_id: caller.id, project_id: projectForOwner(store, task.project_id, caller.id) };
}

/** A task goes to somebody else as an offer; it stays with its sender until the other has accepted. */
function offer(context: Context, task: TaskRow, recipientId: string): TaskRow {
  assertColleague(context, task.organization_id, recipientId);
  // Naming the present owner writes nothing and answers the row as it was loaded.
  if (recipientId === task.owner_id) return task;
  // A caller who names themselves needs nobody's consent, so the task becomes theirs at once and
  // both sharing ids are cleared.
  if (recipientId === context.caller.id) {
    return changeTask(context, task, {
      ...takenByCaller(context, task),
      sharing_sender_id: null,
      sharing_recipient_id: null,
    });
  }
  // The change leaves owner_id out on purpose: until the offer is accepted, the recipient is known
  // by sharing_recipient_id alone.
  return changeTask(context, task, {
    status: 'sharing',
    assignment_status: 'pending',
    sharing_sender_id: context.caller.id,
    sharing_recipient_id: recipientId,
  });
}

/**
 * The assignment_status that each decision leaves behind; the keys also serve as the type of a
 * decision.
 */
const DECISIONS = { accept: 'assigned', decline: 'declined', cancel: 'cancelled' } as const;

export function resolveOffer(context: Context, task: TaskRow, decision: keyof typeof DECISIONS): TaskRow {
  // An offer can be settled once. After an acceptance the status is 'assigned', so a late cancel
  // ends here.
  if (task.assignment_status !== 'pending') throw refuse.state('share_not_pending');
  // Sender and owner can be two people, because the sender is whoever made the offer; either may
  // cancel. Accepting and declining belong to the recipient alone.
  const decides =
    decision === 'cancel'
      ? [task.sharing_sender_id, task.owner_id].includes(context.caller.id)
      : task.sharing_recipient_id === context.caller.id;
  if (!decides) throw refuse.notAllowed('share_decision_not_allowed');
  // The new owner of a workflow's task is admitted to that workflow before the task names them as
  // its owner.
  if (decision === 'accept' && task.workflow_id !== null) {
    admitPeople(context, task.organization_id, task.workflow_id, [
      { owner_id: context.caller.id, reviewer_id: null },
    ]);
  }
  // Whoever takes a task for their agent has it begin, as one of a workflow does by itself.
  const begins = decision === 'accept' && task.workflow_id === null;
  // The state is derived from the task as it was before the decision, and the later spreads win
  // over it. Declining a workflow's task takes stateAfterOffer, sets 'declined' and keeps the
  // owner, as spreading false adds no field.
  return changeTask(context, task, {
    ...(begins ? readyToStart : stateAfterOffer)(context.store, task),
    assignment_status: DECISIONS[decision],
    ...(decision === 'accept' && takenByCaller(context, task)),
  });
}

/** The members of the task's project, or all colleagues for a task that is nobody else's business yet. */
function eligibleMembers({ store }: Context, task: TaskRow) {
  const project = task.project_id === null ? undefined : store.find('projects', task.project_id);
  const active = store.list('organization_members', {
    organization_id: task.organization_id,
    status: 'active',
  });
  // Outside a shared project there are no project roles to read, so each active colleague counts
  // as an editor and may both own and review.
  const roles = new Map<string, RowOf<'project_members'>['role']>(
    project?.kind === 'shared'
      ? store.list('project_members', { project_id: project.id }).map(({ user_id: id, role }) => [id, role])
      : active.map(({ user_id: id }) => [id, 'editor']),
  );
  // Starting from the active colleagues drops a project member whose membership of the
  // organization is no longer active. A viewer stays in the list, with both permissions false.
  return active
    .filter(({ user_id: id }) => roles.has(id))
    .map(({ user_id: id }) => ({
      user_id: id,
      can_own_task: roles.get(id) !== 'viewer',
      can_review_task: roles.get(id) !== 'viewer',
    }));
}

export const TASK_SHARING_PROCEDURES = {
  reassign_task_command: command(
    'command_key',
    { command_key: uuid, expected_revision: revision, new_owner_id: uuid, target_task_id: uuid },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      assertMay(context, task, 'reassign');
      assertRevision(task, input.expected_revision);
      return offer(context, task, input.new_owner_id);
    },
  ),

  resolve_task_share: command(
    'command_key',
    {
      target_task_id: uuid,
      expected_revision: revision,
      decision: z.enum(['accept', 'decline', 'cancel']),
      command_key: uuid,
    },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      // No assertMay stands here, because resolveOffer checks the caller against the ids stored
      // with the offer.
      assertRevision(task, input.expected_revision);
      return resolveOffer(context, task, input.decision);
    },
  ),

  resolve_task_share_workspace: command(
    'command_key',
    {
      target_task_id: uuid,
      expected_revision: revision,
      decision: z.literal('accept'),
      workspace_choice: workspaceSelection.nullable(),
      command_key: uuid,
    },
    (context, { workspace_choice: workspace, ...input }) => {
      const task = findTask(context, input.target_task_id);
      assertRevision(task, input.expected_revision);
      // This comes before the offer is resolved, so a folder of somebody else refuses the
      // acceptance as well. Null passes and leaves the task without a folder.
      if (workspace && workspace.owner_id !== context.caller.id)
        throw refuse.notAllowed('workspace_not_owned');
      const accepted = resolveOffer(context, task, input.decision);
      // The second change builds on the accepted row, not on the one loaded above. The other
      // settings of the agent configuration are kept; where there was none, spreading null gives
      // an object with the workspace alone.
      return changeTask(context, accepted, {
        agent_configuration: { ...task.agent_configuration, workspace },
      });
    },
  ),

  eligible_task_share_members: procedure({ target_task_id: uuid }, (context, input) =>
    eligibleMembers(context, findTask(context, input.target_task_id)),
  ),

  list_shared_tasks: procedure(page, (context, input) => sharedTasks(context, input, null)),
  list_shared_tasks_v2: procedure({ ...page, target_project_id: uuid }, (context, input) =>
    sharedTasks(context, input, input.target_project_id),
  ),
};
