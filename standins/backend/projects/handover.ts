/*
 * Passes on what a member owns when they stop working in a project, and adjusts their part in its
 * items. workOf gathers their tasks and automations, and handOver gives each to somebody who works
 * there. For somebody who leaves, removeMember must come after that, since it deletes what is
 * still theirs; somebody who stays goes through followRole. Both rely on setRoleInItems, which
 * gives an item it changes to the successor when no manager would be left.
 */
import { z } from 'zod';
import { approvalAfterChange } from '../automations/state.ts';
import { admitPeople, setWorkflowRole } from '../boards/access.ts';
import { refuse } from '../http/errors.ts';
import { type Context, uuid } from '../procedures/procedure.ts';
import { changeTask } from '../procedures/task-changes.ts';
import type { Role, TaskRow } from '../store/collections.ts';
import { read } from '../store/rows.ts';
import { WORKING_ROLES, membersOf } from './people.ts';
import type { Project } from './rights.ts';

/**
 * Null means no instructions, which is enough for a member who owns and reviews nothing.
 */
export const handoverInput = z
  .strictObject({
    defaultRecipientId: uuid.nullable(),
    assignments: z
      .array(z.strictObject({ kind: z.enum(['task', 'automation']), id: uuid, recipientId: uuid }))
      .max(2000),
  })
  .nullable();
type Handover = z.output<typeof handoverInput>;

/** What a member owns or reviews in a project, closed and archived work included: it shows to its owner alone. */
export function workOf({ store }: Pick<Context, 'store'>, projectId: string, userId: string) {
  // A task belongs to the project directly or through its workflow, hence the two conditions. A
  // task without a reviewer still matches by its owner, as a NULL in the IN list does not hide a
  // match. The id settles the order of equal times, and at most 5000 tasks come back.
  const tasks = store.database.all<{ payload: string }>(
    `SELECT payload FROM records task WHERE collection = 'tasks' AND :userId IN (
       payload ->> '$.owner_id', payload ->> '$.reviewer_id')
     AND (project_id = :projectId OR workflow_id IN (
       SELECT id FROM records WHERE collection = 'workflows' AND project_id = :projectId))
     ORDER BY updated_at, id LIMIT 5000`,
    { projectId, userId },
  );
  const automations = store.list('template_automations', { project_id: projectId, owner_id: userId });
  return {
    tasks: tasks.map(({ payload }) => read<'tasks'>(payload)),
    // A copy goes with its owner.
    automations: automations.filter(({ copy_of: original }) => original === null),
  };
}

/** Gives away all that a member owns or reviews in a project. Nothing may be left without somebody who works in it. */
export function handOver(context: Context, project: Project, userId: string, handover: Handover): void {
  const { tasks, automations } = workOf(context, project.id, userId);
  const recipients = new Set(
    membersOf(context, project.id)
      .filter(({ user_id: id, role }) => id !== userId && WORKING_ROLES.has(role))
      .map(({ user_id: id }) => id),
  );
  // Keyed by kind and id together, so a task and an automation cannot be confused. If an item is
  // listed twice, the later entry wins; a null handover gives an empty map.
  const assigned = new Map(
    handover?.assignments.map(({ kind, id, recipientId }) => [`${kind}:${id}`, recipientId]),
  );
  // An assignment of its own goes before the default. With default B and task T1 assigned to C, T1
  // goes to C and T2 to B. With neither, the handover is refused as incomplete.
  const recipientOf = (kind: 'task' | 'automation', id: string): string => {
    const recipient = assigned.get(`${kind}:${id}`) ?? handover?.defaultRecipientId;
    if (!recipient) throw refuse.state('project_handover_incomplete');
    if (!recipients.has(recipient)) throw refuse.argument('project_handover_recipient_invalid');
    return recipient;
  };
  for (const task of tasks) {
    const given = changeTask(context, task, giveTo(task, userId, recipientOf('task', task.id)));
    // Uses the task as changed, so that the new owner or reviewer is the one admitted to the
    // workflow.
    if (given.workflow_id !== null) admitPeople(context, project.organization_id, given.workflow_id, [given]);
  }
  for (const { id } of automations) {
    const runner = recipientOf('automation', id);
    // An approval belongs to a runner, so it is worked out again for the new one.
    const approval = approvalAfterChange(context.caller.id, runner);
    context.store.save('template_automations', { id, owner_id: runner, ...approval });
  }
}

function giveTo(task: TaskRow, from: string, to: string): Partial<TaskRow> {
  // A condition that fails spreads false, which adds nothing, so only the columns that held the
  // member change. Somebody who was both owner and reviewer is replaced in both by the same
  // recipient.
  return {
    ...(task.owner_id === from && { owner_id: to }),
    ...(task.reviewer_id === from && { reviewer_id: to }),
    // What the member offered to somebody is theirs no longer.
    ...(task.sharing_sender_id === from && {
      assignment_status: 'assigned',
      sharing_sender_id: null,
      sharing_recipient_id: null,
      status: task.status === 'sharing' ? 'not_started' : task.status,
    }),
  };
}

/** Takes somebody out of a project and of everything in it. `successor` keeps what needs a person. */
export function removeMember(context: Context, project: Project, userId: string, successor: string): void {
  const { store } = context;
  const { id: projectId } = project;
  // After handOver these are the member's copies, which are deleted and not passed on.
  for (const { id } of store.list('template_automations', { project_id: projectId, owner_id: userId })) {
    store.remove('template_automations', id);
  }
  setRoleInItems(context, project, userId, null, successor);
  for (const branch of store.list('library_branches', { project_id: projectId, owner_user_id: userId })) {
    store.save('library_branches', { id: branch.id, owner_user_id: successor });
  }
  store.remove('project_members', `${projectId}:${userId}`);
}

/** Whoever becomes a viewer of a project only looks on in its items as well, until they work in it again. */
export function followRole(
  context: Context,
  project: Project,
  userId: string,
  { before, next, successor }: { before: Role | undefined; next: Role; successor: string },
): void {
  // Other changes, such as editor to collaborator, leave the items alone. On the way back from
  // viewer, only the items where they are a viewer take the new role: a board's former manager who
  // returns as editor becomes editor there.
  if (next === 'viewer') setRoleInItems(context, project, userId, next, successor);
  else if (before === 'viewer') setRoleInItems(context, project, userId, next, successor, 'viewer');
}

/** Changes somebody's part in all items and boards of a project, or only `from` one role. `successor` leads what they led. */
function setRoleInItems(
  context: Context,
  { id: projectId, organization_id: organizationId }: Project,
  userId: string,
  role: Role | null,
  successor: string,
  from?: Role,
): void {
  const { store } = context;
  const changed = (members: Readonly<Record<string, Role>>): Readonly<Record<string, Role>> | null => {
    const { [userId]: before, ...others } = members;
    // Null means nothing to write: the person is not in the item, has the role already, or holds
    // another role than the one in `from`.
    if (!before || before === role || (from && before !== from)) return null;
    const isLed = role === 'manager' || Object.values(others).includes('manager');
    // The successor comes last, so their entry replaces a lower role they had. Removing A from {
    // A: manager, B: viewer } with successor M gives { B: viewer, M: manager }; if B were a
    // manager, M would not be added.
    return { ...others, ...(role && { [userId]: role }), ...(!isLed && { [successor]: 'manager' }) };
  };
  for (const { id } of store.list('workflows', { project_id: projectId })) {
    const rows = store.list('workflow_members', { workflow_id: id });
    const members = changed(Object.fromEntries(rows.map((member) => [member.user_id, member.role])));
    if (!members) continue;
    // Only these two can differ from the stored rows, and only a real difference is written. A
    // person missing from the new members is passed as null.
    for (const person of [userId, successor]) {
      const known = rows.find((member) => member.user_id === person)?.role;
      if (members[person] !== known)
        setWorkflowRole(context, organizationId, id, person, members[person] ?? null);
    }
  }
  for (const { id } of store.list('library_branches', { project_id: projectId })) {
    // A board keeps its members in one value, so it is saved whole. Without a board the empty
    // object makes `changed` return null, and none is created.
    const members = changed(store.find('workflow_boards', id)?.members ?? {});
    if (members) store.save('workflow_boards', { branch_id: id, members });
  }
}
