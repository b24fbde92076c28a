// What a received task, workflow or Library item needs, as far as its recipient may know, and setting that up.
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { fieldsOf, itemsOf, type PlainRecord } from '../../../main/contracts/values/records.ts';
import { sha256 } from '../../../main/support/digest.ts';
import { findWorkflow } from '../boards/items.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { type Branch, announce, contentOf, findBranch, stepContents } from '../library/branches.ts';
import { openOrAcceptedShare } from '../library/shares.ts';
import type { TaskRow } from '../store/collections.ts';
import { assertMember, type Context, command, procedure, uuid } from './procedure.ts';
import { findTask } from './task-access.ts';
import { changeTask } from './task-changes.ts';
import { resolveOffer, workspaceSelection } from './task-sharing.ts';

/**
 * The kind decides in which table the id is looked up, so an id means nothing without it.
 */
const target = {
  target_organization_id: uuid,
  target_kind: z.enum(['task', 'workflow', 'library_share', 'library_branch']),
  target_id: uuid,
};
type Target = z.output<z.ZodObject<typeof target>>;

/**
 * The common shape to which all four kinds are brought, so that the hash, the skills and the reply
 * are worked out in one way.
 */
interface Definition {
  readonly organizationId: string | null;
  readonly revision: number;
  readonly pending: boolean;
  readonly tasks: readonly {
    readonly id: string;
    readonly title: string;
    readonly configuration: PlainRecord | null;
    /** Only this member's own skills travel with the task. */
    readonly senderId: string | null;
  }[];
}

const ofTask = (task: TaskRow) => ({
  id: task.id,
  title: task.title,
  configuration: task.agent_configuration,
  // A task that a template gave straight to its owner was never offered.
  senderId: task.sharing_sender_id ?? task.created_by,
});

/**
 * A task template yields one task and any other branch one for each of its steps. All of them get
 * the same sender, whose skills may travel along.
 */
function templateTasks({ store }: Context, branch: Branch, senderId: string | null): Definition['tasks'] {
  const templates =
    branch.component_type === 'task_template'
      ? [contentOf(store, branch.id, 'task_template')]
      : [...stepContents(store, branch.id).values()];
  return templates.map(({ id, title, agent_configuration: configuration }) => ({
    id,
    title,
    configuration,
    senderId,
  }));
}

function findDefinition(
  context: Context,
  { target_organization_id: organizationId, target_kind: kind, target_id: id }: Target,
): Definition {
  switch (kind) {
    case 'task': {
      const task = findTask(context, id);
      // Pending holds only for the recipient of an open offer. The sender, looking at the same
      // task, gets false.
      const pending = task.assignment_status === 'pending' && task.sharing_recipient_id === context.caller.id;
      return {
        organizationId: task.organization_id,
        revision: task.revision,
        pending,
        tasks: [ofTask(task)],
      };
    }
    case 'workflow': {
      const workflow = findWorkflow(context, organizationId, id);
      if (!workflow) throw refuse.notFound('workflow_not_found');
      // Only the caller's own tasks count, and of those only the ones that no later task has
      // replaced.
      const tasks = context.store
        .list('tasks', { workflow_id: id })
        .filter((task) => task.owner_id === context.caller.id && task.superseded_by_task_id === null);
      return { organizationId, revision: workflow.revision, pending: false, tasks: tasks.map(ofTask) };
    }
    case 'library_share': {
      // The sender is whoever shared the item, which need not be the owner of the branch. Only
      // skills that the sender owns will travel.
      const { share, branch } = openOrAcceptedShare(context, id);
      const tasks = templateTasks(context, branch, share.shared_by_user_id);
      return {
        organizationId: share.organization_id,
        revision: share.revision,
        pending: share.status === 'pending',
        tasks,
      };
    }
    case 'library_branch': {
      const branch = findBranch(context, id);
      const tasks = templateTasks(context, branch, branch.owner_user_id);
      return { organizationId: branch.organization_id, revision: branch.revision, pending: false, tasks };
    }
  }
}

/** The skills that the definition pins, and that its sender is entitled to pass on. */
function travellingSkills({ store }: Context, { organizationId, tasks }: Definition): Branch[] {
  // The same skill appears twice if two tasks pin it. That does no harm, as grant does nothing
  // once a share is there.
  return tasks.flatMap(({ configuration, senderId }) =>
    itemsOf(configuration?.['skill_references']).flatMap((pin) => {
      // A pin is loosely typed data, so a missing id becomes a text that matches no branch and the
      // pin is passed over, not refused.
      const branch = store.find('library_branches', String(fieldsOf(pin)['library_branch_id']));
      const isSkill =
        branch?.component_type === 'skill' &&
        branch.deleted_at === null &&
        branch.organization_id === organizationId;
      // A pin that fails a test is left out without an error. With no known sender, nothing
      // travels.
      return isSkill && senderId !== null && branch.owner_user_id === senderId ? [branch] : [];
    }),
  );
}

/**
 * Both procedures go through here, so the hash that a recipient was shown and the one checked at
 * installation are built alike.
 */
function describe(context: Context, input: Target) {
  const { target_organization_id: organizationId, target_kind: kind, target_id: id } = input;
  assertMember(context, organizationId);
  const definition = findDefinition(context, input);
  // A definition without an organization passes for whichever one the member asked about; one from
  // another organization is reported as not found.
  if ((definition.organizationId ?? organizationId) !== organizationId)
    throw refuse.notFound('definition_not_found');
  // The sender is dropped here, so it is neither in the reply nor in the hash.
  const tasks = definition.tasks.map(({ senderId: _sender, ...task }) => task);
  const skills = travellingSkills(context, definition);
  const labels = skills.map((skill) => [skill.id, contentOf(context.store, skill.id, 'skill').display_name]);
  const { revision, pending } = definition;
  // A setup's key follows from the hash, so the hash changes whenever the same setup is needed once more.
  const losses = skills.map(({ id: skillId }) => {
    // Counts how often the caller has lost this skill. The count goes up by one with each further
    // revoked share, say from 0 to 1, and that alone gives a new hash.
    const revoked = { branch_id: skillId, recipient_user_id: context.caller.id, status: 'revoked' };
    return [skillId, context.store.list('library_shares', revoked).length];
  });
  // The revision counts only while the offer is open. A pending task at revision 3 hashes [tasks,
  // 3, losses], and once accepted [tasks, false, losses]. The order of tasks and skills counts as
  // well, since the JSON text is what is hashed.
  const hash = sha256(JSON.stringify([tasks, pending && revision, losses]));
  return {
    skills,
    source: {
      organization_id: organizationId,
      kind,
      id,
      hash,
      revision,
      pending,
      tasks,
      skill_labels: Object.fromEntries(labels) as PlainRecord,
    },
  };
}

/**
 * Gives the caller an accepted share at once, with no offer to answer.
 */
function grant({ store, caller, clock }: Context, skill: Branch): void {
  const share = { branch_id: skill.id, recipient_user_id: caller.id, status: 'accepted' };
  // Owners need no share, and one accepted share is enough, so a repeated call adds nothing.
  if (skill.owner_user_id === caller.id || store.list('library_shares', share).length > 0) return;
  store.save('library_shares', {
    ...share,
    id: randomUUID(),
    organization_id: skill.organization_id,
    shared_by_user_id: skill.owner_user_id ?? '',
    shared_title: contentOf(store, skill.id, 'skill').display_name,
    shared_component_type: 'skill',
    accepted_at: timestamp(clock.now()),
  });
  announce(store, skill.id);
}

function storeFolder(
  context: Context,
  task: TaskRow,
  workspace: z.output<typeof workspaceSelection> | undefined,
): void {
  const stored = fieldsOf(task.agent_configuration?.['workspace']);
  // Compares only the fields of the choice, so further stored fields don't matter. No choice, an
  // empty one or one already stored ends here, before ownership is looked at.
  if (!workspace || Object.entries(workspace).every(([field, value]) => stored[field] === value)) return;
  if (task.owner_id !== context.caller.id) throw refuse.notAllowed('task_not_owned');
  // The chosen workspace replaces the stored one whole, while the rest of the agent configuration
  // is kept.
  changeTask(context, task, { agent_configuration: { ...task.agent_configuration, workspace } });
}

export const DEPENDENCY_PROCEDURES = {
  received_dependency_source: procedure(target, (context, input) => describe(context, input).source),

  install_received_dependencies: command(
    'command_key',
    {
      ...target,
      expected_hash: z.string(),
      workspace_choices: z.record(uuid, workspaceSelection),
      command_key: z.string().min(8),
    },
    (context, input) => {
      const { source, skills } = describe(context, input);
      // The recipient agreed to what an earlier read showed. If the tasks, the open offer or the
      // losses have changed since, nothing is set up and the source must be read again.
      if (source.hash !== input.expected_hash) throw refuse.stale();
      for (const skill of skills) grant(context, skill);
      if (source.kind === 'task' && source.pending)
        resolveOffer(context, findTask(context, source.id), 'accept');
      // A template stays its owner's, so only live tasks take the recipient's folders.
      if (source.kind === 'task' || source.kind === 'workflow') {
        // Each task is read again, because accepting the offer above may have changed its row. A
        // task without a choice passes through unchanged.
        for (const { id } of source.tasks)
          storeFolder(context, findTask(context, id), input.workspace_choices[id]);
      }
      // Described afresh, since the steps above can change the hash: the offer is closed and
      // folders are part of the configuration.
      return describe(context, input).source;
    },
  ),
};
