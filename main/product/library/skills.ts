/*
 * Imports, creates, opens and edits skills, and answers each command with the resulting Library
 * item. Importing and creating share one publishing path: prepare the award, publish, grant the
 * award, then read the branch back from the cloud. Opening and editing share one entry, which
 * reads the branch and works out the member's rights before the editor is called. An edit names
 * the revision and content hash it was based on, and a stale one is refused. No skill is kept
 * between calls.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { PRODUCT_DATA_UNAVAILABLE } from '../../contracts/product/messages.ts';
import type { LibraryBranchView } from '../../contracts/product-api/library/branches.ts';
import type { CreateLibraryItem, LibraryCommand } from '../../contracts/product-api/library/commands.ts';
import { SKILL_IMPORT_CANCELLED } from '../../contracts/product/skill-messages.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import type { LibraryBranch } from '../../repositories/records.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { readableBranch } from './readable-branch.ts';
import { LibraryRights } from './rights.ts';
import type { PrepareSkillPublication, SkillEditor, SkillImporter } from './skill-packages.ts';
import type { CloudLibraryViewMapper } from './views.ts';

type NewSkill = Extract<CreateLibraryItem, { componentType: 'skill' }>;
type FileCommand = Extract<LibraryCommand, { kind: 'load_skill_package' | 'update_skill_file' }>;
type FileEdit = Extract<FileCommand, { kind: 'update_skill_file' }>;

interface SkillCommandOptions {
  readonly context: CloudProductContext;
  readonly cloud: Pick<LibraryRepository, 'loadBranch'>;
  readonly reads: CloudProductReads;
  readonly views: CloudLibraryViewMapper;
  readonly importer: SkillImporter;
  readonly editor: SkillEditor;
  readonly prepareSkillPublication: PrepareSkillPublication;
}

/**
 * What opening has already read, handed on so that the update checks and shows the same branch for
 * the same member.
 */
interface OpenSkill {
  readonly branch: LibraryBranch;
  readonly branches: ReadonlyMap<string, LibraryBranch>;
  readonly active: ActiveMember;
}

/** Skills are packages of files: they come from this computer, and are edited file by file. */
export class SkillCommands {
  readonly #options: SkillCommandOptions;
  readonly #rights: LibraryRights;

  constructor(options: SkillCommandOptions) {
    this.#options = options;
    this.#rights = new LibraryRights(options.context);
  }

  import(selectionId: string | undefined): Promise<LibraryBranchView> {
    return this.#publish(async ({ scope }, idempotencyKey) => {
      const skill = await this.#options.importer.importSkill(scope, undefined, idempotencyKey, selectionId);
      if (skill) return skill;
      // Throwing inside the callback ends the publishing path early: no award is granted and no
      // branch is read back.
      throw new ProductBoundaryError('unavailable', SKILL_IMPORT_CANCELLED);
    });
  }

  create({ title: name, description = '', instructions = '' }: NewSkill): Promise<LibraryBranchView> {
    return this.#publish(({ scope }, idempotencyKey) =>
      this.#options.importer.createSkill(scope, { name, description, instructions, idempotencyKey }),
    );
  }

  async open(command: FileCommand): Promise<LibraryBranchView> {
    const { context, reads, views, editor } = this.#options;
    const active = await context.active();
    const found = await reads.libraryBranch(command.branchId);
    const branch = readableBranch(found, active.organizationId, 'skill');
    const branches = await reads.libraryBranches(branch);
    const editable = this.#rights.may('edit', branch, active, branches);
    // A member without the right to edit can still open the skill, but their edit is refused here,
    // before the editor is called.
    if (command.kind === 'update_skill_file') {
      if (editable) return this.#update(command, { branch, branches, active });
      throw new ProductBoundaryError('forbidden', 'Fork this skill branch before editing it.');
    }
    const files = await editor.loadSkillPackage(versionOf(branch, active));
    return views.editableSkill(branch, active, branches, files, editable);
  }

  /**
   * Relies on the caller having checked the right to edit, and therefore passes true to the views
   * it builds.
   */
  async #update(
    { path, content, expectedBranchRevision, expectedBranchContentHash }: FileEdit,
    { branch, branches, active }: OpenSkill,
  ): Promise<LibraryBranchView> {
    const { views, editor } = this.#options;
    // Either difference is a conflict. If the edit was based on revision 1 and the branch now
    // stands at 2, it stops here instead of replacing newer content.
    if (branch.revision !== expectedBranchRevision || branch.contentHash !== expectedBranchContentHash) {
      throw new ProductBoundaryError('conflict', 'This skill changed. Reload it before saving.');
    }
    // Prepared before the edit goes out, but called only after a publication, so an edit that is
    // held back earns nothing.
    const award = this.#options.prepareSkillPublication(active.scope);
    const edit = { ...versionOf(branch, active), path, content: Buffer.from(content) };
    const edited = await editor.updateSkillFile(edit);
    // The files and diagnostics come from the attempted edit, while the branch is still the old
    // one, so the revision in the view does not move.
    if (!edited.published) return views.editableSkill(branch, active, branches, edited, true);
    award(edited.branchId);
    const published = await this.#committed(edited.branchId, active);
    const files = await editor.loadSkillPackage(versionOf(published, active));
    // A later entry wins in a Map, so the published branch replaces its older self while the
    // branches around it stay as they were read.
    const around = new Map([...branches, [published.id, published]]);
    return views.editableSkill(published, active, around, files, true);
  }

  /**
   * The callback does the one step in which importing and creating differ, using the idempotency
   * key it is given. If it throws, the award is never called.
   */
  async #publish(
    publish: (active: ActiveMember, idempotencyKey: string) => Promise<{ readonly branchId: string }>,
  ): Promise<LibraryBranchView> {
    const { context, views, prepareSkillPublication } = this.#options;
    const active = await context.active();
    const award = prepareSkillPublication(active.scope);
    const { branchId } = await publish(active, context.idempotencyKey());
    // Granted before the branch is read back, so a read that fails afterwards does not cost the
    // member the award.
    award(branchId);
    const branch = await this.#committed(branchId, active);
    const usages = await views.usage(active, branch.id);
    return views.branch(branch, active, { branches: new Map([[branch.id, branch]]), usages });
  }

  /**
   * The refresh comes first, then the branch is asked of the cloud repository rather than the
   * product reads. Finding none is an error, because the callers build their view from the new
   * revision and hash.
   */
  async #committed(branchId: string, { organizationId }: ActiveMember): Promise<LibraryBranch> {
    const { context, cloud } = this.#options;
    await context.refreshAfterMutation({ resource: 'library', id: branchId });
    const branch = await cloud.loadBranch(organizationId, branchId);
    if (branch) return branch;
    throw new ProductBoundaryError('unavailable', PRODUCT_DATA_UNAVAILABLE);
  }
}

/**
 * Turns the branch as it was read into the version the editor is told to expect.
 */
function versionOf({ id, revision, contentHash }: LibraryBranch, { scope }: ActiveMember) {
  return { scope, branchId: id, expectedBranchRevision: revision, expectedBranchContentHash: contentHash };
}
