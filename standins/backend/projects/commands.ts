/*
 * Carries out the commands that change a project, from creating and editing it to archiving it or
 * moving part of it into a new one. Each command defined here goes through projectCommand: its run
 * function does the writes and returns only a project id, from which the answer is then read for
 * the caller. Commands on an existing project first look it up through a find function, most often
 * naming the right they need. Changes of membership meet in changeMember, whose steps depend on
 * their order.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { rewriteCard } from '../boards/progress.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { type Context, assertMember, command, uuid } from '../procedures/procedure.ts';
import { revision } from '../procedures/task-definition.ts';
import type { Role } from '../store/collections.ts';
import { PROJECT_AUTOMATION_PROCEDURES, copiesOf, settleCopies } from './automations.ts';
import { followRole, handOver, handoverInput, removeMember } from './handover.ts';
import { WORKING_ROLES, membersOf, projectReply, setRole } from './people.ts';
import { PROJECT_PREVIEW_PROCEDURES } from './previews.ts';
import { type Project, findProject, findSharedTarget, findTarget } from './rights.ts';
import { clearTemplates, fileTemplate, templatesIn } from './templates.ts';

const role = z.enum(['manager', 'editor', 'collaborator', 'viewer']);
const identifier = z.string().min(1).max(128);

/**
 * Spread into the commands that act on a revision the caller has seen.
 * share_project_folder_command does without it and so asks for no revision.
 */
const target = { target_project_id: uuid, expected_revision: revision, command_key: uuid };
/**
 * Names are trimmed before their length is checked, so one made of spaces alone is refused. An
 * icon is groups of lower-case letters and digits joined by single hyphens: "chart-2" passes,
 * "chart--2" and "-chart" do not. No field is optional, so an update sets all four.
 */
const settings = {
  project_name: z.string().trim().min(1).max(120),
  project_icon: z
    .string()
    .max(40)
    .regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/),
  project_memory: z.boolean(),
  project_brief: z.string().max(4000),
};
/**
 * Shared by creating a project and by moving things to a new one, as both hand their input to
 * begin.
 */
const beginning = {
  ...settings,
  project_workspace: z.strictObject({
    id: identifier,
    label: z.string().trim().min(1).max(240),
    owner_id: uuid,
    device_id: identifier,
    shared_id: identifier,
  }),
  project_members: z.array(z.strictObject({ userId: uuid, role })).max(200),
};
type Settings = z.output<z.ZodObject<typeof settings>>;
type Beginning = z.output<z.ZodObject<typeof beginning>>;

const columnsOf = (input: Settings) => ({
  name: input.project_name,
  icon: input.project_icon,
  memory_enabled: input.project_memory,
  brief: input.project_brief,
});

interface Answer {
  readonly project: ReturnType<typeof projectReply>;
  readonly replayed: boolean;
  /**
   * Made new for each run; a replayed answer keeps the id it already had.
   */
  readonly auditEventId: string;
}

/** Returns the project as it is for the member now, who may have lost it. */
function projectCommand<Shape extends z.core.$ZodLooseShape>(
  shape: Shape,
  run: (context: Context, input: z.output<z.ZodObject<Shape, z.core.$strict>>) => string,
) {
  // The inner call to run finishes before projectReply starts, so the reply shows the project
  // after the change. Whatever run returns must therefore be the id of the project to show.
  return command(
    'command_key',
    shape,
    (context, input): Answer => ({
      project: projectReply(context, run(context, input)),
      replayed: false,
      auditEventId: randomUUID(),
    }),
    (reply) => ({ ...reply, replayed: true }),
  );
}

function begin(context: Context, organizationId: string, input: Beginning): Project {
  const { store, caller } = context;
  const { project_workspace: workspace, project_members: members } = input;
  // The input names the owner of the folder itself, so it is held against the caller: nobody
  // starts a project on a folder given as somebody else's.
  if (workspace.owner_id !== caller.id) throw refuse.notAllowed('project_folder_owner_required');
  const project = store.save('projects', {
    ...columnsOf(input),
    id: randomUUID(),
    organization_id: organizationId,
    created_by: caller.id,
    workspace,
  });
  // The creator is manager whatever the list says. An entry for the caller is skipped below, so
  // listing them as viewer cannot take the role away again.
  setRole(context, project, caller.id, 'manager');
  for (const { userId, role: given } of members) {
    if (userId !== caller.id) setRole(context, project, userId, given);
  }
  recordFolder(context, project.id);
  return project;
}

function recordFolder({ store, caller, clock }: Context, projectId: string): void {
  // With OR IGNORE, SQLite skips a row that breaks a uniqueness constraint instead of failing the
  // command.
  store.database.run('INSERT OR IGNORE INTO project_folder_links VALUES (:projectId, :userId, :at)', {
    projectId,
    userId: caller.id,
    at: timestamp(clock.now()),
  });
}

/** The folder's shared identity is recorded once and never changes. */
function shareFolder(context: Context, project: Project, sharedId: string): string {
  const { workspace } = project;
  // A project without a workspace is refused here too, since undefined never equals the caller's
  // id.
  if (workspace?.['owner_id'] !== context.caller.id) throw refuse.notAllowed('project_folder_owner_required');
  const known = workspace['shared_id'];
  // Sending the same id again passes, so a repeated request does no harm; a different id is
  // refused as stale.
  if (known !== undefined && known !== sharedId) throw refuse.stale();
  context.store.save('projects', { id: project.id, workspace: { ...workspace, shared_id: sharedId } });
  recordFolder(context, project.id);
  return project.id;
}

type HandoverInput = z.output<typeof handoverInput>;

/** Changes somebody's role, or takes them out. Who no longer works in the project gives away what they own in it. */
function changeMember(
  context: Context,
  project: Project,
  userId: string,
  next: Role | null,
  handover: HandoverInput,
): string {
  // Leaves out the member being changed, who cannot count as the manager that remains. If A is the
  // only manager, making A an editor finds nobody here and is refused, while setting A to manager
  // again passes.
  const managers = membersOf(context, project.id).filter(
    (member) => member.role === 'manager' && member.user_id !== userId,
  );
  const [manager] = managers;
  if (!manager && next !== 'manager') throw refuse.state('project_requires_manager');
  // Has to come before removeMember, which deletes the automations that the member still owns.
  if (next === null || !WORKING_ROLES.has(next)) handOver(context, project, userId, handover);
  // The fallback is reached only when the next role is manager. setRoleInItems then counts each
  // item it changes as led and does not write the successor.
  const successor = manager?.user_id ?? '';
  if (next === null) removeMember(context, project, userId, successor);
  else {
    // Read before setRole overwrites it, because followRole has to know whether the member was a
    // viewer until now.
    const before = context.store.find('project_members', `${project.id}:${userId}`)?.role;
    setRole(context, project, userId, next);
    followRole(context, project, userId, { before, next, successor });
  }
  // Works from the membership as it now stands, so it follows the role change: a new working
  // member gets copies, and one who no longer works here loses them.
  settleCopies(context, project.id);
  context.store.save('projects', { id: project.id });
  return project.id;
}

function archive(context: Context, project: Project): string {
  const { store, clock, caller } = context;
  // Taken once, so all that this run archives carries the same time.
  const archived_at = timestamp(clock.now());
  for (const { id, archived_at: before } of store.list('workflows', { project_id: project.id })) {
    // Work archived earlier keeps its own time and person.
    if (before !== null) continue;
    store.save('workflows', { id, archived_at, archived_by: caller.id });
    rewriteCard(store, id);
  }
  for (const { id, archived_at: before } of store.list('tasks', { project_id: project.id })) {
    if (before === null) store.save('tasks', { id, archived_at });
  }
  // Originals and copies both carry the project_id, so this one pass removes both.
  for (const { id } of store.list('template_automations', { project_id: project.id })) {
    store.remove('template_automations', id);
  }
  // Nobody is in it any more, so nobody sees it.
  for (const { user_id: userId } of membersOf(context, project.id)) {
    store.remove('project_members', `${project.id}:${userId}`);
  }
  return project.id;
}

export const PROJECT_PROCEDURES = {
  ...PROJECT_PREVIEW_PROCEDURES,
  ...PROJECT_AUTOMATION_PROCEDURES,

  create_project_command: projectCommand(
    { ...beginning, target_organization_id: uuid, command_key: uuid },
    (context, input) => {
      assertMember(context, input.target_organization_id);
      return begin(context, input.target_organization_id, input).id;
    },
  ),

  update_project_command: projectCommand({ ...target, ...settings }, (context, input) => {
    const { id } = findSharedTarget(context, input, 'settings');
    return context.store.save('projects', { id, ...columnsOf(input) }).id;
  }),

  set_project_member_command: projectCommand(
    { ...target, member_user_id: uuid, member_role: role.nullable(), handover: handoverInput },
    (context, input) => {
      const { member_user_id: userId, member_role: next } = input;
      const project = findSharedTarget(context, input, 'members');
      const isMember = context.store.find('project_members', `${project.id}:${userId}`) !== undefined;
      // Only a removal needs an existing member. With a role given, a user who is not in the
      // project yet is added.
      if (next === null && !isMember) throw refuse.state('project_member_not_found');
      return changeMember(context, project, userId, next, input.handover);
    },
  ),

  leave_project_command: projectCommand({ ...target, handover: handoverInput }, (context, input) => {
    const project = findSharedTarget(context, input);
    // Leaving takes the same path as being removed, so the last manager is refused and owned work
    // needs a recipient.
    return changeMember(context, project, context.caller.id, null, input.handover);
  }),

  archive_project_command: projectCommand(
    { ...target, templates: z.enum(['move', 'delete']).optional() },
    (context, input) => {
      const project = findSharedTarget(context, input, 'archive');
      clearTemplates(context, project, input.templates);
      return archive(context, project);
    },
  ),

  share_project_folder_command: projectCommand(
    { target_project_id: uuid, command_key: uuid, shared_folder_id: identifier },
    (context, input) =>
      shareFolder(context, findProject(context, input.target_project_id), input.shared_folder_id),
  ),

  link_project_folder_command: projectCommand(
    { ...target, shared_folder_id: identifier },
    (context, input) => {
      const project = findSharedTarget(context, input);
      return shareFolder(context, project, input.shared_folder_id);
    },
  ),

  set_project_build_list_command: projectCommand(
    { ...target, workflow_families: z.array(uuid).max(10) },
    (context, input) => {
      const { store } = context;
      const { id } = findTarget(context, input, 'map');
      // Drops repeats and keeps the first of each: A, B, A becomes A, B. The limit of ten applies
      // to the list as sent, before this.
      const families = [...new Set(input.workflow_families)];
      const isTemplate = (family: string) =>
        store.list('library_branches', { lineage_root_id: family, component_type: 'workflow_template' })
          .length > 0;
      // An empty list passes, as every holds for no elements, and so clears the build list.
      if (!families.every(isTemplate)) throw refuse.argument('invalid_build_list');
      return store.save('projects', { id, build_workflow_families: families }).id;
    },
  ),

  move_to_new_project_command: projectCommand(
    {
      ...target,
      ...beginning,
      moved_templates: z.array(uuid).max(500),
      moved_automations: z.array(uuid).max(500),
    },
    (context, input) => {
      const { store } = context;
      const source = findTarget(context, input, 'move');
      const templates = templatesIn(store, source.id);
      const automations = store.list('template_automations', { project_id: source.id });
      // Everything named is looked up before the first write. An id that is no longer in the
      // source gives undefined, and a single one refuses the whole move.
      const moved = input.moved_templates.map((id) => templates.find(({ branch }) => branch.id === id));
      const runs = input.moved_automations.map((id) =>
        automations.find((automation) => automation.id === id),
      );
      if ([...moved, ...runs].includes(undefined)) throw refuse.stale('project_move_items_changed');
      // Has to come before roleOf is called, which looks for people among the members of the new
      // project.
      const project = begin(context, source.organization_id, input);
      const roleOf = (userId: string | null) =>
        store.find('project_members', `${project.id}:${userId}`)?.role;
      for (const template of moved) {
        if (!template) continue;
        // Any role in the new project is enough for the owner of a template; the owner of an
        // automation has to be manager or editor.
        if (!roleOf(template.branch.owner_user_id)) throw refuse.state('project_contributor_required');
        fileTemplate(store, template, project.id);
      }
      for (const automation of runs) {
        if (!automation) continue;
        const ownerRole = roleOf(automation.owner_id);
        if (ownerRole !== 'manager' && ownerRole !== 'editor') {
          throw refuse.state('automation_owner_requires_project_editor');
        }
        // Copies move with their original, or settleCopies would not find them under it in the new
        // project.
        for (const { id } of [automation, ...copiesOf(store, automation.id)])
          store.save('template_automations', { id, project_id: project.id });
      }
      settleCopies(context, source.id);
      // The copies that came along may not fit the new members. If A and B had copies and A and C
      // work here, A's stays, B's goes and C gets a new one.
      settleCopies(context, project.id);
      store.save('projects', { id: source.id });
      return project.id;
    },
  ),
};
