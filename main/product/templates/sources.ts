/*
 * Loads a template together with its Library branch and decides whether the pair may be shown,
 * changed or used. TemplateSources reads the branch first, checks that it is readable, then loads
 * the template by branch id and makes sure that the member is still the same. The two template
 * kinds are plain objects that supply the loader and the conflict message, so one generic path
 * serves both. Showing insists on agreeing rows and tries again, while current leaves the
 * comparison of versions to its callers. The assertions at the end are shared with the code that
 * saves and materializes.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { PRODUCT_DATA_UNAVAILABLE } from '../../contracts/product/messages.ts';
import { isSameVersion } from '../../contracts/templates/version.ts';
import {
  libraryBranchFromCache,
  workflowTemplateFromCache,
  type StoredWorkflowTemplate,
} from '../../local-data/records.ts';
import type {
  LibraryBranch,
  LibraryRepository,
  TaskTemplate,
  WorkflowTemplate,
} from '../../repositories/library.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { assertReadableDefinitionBranch, readableBranch } from '../library/readable-branch.ts';
import { LibraryRights } from '../library/rights.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';

/**
 * Counts the first try as well, so a pair that disagrees is read once more and then given up.
 */
const MAX_ATTEMPTS = 2;

export interface TemplateSource<Template> {
  readonly branch: LibraryBranch;
  readonly template: Template;
}

/** One kind of template: how it is found, and what the member is told when it has moved on. */
interface TemplateKind<Template> {
  readonly componentType: 'task_template' | 'workflow_template';
  /**
   * Null means that the branch has no template to load. Showing a template reports that as
   * unavailable data, while changing or using one reports a conflict.
   */
  readonly load: (
    cloud: LibraryRepository,
    organizationId: string,
    branchId: string,
  ) => Promise<Template | null>;
  readonly changed: string;
}

export const TASK_TEMPLATE: TemplateKind<TaskTemplate> = {
  componentType: 'task_template',
  load: (cloud, ...branch) => cloud.loadTaskTemplateByBranch(...branch),
  changed: 'This task template changed. Reload it.',
};
export const WORKFLOW_TEMPLATE: TemplateKind<WorkflowTemplate> = {
  componentType: 'workflow_template',
  load: (cloud, ...branch) => cloud.loadWorkflowTemplateByBranch(...branch),
  changed: 'This workflow template changed. Reload it.',
};

type Version = Pick<LibraryBranch, 'revision' | 'contentHash'>;

/** Reads templates from the cloud. A template and its Library branch are two rows, which count only while they agree. */
export class TemplateSources {
  readonly #context: CloudProductContext;
  readonly #cloud: LibraryRepository;
  readonly #reads: CloudProductReads;
  readonly #rights: LibraryRights;

  constructor(context: CloudProductContext, cloud: LibraryRepository, reads: CloudProductReads) {
    this.#context = context;
    this.#cloud = cloud;
    this.#reads = reads;
    this.#rights = new LibraryRights(context);
  }

  /** For showing a template. Somebody may save it between the two reads, so they are tried twice. */
  async consistent<Template extends TaskTemplate | WorkflowTemplate>(
    kind: TemplateKind<Template>,
    branchId: string,
    active: ActiveMember,
  ): Promise<TemplateSource<Template>> {
    // Each attempt reads both rows afresh. If the branch is read at 4 and the template, saved in
    // between, at 5, the pair is dropped; the next attempt can find both at 5. Keeping the old
    // branch would make it fail again.
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
      const branch = await this.branch(kind, branchId, active);
      const template = await kind.load(this.#cloud, active.organizationId, branchId);
      if (!template) throw new ProductBoundaryError('unavailable', PRODUCT_DATA_UNAVAILABLE);
      // The member can change while the reads are awaited. This check stands before the return, so
      // rows read for one member are not handed to another.
      await this.#context.assertSameMember(active);
      // A template that names another branch is no matter of timing, so there is no second
      // attempt, unlike with differing versions.
      if (template.libraryBranchId !== branch.id) break;
      if (isSameVersion(branch, template)) return { branch, template };
    }
    throw inconsistentLineage(true);
  }

  /** For changing or using the template that the member has seen. */
  async current<Template extends TaskTemplate | WorkflowTemplate>(
    kind: TemplateKind<Template>,
    { branchId, templateId }: { readonly branchId: string; readonly templateId: string },
    active: ActiveMember,
    assertUsable?: (branch: LibraryBranch) => void,
  ): Promise<TemplateSource<Template>> {
    const branch = await this.branch(kind, branchId, active);
    // Runs between the two reads, so an unusable branch is refused without loading its template.
    assertUsable?.(branch);
    // The pair may disagree in version here. Callers have to compare it with what the member saw,
    // as assertSeen does for materialization and the save methods do for drafts.
    return { branch, template: await this.template(kind, { branchId, templateId }, active) };
  }

  async template<Template extends TaskTemplate | WorkflowTemplate>(
    kind: TemplateKind<Template>,
    { branchId, templateId }: { readonly branchId: string; readonly templateId: string },
    active: ActiveMember,
  ): Promise<Template> {
    const template = await kind.load(this.#cloud, active.organizationId, branchId);
    await this.#context.assertSameMember(active);
    // Covers a missing template too: null gives undefined, which differs from the expected id. A
    // branch that now holds another template is a conflict as well, since the member's view
    // belongs to the old one.
    if (template?.id !== templateId) throw templateConflict(kind.changed);
    return template;
  }

  /** What the local copy has of a workflow template, for a member whose cloud is out of reach. */
  saved(branchId: string, { organizationId }: ActiveMember): TemplateSource<StoredWorkflowTemplate> | null {
    const { pages } = this.#context;
    try {
      // Both parts have to be in the cache, and they must agree in version as cloud rows do. Half
      // a pair, or one at 4 and 5, counts as no copy at all.
      const row = pages.cacheRecord('library_branches', branchId);
      const content = pages.cacheWorkflowTemplate(branchId);
      if (!row || !content) return null;
      // The cached branch goes through the same readability check as one from the cloud. An error
      // thrown here ends in the catch below and so also gives null.
      const branch = readableBranch(libraryBranchFromCache(row), organizationId, 'workflow_template');
      const template = workflowTemplateFromCache(content);
      return isSameVersion(branch, template) ? { branch, template } : null;
    } catch {
      // What the member has typed opens without it.
      return null;
    }
  }

  async mayEdit(branch: LibraryBranch, active: ActiveMember): Promise<boolean> {
    return this.#rights.may('edit', branch, active, await this.#reads.libraryBranches(branch));
  }

  async assertEditable(branch: LibraryBranch, active: ActiveMember): Promise<void> {
    if (await this.mayEdit(branch, active)) return;
    throw new ProductBoundaryError('forbidden', 'Fork this library branch before editing it.');
  }

  async branch(
    { componentType }: Pick<TemplateKind<unknown>, 'componentType'>,
    branchId: string,
    { organizationId }: ActiveMember,
  ): Promise<LibraryBranch> {
    // The result goes on unchecked, null included, since readableBranch decides what is returned
    // or refused. The organization and the kind are passed along for that decision.
    const branch = await this.#cloud.loadBranch(organizationId, branchId);
    return readableBranch(branch, organizationId, componentType);
  }
}

/** The task template that the member picked, in the version that they saw. */
export async function resolveTaskTemplatePin(
  cloud: Pick<LibraryRepository, 'loadBranch' | 'loadTaskTemplateByBranch'>,
  organizationId: string,
  pin: Version & { readonly branchId: string },
): Promise<TaskTemplate> {
  const branch = await cloud.loadBranch(organizationId, pin.branchId);
  assertReadableDefinitionBranch(branch, organizationId, 'task_template');
  assertStandalone(branch);
  // The template is loaded only if the branch is still at the pinned version. With a pin at 3 and
  // a branch at 4 it stays null, and the function ends in the conflict below.
  const template = isSameVersion(branch, pin)
    ? await cloud.loadTaskTemplateByBranch(organizationId, branch.id)
    : null;
  // The template is a second read and may be newer than the branch, so its version is compared
  // again. Its branch and organization must match as well, or the pin would resolve to something
  // the member did not pick.
  if (
    template?.libraryBranchId === branch.id &&
    template.organizationId === branch.organizationId &&
    isSameVersion(template, branch)
  ) {
    return template;
  }
  throw templateConflict(TASK_TEMPLATE.changed);
}

/**
 * Meant for a pair already in hand. It cannot read again as consistent does, and its error is
 * marked as not retryable.
 */
export function assertConsistent({
  branch,
  template,
}: TemplateSource<TaskTemplate | WorkflowTemplate>): void {
  if (template.libraryBranchId !== branch.id || !isSameVersion(branch, template)) {
    throw inconsistentLineage(false);
  }
}

function inconsistentLineage(retryable: boolean): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', 'Template lineage data is inconsistent.', retryable);
}

export function templateConflict(message: string): ProductBoundaryError {
  return new ProductBoundaryError('conflict', message, true);
}

/** Such a template is a step of a workflow template, and used only through that. */
export function assertStandalone({ branchKind }: LibraryBranch): void {
  // Any branch kind other than 'workflow_scoped' passes.
  if (branchKind !== 'workflow_scoped') return;
  throw new ProductBoundaryError('forbidden', 'Use the containing workflow template instead.');
}
