/*
 * Answers questions about projects without changing anything: what a handover or an archive would
 * touch, who has linked the folder, why a role is refused and who can be given work. Where a
 * project is named, findProject comes first and refuses one that the caller cannot see, and the
 * later reads build on its result. Where a right is needed, assertMay follows before any details
 * are gathered. Names come from the profiles at the time of the call.
 */
import { z } from 'zod';
import { assertMember, procedure, uuid } from '../procedures/procedure.ts';
import { workOf } from './handover.ts';
import { WORKING_ROLES, membersOf, nameOf } from './people.ts';
import { assertMay, findProject, privateProjectOf, roleRefusal } from './rights.ts';
import { templatesIn } from './templates.ts';

export const PROJECT_PREVIEW_PROCEDURES = {
  project_handover_preview: procedure(
    { target_project_id: uuid, member_user_id: uuid },
    (context, { target_project_id: projectId, member_user_id: userId }) => {
      const project = findProject(context, projectId);
      // Members may look at their own work whatever their role, as they need to before leaving.
      // Somebody else's work takes the right 'members', which RIGHTS gives to managers alone.
      if (userId !== context.caller.id) assertMay(context, project, 'members');
      const { tasks, automations } = workOf(context, projectId, userId);
      // A task can be both owned and reviewed by the same person, so these are two flags. The
      // workflow title has three outcomes: null for a task outside any workflow, an empty string
      // when the workflow is not found, and otherwise its title.
      return {
        tasks: tasks.map((task) => ({
          id: task.id,
          title: task.title,
          status: task.status,
          workflowId: task.workflow_id,
          workflowTitle: task.workflow_id && (context.store.find('workflows', task.workflow_id)?.title ?? ''),
          owned: task.owner_id === userId,
          reviewing: task.reviewer_id === userId,
          archived: task.archived_at !== null,
        })),
        automations: automations.map(({ id, title, active }) => ({ id, title, active })),
      };
    },
  ),

  project_archive_preview: procedure({ target_project_id: uuid }, (context, input) => {
    const project = findProject(context, input.target_project_id);
    assertMay(context, project, 'archive');
    // The id is that of the library branch, not of the workflow template row. The owner falls back
    // to the project's creator just as in clearTemplates, so the preview names the person whose
    // Private project would receive the template.
    return {
      templates: templatesIn(context.store, project.id).map(({ branch, title }) => ({
        id: branch.id,
        title,
        ownerId: branch.owner_user_id ?? project.created_by,
        ownerName: nameOf(context, branch.owner_user_id ?? project.created_by),
      })),
    };
  }),

  list_project_workspace_links: procedure({ target_project_id: uuid }, (context, input) => {
    const { id } = findProject(context, input.target_project_id);
    // This query knows nothing of what the caller may see; it relies on findProject having let the
    // project through.
    const links = context.store.database.all<{ user_id: string; linked_at: string }>(
      'SELECT user_id, linked_at FROM project_folder_links WHERE project_id = :id',
      { id },
    );
    // Starts from the members, not from the links: a member without a link is listed with linkedAt
    // null, and a link left by somebody who is no longer a member drops out.
    return membersOf(context, id).map(({ user_id: userId, role }) => ({
      userId,
      role,
      name: nameOf(context, userId),
      linkedAt: links.find((link) => link.user_id === userId)?.linked_at ?? null,
    }));
  }),

  explain_project_role_refusal: procedure(
    { target_project_id: uuid, action: z.string().max(60) },
    (context, input) => roleRefusal(context, findProject(context, input.target_project_id), input.action),
  ),

  // Everybody here joined after projects had come.
  get_project_upgrade_report: procedure({ target_organization_id: uuid }, (context, input) => {
    assertMember(context, input.target_organization_id);
    return null;
  }),

  list_project_work_owners: procedure(
    { target_organization_id: uuid, target_project_id: uuid.optional() },
    (context, { target_organization_id: organizationId, target_project_id: asked }) => {
      assertMember(context, organizationId);
      const { store, caller } = context;
      // Without a project named, the caller's Private project is taken. Either way the id passes
      // through findProject.
      const { id } = findProject(context, asked ?? privateProjectOf(store, organizationId, caller.id) ?? '');
      const members = membersOf(context, id)
        .filter(({ role }) => WORKING_ROLES.has(role))
        .map(({ user_id: userId, role }) => ({
          userId,
          name: nameOf(context, userId),
          role,
          you: userId === caller.id,
        }));
      // The caller comes first, since true counts as 1: with only the right one being the caller,
      // 1 - 0 is positive and moves it ahead. The others follow by name.
      return {
        projectId: id,
        members: members.toSorted(
          (left, right) => Number(right.you) - Number(left.you) || left.name.localeCompare(right.name, 'en'),
        ),
      };
    },
  ),
};
