/*
 * Answers requests about the library: pages of items, single items, shares, skills on this device,
 * and commands. Work goes through the context's `runCachedRead` or `run`, inside which errors are
 * thrown rather than returned. A list first fetches its branches, from the saved pages or the
 * cloud, then gathers what the cards need in one round and maps the branches to views. Commands
 * are passed on by kind to the skill commands or the general ones, and accepting a share has a
 * step of its own before that.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { CLOUD_PAGE_LIMIT } from '../../contracts/product/limits.ts';
import { type ProductResult } from '../../contracts/product/result.ts';
import type { LibraryBranchView, LibraryPage } from '../../contracts/product-api/library/branches.ts';
import type { LibraryCommand, LibraryMutationValue } from '../../contracts/product-api/library/commands.ts';
import type { LibrarySharesPage, LibraryShareView } from '../../contracts/product-api/library/shares.ts';
import type { LocalSkillDiscovery } from '../../contracts/product-api/library/skill-discovery.ts';
import type { CursorPageRequest, Page } from '../../contracts/product-api/primitives/index.ts';
import type { LibraryComponentType } from '../../contracts/work-items/library.ts';
import { libraryBranchFromCache } from '../../local-data/records.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import type { LibraryBranch } from '../../repositories/records.ts';
import type { ReceivedDependencyService } from '../../tasks/dependencies.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { decodeCachedProductCursor, encodeCachedProductCursor } from '../reads/cursors.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { readableViews } from '../reads/readable-views.ts';
import { LibraryCommands } from './commands.ts';
import { libraryAccessUnavailable } from './readable-branch.ts';
import { LibraryShares, type ShareDirection } from './shares.ts';
import type { PrepareSkillPublication, SkillEditor, SkillImporter } from './skill-packages.ts';
import { SkillCommands } from './skills.ts';
import type { LibraryUsageDisplay } from './usage-display.ts';
import type { CloudLibraryViewMapper } from './views.ts';

/**
 * The whole object is also handed to the shares and to both command classes, so a field that this
 * class does not read itself may still be needed there.
 */
interface LibraryServiceOptions {
  readonly context: CloudProductContext;
  readonly cloud: LibraryRepository;
  readonly reads: CloudProductReads;
  readonly usage: LibraryUsageDisplay;
  readonly views: CloudLibraryViewMapper;
  readonly dependencies: ReceivedDependencyService;
  readonly importer: SkillImporter;
  readonly editor: SkillEditor;
  readonly prepareSkillPublication: PrepareSkillPublication;
  /** A template's automations may go with it. */
  readonly onRecurrencesChanged: () => void;
}

/** The organization's shelf of skills and templates. */
export class CloudLibraryService {
  readonly #context: CloudProductContext;
  readonly #options: LibraryServiceOptions;
  readonly #views: CloudLibraryViewMapper;
  readonly #shares: LibraryShares;
  readonly #skills: SkillCommands;
  readonly #commands: LibraryCommands;

  constructor(options: LibraryServiceOptions) {
    this.#context = options.context;
    this.#options = options;
    this.#views = options.views;
    this.#shares = new LibraryShares(options);
    this.#skills = new SkillCommands(options);
    this.#commands = new LibraryCommands(options);
  }

  loadLibraryBranch(branchId: string): Promise<ProductResult<LibraryBranchView>> {
    return this.#context.runCachedRead(async () => {
      const { reads } = this.#options;
      const active = await this.#context.active();
      // Null becomes `not_found` here, so an unknown id is answered in words and does not reach
      // the view mapper.
      const branch = await reads.libraryBranch(branchId);
      if (!branch) throw new ProductBoundaryError('not_found', 'This library item is no longer available.');
      // A single item has its related branches looked up, whereas a list passes the branches of
      // its own page.
      return this.#views.branch(branch, active, { branches: await reads.libraryBranches(branch) });
    });
  }

  listLibrary(
    page: CursorPageRequest,
    componentType?: LibraryComponentType,
  ): Promise<ProductResult<LibraryPage>> {
    return this.#context.runCachedRead(async () => {
      const active = await this.#context.active();
      // Taken before the first read and compared after the last. If the local copy changes in
      // between, branches and details may come from different states, so the page is refused as
      // stale rather than shown mixed. When the cloud is read both values are null and the
      // comparison passes.
      const generation = this.#generation();
      const { items, nextCursor } = await this.#branches(active, page, componentType ?? null);
      const views = await this.#cards(active, items);
      if (this.#generation() === generation) return { items: views, nextCursor };
      throw new ProductBoundaryError('stale', 'Library data changed. Reload the list.', true);
    });
  }

  async listLibraryShares(direction: ShareDirection): Promise<ProductResult<readonly LibraryShareView[]>> {
    // Covers the first page only: shares beyond `CLOUD_PAGE_LIMIT` are not included, and the
    // cursor to them is dropped. Callers that need the rest use `listLibrarySharesPage`.
    const page = await this.listLibrarySharesPage(direction, { cursor: null, limit: CLOUD_PAGE_LIMIT });
    return page.ok ? { ok: true, value: page.value.items } : page;
  }

  listLibrarySharesPage(
    direction: ShareDirection,
    page: CursorPageRequest,
  ): Promise<ProductResult<LibrarySharesPage>> {
    return this.#context.runCachedRead(() => this.#shares.page(direction, page));
  }

  listLibraryShareRecipients(): Promise<ProductResult<never>> {
    // Thrown inside `run` so that the caller gets a refused result with this message, not a
    // rejected promise.
    return this.#context.run(async () => {
      throw new ProductBoundaryError('incompatible', 'Use the visible people picker.');
    });
  }

  discoverLibrarySkills(chooseDirectory: boolean): Promise<ProductResult<LocalSkillDiscovery>> {
    return this.#context.run(async () => {
      const { scope } = await this.#context.active();
      return this.#options.importer.discoverSkills(scope, chooseDirectory);
    });
  }

  importLibrarySkill(selectionId?: string): Promise<ProductResult<LibraryBranchView>> {
    return this.#context.run(() => this.#skills.import(selectionId));
  }

  async executeLibrary(command: LibraryCommand): Promise<ProductResult<LibraryMutationValue>> {
    // The order of these branches decides who handles a command: the cases for skills return
    // early, and what is left falls through to the general commands at the end.
    if (command.kind === 'load_skill_package' || command.kind === 'update_skill_file') {
      return this.#context.run(() => this.#skills.open(command));
    }
    // Creating a template has the same kind, so the component type must be checked too.
    if (command.kind === 'create' && command.componentType === 'skill') {
      return this.#context.run(() => this.#skills.create(command));
    }
    // What the shared item depends on is set up first, in a run of its own. If that fails, its
    // result is the answer and the share is not accepted. If it succeeds, the command goes on to
    // the general commands like the others.
    if (command.kind === 'accept_share') {
      const target = { kind: 'library_share', id: command.shareId } as const;
      const setup = await this.#context.run(() => this.#options.dependencies.ensure(target));
      if (!setup.ok) return setup;
    }
    return this.#context.run(() => this.#commands.execute(command));
  }

  async #branches(
    { organizationId }: ActiveMember,
    { cursor, limit }: CursorPageRequest,
    componentType: LibraryComponentType | null,
  ): Promise<Page<LibraryBranch>> {
    // The cloud takes the cursor as it came, while the saved pages decode theirs and encode the
    // next one. A walk through the pages should therefore stay with the source that it began with.
    if (!this.#context.cachedRead()) {
      return this.#options.cloud.listBranches(organizationId, componentType, { after: cursor, limit });
    }
    const after = decodeCachedProductCursor(cursor);
    const { records, nextCursor } = this.#context.pages.cacheLibraryPage({ componentType, after, limit });
    const items = readableEntries('library_branches', records, libraryBranchFromCache);
    // An item without an organization counts as the member's own. A single one from another
    // organization refuses the whole page instead of being left out.
    if (items.some((branch) => (branch.organizationId ?? organizationId) !== organizationId)) {
      throw libraryAccessUnavailable();
    }
    // The cursor follows the records and not the readable items, so an entry that cannot be read
    // does not hold up the paging.
    return { items, nextCursor: encodeCachedProductCursor(nextCursor) };
  }

  /** However many cards there are, they cost the same few reads. */
  async #cards(active: ActiveMember, page: readonly LibraryBranch[]): Promise<readonly LibraryBranchView[]> {
    const ids = page.map(({ id }) => id);
    const owners = page.map(({ ownerUserId }) => ownerUserId).filter((id) => id !== null);
    // Personal items of other people, the only ones for which a received share is looked up. On
    // Mara's shelf Priya's "Yearly supplier review" qualifies, and her own "Answer a complaint"
    // does not.
    const foreign = page.filter(
      ({ branchKind, ownerUserId }) => branchKind === 'personal' && ownerUserId !== active.userId,
    );
    // The four reads take the whole page and run together. Only the one for received shares may
    // fail quietly: its cards then count as not received. A failure of another rejects the list.
    const [counts, received, details, people] = await Promise.all([
      this.#options.usage.load(active.scope, ids, this.#context.canRefreshDisplayData()),
      this.#shares
        .received(
          active,
          foreign.map(({ id }) => id),
        )
        .catch(() => new Set<string>()),
      this.#views.details(active, page),
      this.#context.people.loadPeople(active.organizationId, owners),
    ]);
    // Gives the mapper the page's own branches to look others up in; one that lies on another page
    // is not found there.
    const branches = new Map(page.map((branch) => [branch.id, branch]));
    return readableViews('library_branches', page, (branch) => {
      // Null means that the count is not known, which differs from a count of zero.
      const usages = counts.get(branch.id) ?? null;
      const receivedShare = received.has(branch.id);
      return this.#views.branch(branch, active, { branches, people, usages, receivedShare, details });
    });
  }

  /** Names the state of the local copy that a list is built from. */
  #generation(): string | null {
    // Null while the cloud is read, as no local copy is involved then. If the source switches
    // during a list, null meets a key and the list is stale.
    return this.#context.cachedRead() ? this.#context.cacheGenerationKey() : null;
  }
}
