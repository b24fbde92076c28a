import { z } from 'zod';
import { approvalAfterChange } from '../automations/state.ts';
import { admitPeople, setWorkflowRole } from '../boards/access.ts';
import { refuse } from '../http/errors.ts';
import { type Context, uuid } from '../procedures/procedure.ts';
import { changeTask } from '../procedures/task-changes.ts';
import type { RowOf, TaskRow } from '../store/collections.ts';
import { read } from '../store/rows.ts';
import { WORKING_ROLES, membersOf } from './people.ts';
import type { Project } from './rights.ts';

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
  const assigned = new Map(
    handover?.assignments.map(({ kind, id, recipientId }) => [`${kind}:${id}`, recipientId]),
  );
  const recipientOf = (kind: 'task' | 'automation', id: string): string => {
    const recipient = assigned.get(`${kind}:${id}`) ?? handover?.defaultRecipientId;
    if (!recipient) throw refuse.state('project_handover_incomplete');
    if (!recipients.has(recipient)) throw refuse.argument('project_handover_recipient_invalid');
    return recipient;
  };
  for (const task of tasks) {
    const given = changeTask(context, task, giveTo(task, userId, recipientOf('task', task.id)));
    if (given.workflow_id !== null) admitPeople(context, project.organization_id, given.workflow_id, [given]);
  }
  for (const { id } of automations) {
    const runner = recipientOf('automation', id);
    const approval = approvalAfterChange(context.caller.id, runner);
    context.store.save('template_automations', { id, owner_id: runner, ...approval });
  }
}

function giveTo(task: TaskRow, from: string, to: string): Partial<TaskRow> {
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
  const { id: projectId, organization_id: organizationId } = project;
  for (const { id } of store.list('template_automations', { project_id: projectId, owner_id: userId })) {
    store.remove('template_automations', id);
  }
  for (const { id } of store.list('workflows', { project_id: projectId })) {
    const members = store.list('workflow_members', { workflow_id: id });
    if (!members.some((member) => member.user_id === userId)) continue;
    setWorkflowRole(context, organizationId, id, userId, null);
    if (!members.some((member) => member.user_id !== userId && member.role === 'manager')) {
      setWorkflowRole(context, organizationId, id, successor, 'manager');
    }
  }
  for (const branch of store.list('library_branches', { project_id: projectId })) {
    leaveBoard(context, branch.id, userId, successor);
    if (branch.owner_user_id !== userId) continue;
    store.save('library_branches', { id: branch.id, owner_user_id: successor });
  }
  store.remove('project_members', `${projectId}:${userId}`);
}

function leaveBoard({ store }: Context, branchId: string, userId: string, successor: string): void {
  const board: RowOf<'workflow_boards'> | undefined = store.find('workflow_boards', branchId);
  if (!board?.members[userId]) return;
  const { [userId]: _left, ...members } = board.members;
  const isLed = Object.values(members).includes('manager');
  store.save('workflow_boards', {
    branch_id: branchId,
    members: isLed ? members : { ...members, [successor]: 'manager' },
  });
}
