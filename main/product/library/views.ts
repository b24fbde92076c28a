/*
 * Turns Library branches and shares into the views that the window shows, filling in titles,
 * people, usage counts and allowed actions. The skill view is built on the plain one, which leaves
 * the files and diagnostics empty for it to fill. Allowed actions combine the member's rights with
 * the state and kind of the branch. Shares are mapped as a list: the people are loaded together
 * first, then the item of each share is read.
 */
import { isCloudTransportUnavailable } from '../../cloud/errors.ts';
import type { LibraryBranchView } from '../../contracts/product-api/library/branches.ts';
import type { LibraryShareView } from '../../contracts/product-api/library/shares.ts';
import type { PersonView } from '../../contracts/product-api/people/people.ts';
import type { LibraryRepository, LibraryShare } from '../../repositories/library.ts';
import type { LibraryBranch } from '../../repositories/records.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { displayPerson, unavailablePerson } from '../people/display-person.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { loadLibraryDetails, type LibraryDetail, type LibraryDetails } from './details.ts';
import { LibraryRights } from './rights.ts';
import type { SkillPackageView } from './skill-packages.ts';
import type { LibraryUsageDisplay } from './usage-display.ts';

/** Whose the items are that every organization has. */
const PRODUCT_NAME = 'Ostrel';

interface LibraryViewOptions {
  readonly context: CloudProductContext;
  readonly cloud: LibraryRepository;
  readonly reads: CloudProductReads;
  readonly usage: LibraryUsageDisplay;
}

/**
 * What a caller already knows about a branch. The optional parts have fallbacks: owners and
 * details are loaded when absent, and an item is taken not to come through a share unless the flag
 * says so.
 */
interface BranchSurroundings {
  /** What the item lies in, or the page that it is on. */
  readonly branches: ReadonlyMap<string, LibraryBranch>;
  /**
   * Null or absent means that the count is unknown, which is not the same as zero.
   */
  readonly usages?: number | null;
  /** The owners by name, as far as they are known already. */
  readonly people?: ReadonlyMap<string, PersonView>;
  /** The member has it through a share. */
  readonly receivedShare?: boolean;
  /** Read for this item alone unless given. */
  readonly details?: LibraryDetails;
}

/** Library items and shares as the window shows them, with what the member may do. */
export class CloudLibraryViewMapper {
  readonly #options: LibraryViewOptions;
  readonly #rights: LibraryRights;

  constructor(options: LibraryViewOptions) {
    this.#options = options;
    this.#rights = new LibraryRights(options.context);
  }

  /**
   * Lets a caller with several branches load their details in one call and hand the result to each
   * view.
   */
  details(active: ActiveMember, branches: readonly LibraryBranch[]): Promise<LibraryDetails> {
    const { context, cloud } = this.#options;
    return loadLibraryDetails(context, cloud, active, branches);
  }

  async branch(
    branch: LibraryBranch,
    active: ActiveMember,
    { branches, people, usages = null, receivedShare = false, details }: BranchSurroundings,
  ): Promise<LibraryBranchView> {
    const detail = (details ?? (await this.details(active, [branch]))).get(branch.id);
    // Details may hold no entry for this branch, even when the caller supplied them; the title and
    // description are then read from its content.
    const { title, description } = detail ?? (await this.#options.reads.libraryContent(branch));
    // Optional fields without a value are left out of the view altogether, and so is an empty list
    // of connectors.
    return {
      id: branch.id,
      title,
      description,
      componentType: branch.componentType,
      branchKind: receivedShare ? 'shared' : (branch.branchKind as LibraryBranchView['branchKind']),
      ownerName: await this.#ownerName(branch, active, people),
      revision: branch.revision,
      contentHash: branch.contentHash,
      lineageRootId: branch.lineageRootId,
      parentBranchId: branch.parentBranchId,
      parentRevisionAtFork: branch.parentRevisionAtFork,
      createdAt: branch.createdAt,
      updatedAt: branch.updatedAt,
      usages,
      files: [],
      diagnostics: [],
      allowedActions: this.#allowedActions(branch, active, branches, detail),
      ...(detail?.entityIcon && { entityIcon: detail.entityIcon }),
      ...(detail && detail.connectorIds.length > 0 && { connectorIds: detail.connectorIds }),
      ...(detail?.skillMetadata && { skillMetadata: detail.skillMetadata }),
    };
  }

  /** A skill with the files of its package. */
  async editableSkill(
    branch: LibraryBranch,
    active: ActiveMember,
    branches: BranchSurroundings['branches'],
    { files, diagnostics }: SkillPackageView,
    editable: boolean,
  ): Promise<LibraryBranchView> {
    const view = await this.branch(branch, active, {
      branches,
      usages: await this.usage(active, branch.id),
    });
    // A file can be edited only if the caller's answer, the actions of the view and the file's own
    // flag all agree. A file marked editable is therefore shown as read-only when either of the
    // first two says no.
    const mayEdit = editable && view.allowedActions.has('edit');
    return {
      ...view,
      files: files.map((file) => ({ ...file, editable: mayEdit && file.editable })),
      diagnostics: [...diagnostics],
    };
  }

  async usage({ scope }: ActiveMember, branchId: string): Promise<number | null> {
    const { usage, context } = this.#options;
    // When the context allows no refresh, the display makes no request and the count comes back as
    // null.
    const counts = await usage.load(scope, [branchId], context.canRefreshDisplayData());
    return counts.get(branchId) ?? null;
  }

  async shares(active: ActiveMember, shares: readonly LibraryShare[]): Promise<LibraryShareView[]> {
    const { userId, organizationId, userName } = active;
    const ids = shares.flatMap(({ sharedByUserId, recipientUserId }) => [sharedByUserId, recipientUserId]);
    // The member's own name comes with the active member, so only the other people are looked up,
    // in one request for the whole list.
    const others = ids.filter((id) => id !== userId);
    const people = await this.#options.context.people.loadPeople(organizationId, others);
    const person = (id: string) =>
      id === userId ? displayPerson(id, userName) : (people.get(id) ?? unavailablePerson(id));
    return Promise.all(
      shares.map(async (share) => {
        const copiedBranchId = share.copiedBranchId ?? null;
        // The recipient is led to their own copy once there is one. With original b and copy c,
        // the recipient gets c and the sender gets b; before the copy is made, both get b.
        const branchId = (share.recipientUserId === userId ? copiedBranchId : null) ?? share.branchId;
        const { title, componentType } = await this.#sharedItem(branchId, share);
        return {
          id: share.id,
          branchId,
          copiedBranchId,
          ...(componentType && { sharedComponentType: componentType }),
          title,
          sender: person(share.sharedByUserId),
          recipient: person(share.recipientUserId),
          status: share.status,
          revision: share.revision,
          createdAt: share.createdAt,
          expiresAt: share.expiresAt,
        };
      }),
    );
  }

  /** As it is called now, or as it was shared while the member cannot see it. */
  async #sharedItem(branchId: string, { sharedTitle, sharedComponentType }: LibraryShare) {
    const { reads } = this.#options;
    // An unreachable cloud is treated like an item that cannot be seen, so the list can still show
    // what the share recorded. Other errors go on to the caller and fail the whole list, because
    // the shares are awaited together.
    const branch = await reads.libraryBranch(branchId).catch((error: unknown) => {
      if (isCloudTransportUnavailable(error)) return null;
      throw error;
    });
    // The recorded type may be missing too, in which case the share view leaves the field out.
    if (!branch) {
      return { title: sharedTitle ?? 'Unavailable library item', componentType: sharedComponentType };
    }
    return { title: (await reads.libraryContent(branch)).title, componentType: branch.componentType };
  }

  async #ownerName(
    { ownerUserId, ownerOrganizationId }: LibraryBranch,
    active: ActiveMember,
    people: BranchSurroundings['people'],
  ): Promise<string> {
    // Names handed in by the caller are tried first, which spares a lookup for each item of a
    // list.
    if (ownerUserId !== null) {
      const { people: directory } = this.#options.context;
      return (people?.get(ownerUserId) ?? (await directory.loadPerson(active.organizationId, ownerUserId)))
        .name;
    }
    // An item with neither a user nor an organization as its owner belongs to the product itself.
    return ownerOrganizationId === null ? PRODUCT_NAME : active.organizationName;
  }

  #allowedActions(
    branch: LibraryBranch,
    active: ActiveMember,
    branches: BranchSurroundings['branches'],
    detail: LibraryDetail | undefined,
  ): LibraryBranchView['allowedActions'] {
    // A deleted branch can be neither forked nor materialized. Materializing also needs details
    // that allow it, so it is withheld when there are none.
    const isReadable = branch.deletedAt === null;
    const mayEdit = this.#rights.may('edit', branch, active, branches, detail?.projectId);
    const { role } = active.membership;
    // Sharing and standardizing both build on the right to edit. With that right, a personal
    // branch can be shared, and an administrator or owner can also standardize it; a branch that
    // is already standard offers neither.
    const allowed = {
      fork: isReadable,
      materialize: isReadable && detail?.materializable === true,
      edit: mayEdit,
      delete: this.#rights.may('delete', branch, active, branches, detail?.projectId),
      share: mayEdit && branch.branchKind === 'personal',
      standardize:
        mayEdit && branch.branchKind !== 'standard' && (role === 'administrator' || role === 'owner'),
    };
    const actions = Object.keys(allowed) as (keyof typeof allowed)[];
    // Only the names whose value is true go into the set, so a missing action means that it is not
    // allowed.
    return new Set(actions.filter((action) => allowed[action]));
  }
}
