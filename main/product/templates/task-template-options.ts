/*
 * Builds the choices of task templates that can be loaded into a task. The shared catalogue loader
 * brings branches and templates together, using the rules given here for what to offer and what
 * fits. The owners are then looked up in one call, and their names are put on the resulting
 * options.
 */
import type { TaskTemplateOption } from '../../contracts/product-api/tasks/queries.ts';
import { isSameVersion } from '../../contracts/templates/version.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { loadLibraryCatalogue } from '../library/catalogue.ts';
import { assertReadableDefinitionBranch } from '../library/readable-branch.ts';
import { unavailablePerson } from '../people/display-person.ts';

/** The templates that a task can be loaded from. */
export async function loadTaskTemplateOptions(
  { people }: Pick<CloudProductContext, 'people'>,
  cloud: Pick<LibraryRepository, 'listBranches' | 'loadTaskTemplatesByBranches'>,
  { organizationId }: ActiveMember,
): Promise<readonly TaskTemplateOption[]> {
  const templates = await loadLibraryCatalogue(cloud, organizationId, {
    componentType: 'task_template',
    label: 'Task template catalog',
    offers(branch) {
      // Deleted branches drop out before the assertion, so one of them cannot make the whole list
      // fail.
      if (branch.deletedAt !== null) return false;
      assertReadableDefinitionBranch(branch, organizationId, 'task_template');
      return branch.branchKind !== 'workflow_scoped';
    },
    load: (branchIds) => cloud.loadTaskTemplatesByBranches(organizationId, branchIds),
    // Organization and version must both agree before a template is paired with a branch.
    matches: (template, branch) =>
      template.organizationId === branch.organizationId && isSameVersion(template, branch),
  });
  // Templates without an owner add no id here. Two templates of one owner add that id twice.
  const owners = templates.map(({ detail }) => detail.ownerId).filter((id) => id !== null);
  const names = await people.loadPeople(organizationId, owners);
  // The owner's id is split off and does not reach the option. No owner gives an empty name, and
  // an id without a loaded person gives the name of the unavailable one.
  return templates.map(({ branch, detail: { ownerId, ...template } }) => ({
    templateId: template.id,
    branchId: branch.id,
    title: template.title,
    description: template.description,
    execution: template.executionType,
    priority: template.priority,
    revision: branch.revision,
    contentHash: branch.contentHash,
    ownerName: ownerId === null ? '' : (names.get(ownerId) ?? unavailablePerson(ownerId)).name,
  }));
}
