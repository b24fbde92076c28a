import { canDeleteLibraryBranch, canEditLibraryBranch } from '../../contracts/work-items/library.ts';
import { canPerformProjectAction } from '../../contracts/work-items/project-permissions.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import type { LibraryBranch } from '../../repositories/records.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';

const RULES = { edit: canEditLibraryBranch, delete: canDeleteLibraryBranch };
const COLLECTIONS = { task_template: 'task_templates', workflow_template: 'workflow_templates' } as const;

/** What a member may do with a Library item. A template filed in a shared project is in the hands of its managers. */
export class LibraryRights {
  readonly #context: CloudProductContext;

  constructor(context: CloudProductContext) {
    this.#context = context;
  }

  /** `branches` holds what the item lies in. The project is looked up unless it is known. */
  may(
    action: keyof typeof RULES,
    branch: LibraryBranch,
    { userId, membership }: ActiveMember,
    branches: ReadonlyMap<string, LibraryBranch>,
    projectId?: string | null,
  ): boolean {
    const actor = { actorUserId: userId, organizationMembership: membership };
    return this.#managedInProject(branch, projectId) ?? RULES[action](branch, actor, branches);
  }

  /** Null when no shared project has a say in it. */
  #managedInProject(branch: LibraryBranch, known?: string | null): boolean | null {
    if (branch.branchKind !== 'personal' || branch.componentType === 'skill') return null;
    const projectId = known === undefined ? this.#projectOf(branch.id, branch.componentType) : known;
    const project = projectId === null ? null : this.#context.knownProject(projectId);
    return project?.kind === 'shared'
      ? branch.deletedAt === null && canPerformProjectAction(project.role, 'templates')
      : null;
  }

  #projectOf(branchId: string, componentType: keyof typeof COLLECTIONS): string | null {
    try {
      const [record] = this.#context.pages.cacheLibraryContent(COLLECTIONS[componentType], [branchId]);
      const projectId = isPlainRecord(record?.payload) ? record.payload['project_id'] : null;
      return typeof projectId === 'string' ? projectId : null;
    } catch {
      // Without a readable local copy no project is known.
      return null;
    }
  }
}
