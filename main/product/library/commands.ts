/*
 * Carries out the commands that change Library items and their shares, and answers each with a
 * view of the result. The entry method resolves the active member once and passes it to the
 * handler for the command's kind. Handlers follow one pattern: read the source where there is one,
 * write to the cloud, refresh the local data, then map the outcome to a view. Deleting is the
 * exception, since it builds its view before the write.
 */
import { ProductBoundaryError, firstProductResult } from '../../contracts/product/boundary-error.ts';
import { PRODUCT_DATA_UNAVAILABLE } from '../../contracts/product/messages.ts';
import type { LibraryBranchView } from '../../contracts/product-api/library/branches.ts';
import type {
  CreateLibraryItem,
  LibraryCommand,
  LibraryMutationValue,
} from '../../contracts/product-api/library/commands.ts';
import type { LibraryShareView } from '../../contracts/product-api/library/shares.ts';
import type { LibraryBranch, LibraryRepository, LibraryShare } from '../../repositories/library.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { libraryAccessUnavailable } from './readable-branch.ts';
import { LibraryRights } from './rights.ts';
import type { CloudLibraryViewMapper } from './views.ts';

/**
 * Picks the command of one kind, so a handler sees just the fields which that kind has.
 */
type Of<Kind extends LibraryCommand['kind']> = Extract<LibraryCommand, { kind: Kind }>;
type NewTemplate = Exclude<CreateLibraryItem, { componentType: 'skill' }>;
type Change = Exclude<LibraryCommand, { kind: 'create' | 'load_skill_package' | 'update_skill_file' }>;

interface LibraryCommandOptions {
  readonly context: CloudProductContext;
  readonly cloud: LibraryRepository;
  readonly reads: CloudProductReads;
  readonly views: CloudLibraryViewMapper;
  readonly onRecurrencesChanged: () => void;
}

/** Everything that changes the Library but the files of skills. */
export class LibraryCommands {
  readonly #options: LibraryCommandOptions;
  readonly #rights: LibraryRights;

  constructor(options: LibraryCommandOptions) {
    this.#options = options;
    this.#rights = new LibraryRights(options.context);
  }

  async execute(command: Change | NewTemplate): Promise<LibraryMutationValue> {
    const { cloud, context } = this.#options;
    const active = await context.active();
    switch (command.kind) {
      case 'create':
        return this.#create(command, active);
      case 'share':
        return this.#share(command, active);
      case 'accept_share':
      case 'ignore_share':
        // Accepting and ignoring are one call that differs in a flag. The kind tells them apart,
        // so anything but 'accept_share' is sent as a refusal.
        return this.#answered(
          await cloud.respondToShare(command.shareId, command.kind === 'accept_share'),
          active,
        );
      case 'revoke_share':
        return this.#answered(await cloud.revokeShare(command.shareId, command.expectedRevision), active);
      case 'resolve_workflow_share': {
        // Takes the kind off, because the rest of the command is passed on as the resolution
        // itself.
        const { kind: _kind, ...resolution } = command;
        return this.#answered(await cloud.resolveWorkflowShare(resolution), active);
      }
      case 'delete':
        return this.#delete(command, active);
      case 'fork':
      case 'standardize':
        return this.#derive(command, active);
    }
  }

  async #create(command: NewTemplate, active: ActiveMember): Promise<LibraryBranchView> {
    const { cloud, context, views } = this.#options;
    const { organizationId } = active;
    // A caller that repeats a command under its own key lets the backend recognize the repeat.
    // Without one, each call gets a new key and counts as a new creation.
    const { title, description = '', idempotencyKey = context.idempotencyKey() } = command;
    const item = { organizationId, title, description, idempotencyKey };
    // A missing execution counts as 'user', and then any instructions sent along are replaced by
    // an empty text. Another execution keeps them. A workflow template starts without tasks.
    const { libraryBranchId: id } =
      command.componentType === 'workflow_template'
        ? await cloud.createWorkflowTemplate({
            ...item,
            ...(command.projectId !== undefined && { projectId: command.projectId }),
            definition: { schema_version: 1, settings: {}, tasks: [] },
          })
        : await cloud.createTaskTemplate({
            ...item,
            instructions: (command.execution ?? 'user') === 'user' ? '' : (command.instructions ?? ''),
            executionType: command.execution ?? 'user',
            priority: command.priority ?? 'medium',
            agentConfiguration: command.agentConfiguration ?? null,
            guideStorageReference: null,
          });
    await context.refreshAfterMutation({ resource: 'library', id });
    // Creating returns only an id, so the branch is read back for its view. If that read finds
    // nothing the command fails, although the item has already been created.
    const branch = await cloud.loadBranch(organizationId, id);
    if (!branch) throw new ProductBoundaryError('unavailable', PRODUCT_DATA_UNAVAILABLE);
    return views.branch(branch, active, { branches: new Map([[id, branch]]) });
  }

  async #share({ branchId, recipientUserId }: Of<'share'>, active: ActiveMember): Promise<LibraryShareView> {
    const { cloud, context } = this.#options;
    // One recipient is named per command, so the first share in the answer is the one to show.
    const shares = await cloud.shareBranch({
      branchId,
      recipientUserIds: [recipientUserId],
      expiresAt: null,
      idempotencyKey: context.idempotencyKey(),
    });
    const share = firstProductResult(shares);
    await context.refreshAfterMutation({ resource: 'share', id: share.id, revision: share.revision });
    return this.#shareView(share, active);
  }

  /** An answer changes what the member has, so the next list must already show it. */
  async #answered(share: LibraryShare, active: ActiveMember): Promise<LibraryShareView> {
    const receipt = { resource: 'share', id: share.id, revision: share.revision } as const;
    await this.#options.context.refreshAfterMutation(receipt, undefined, { awaitStore: true });
    return this.#shareView(share, active);
  }

  async #shareView(share: LibraryShare, active: ActiveMember): Promise<LibraryShareView> {
    return firstProductResult(await this.#options.views.shares(active, [share]));
  }

  async #delete(command: Of<'delete'>, active: ActiveMember): Promise<LibraryBranchView> {
    const { cloud, context, reads, views, onRecurrencesChanged } = this.#options;
    // Loaded afresh from the cloud, so the checks below run against its present state and not
    // against what the member's screen showed.
    const source = await this.#source(command.branchId, active);
    const branches = await reads.libraryBranches(source);
    // One that is gone may have gone by this very command, whose answer was lost: then the backend decides.
    if (source.deletedAt === null) {
      // Rights come before the revision, so a member who may not delete hears that, and not that
      // reloading would help.
      if (!this.#rights.may('delete', source, active, branches)) {
        throw new ProductBoundaryError('forbidden', 'You cannot delete this library item.');
      }
      // Refuses early when the member looked at an older state. The expected revision is sent with
      // the write as well, which covers a change made between this check and the write.
      if (source.revision !== command.expectedRevision) {
        const message = 'This library item changed. Reload it before deleting.';
        throw new ProductBoundaryError('conflict', message, true);
      }
    }
    // Its content can no longer be read once it is gone.
    const view = await views.branch(source, active, { branches });
    // Placed right before the write, since the account may have changed during the reads above.
    await context.assertSameMember(active);
    const { id, revision, updatedAt } = await cloud.setBranchArchived({
      branchId: source.id,
      expectedRevision: command.expectedRevision,
      archived: true,
      idempotencyKey: context.idempotencyKey(),
    });
    // Told only after the write succeeded, and not for skills, whose removal leaves recurrences as
    // they are.
    if (source.componentType !== 'skill') onRecurrencesChanged();
    await context.refreshAfterMutation({ resource: 'library', id, revision });
    // The view made before the write takes its revision and time from the answer. It offers no
    // actions, because those computed earlier belonged to an item that still existed.
    return { ...view, revision, updatedAt, allowedActions: new Set() };
  }

  async #derive(command: Of<'fork'> | Of<'standardize'>, active: ActiveMember): Promise<LibraryBranchView> {
    const { cloud, context, views } = this.#options;
    const source = await this.#source(command.branchId, active);
    await context.assertSameMember(active);
    // Revision and content hash name the exact state that was read, so the backend can notice if
    // the source changes before the copy is made.
    const input = {
      organizationId: active.organizationId,
      sourceBranchId: source.id,
      expectedSourceRevision: source.revision,
      expectedSourceContentHash: source.contentHash,
      idempotencyKey: context.idempotencyKey(),
    };
    // A project matters only when a workflow template is forked. For other forks a project id in
    // the command is ignored, not refused.
    const projectId =
      command.kind === 'fork' && source.componentType === 'workflow_template' ? command.projectId : undefined;
    const branch =
      command.kind === 'standardize'
        ? await cloud.standardizeBranch(input)
        : await cloud.forkBranch({ ...input, ...(projectId !== undefined && { projectId }) });
    await context.refreshAfterMutation({ resource: 'library', id: branch.id, revision: branch.revision });
    // Holds the source beside the new branch, so the mapper has the item it was derived from at
    // hand.
    const branches = new Map([source, branch].map((entry) => [entry.id, entry]));
    return views.branch(branch, active, { branches });
  }

  async #source(branchId: string, { organizationId }: ActiveMember): Promise<LibraryBranch> {
    const branch = await this.#options.cloud.loadBranch(organizationId, branchId);
    // A missing branch gives the same refusal in deleting, forking and standardizing, so callers
    // need no check for null.
    if (branch) return branch;
    throw libraryAccessUnavailable();
  }
}
