/*
 * Keeps the workspaces of the open organization in the device's records and hands out their
 * folders by handle. Each call first obtains access for its organization. Writes go through one
 * queue, where they read the entry, compare its revision, and store a copy with the next revision.
 * A folder chosen but not yet saved lives in memory only, tied to the account scope that chose it.
 * Whatever waits for a probe checks afterwards that the scope is still the active one.
 */
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import {
  HarnessWorkspaceCatalogueError,
  HarnessWorkspaceSchema,
  MAX_PINNED_HARNESS_WORKSPACES,
  type HarnessWorkspace,
  type ListHarnessWorkspacesRequest,
  type ReorderHarnessWorkspaceRequest,
  type SaveHarnessWorkspaceRequest,
  type SetHarnessWorkspaceLifecycleRequest,
  type SetHarnessWorkspacePinnedRequest,
} from '../../contracts/harness/workspaces.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { DeviceAccess, DeviceData, UnreadableRecordListener } from '../../local-data/device-records.ts';
import { timestamp } from '../../support/clock.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { activeAccess, isSameId } from '../active-access.ts';
import { workspaceAvailability, type WorkspaceAvailability } from './availability.ts';
import {
  byOrder,
  catalogueEntries,
  entryKey,
  newEntry,
  privateDirectory,
  type CatalogueEntry,
} from './catalogue-entries.ts';

/**
 * Closed workspaces count too, since they keep their records.
 */
const MAX_WORKSPACES = 1000;

interface Handle {
  readonly organizationId: string;
  readonly workspaceHandleId: string;
}

interface Registration {
  readonly organizationId: string;
  readonly directory: string;
  readonly displayName?: string;
  /** Used unless the folder has a handle already. */
  readonly workspaceHandleId?: string;
  /**
   * Refuses the registration if another account is active when its turn comes; without it the
   * active account is taken.
   */
  readonly expectedAccountId?: string;
  /** Writes nothing: a new folder becomes a workspace only when `save` names it. */
  readonly deferSave?: boolean | undefined;
  /** Leaves a closed workspace closed. */
  readonly preserveLifecycle?: boolean;
  /** Throws when the caller's own context is stale. */
  readonly assertCurrent?: (() => void) | undefined;
}

interface Relocation extends Handle {
  readonly expectedRevision: number;
  readonly directory: string;
  readonly assertCurrent: () => void;
}

interface CatalogueOptions {
  readonly probe?: (folder: string) => Promise<WorkspaceAvailability>;
  readonly onUnreadable?: UnreadableRecordListener;
}

type Changes = { readonly [Field in keyof HarnessWorkspace]?: unknown };

const refusal = (code: HarnessWorkspaceCatalogueError['code']) => new HarnessWorkspaceCatalogueError(code);

/** The folders of this device in which chats and tasks work, for the open organization. */
export class DeviceStateHarnessWorkspaceCatalogue {
  readonly #localData: DeviceData;
  readonly #probe: (folder: string) => Promise<WorkspaceAvailability>;
  readonly #onUnreadable: UnreadableRecordListener | undefined;
  readonly #locationListeners = new ListenerSet<void>();
  /**
   * Limits, revisions and free folders are checked and then written in separate steps. The queue
   * keeps another write from coming between them.
   */
  readonly #writes = new SerialQueue();
  /** The folder that the member has chosen and not yet saved. */
  #pendingSelection: { readonly scope: LocalDataScope; readonly entry: CatalogueEntry } | null = null;

  constructor(localData: DeviceData, { probe = workspaceAvailability, onUnreadable }: CatalogueOptions = {}) {
    this.#localData = localData;
    this.#probe = probe;
    this.#onUnreadable = onUnreadable;
  }

  /** The listener is called when a folder was added, reopened or relocated. */
  subscribeLocations(listener: () => void): () => void {
    return this.#locationListeners.add(listener);
  }

  register(request: Registration): Promise<OpaqueWorkspaceHandleId> {
    return this.#writes.run(() => {
      // Called when the turn comes and not when the request was made, since the context can go
      // stale in the queue.
      request.assertCurrent?.();
      const access = this.#access(request.organizationId);
      const { scope } = access;
      if ((request.expectedAccountId ?? scope.accountId) !== scope.accountId) throw refusal('not_active');
      const directory = privateDirectory(request.directory);
      const entries = this.#all(access);
      // A requested handle that already stands for another folder is a conflict. If it stands for
      // this one, the folder is found as known below.
      const holder = entries.find(({ workspace }) => workspace.id === request.workspaceHandleId);
      if (holder && holder.directory !== directory) throw refusal('conflict');
      const known = entries.find((entry) => entry.directory === directory);
      if (known) {
        // The folder needs no saving, so an earlier choice still waiting is dropped. A closed
        // workspace stays closed in this case.
        if (request.deferSave) this.#pendingSelection = null;
        else if (known.workspace.lifecycle === 'closed' && !request.preserveLifecycle) {
          this.#revise(access, known, { lifecycle: 'active' });
        }
        return known.workspace.id;
      }
      if (entries.length >= MAX_WORKSPACES) throw refusal('invalid_workspace');
      const { organizationId } = scope;
      // The count of entries serves as the order, which puts the new one at the end: with three
      // entries it gets 3.
      const entry = newEntry({ ...request, organizationId, directory }, entries.length, timestamp());
      // Replaces an earlier unsaved choice, whose handle is unknown from then on.
      if (request.deferSave) this.#pendingSelection = { scope, entry };
      else this.#write(access, entry);
      return entry.workspace.id;
    });
  }

  async list(request: ListHarnessWorkspacesRequest): Promise<readonly HarnessWorkspace[]> {
    const access = this.#access(request.organizationId);
    const query = request.query.toLowerCase();
    const entries = this.#all(access)
      .filter(({ workspace }) => workspace.lifecycle === request.lifecycle)
      .filter(({ workspace }) => workspace.displayName.toLowerCase().includes(query))
      .toSorted(byOrder);
    // The page begins after the named workspace: in the sequence a, c, b, naming c gives index 1
    // and start 2, so b comes first. Null matches no id, and -1 + 1 starts at the beginning.
    const start = entries.findIndex(({ workspace }) => workspace.id === request.beforeWorkspaceId) + 1;
    // The named workspace does not exist, or the lifecycle and the query filter it out.
    if (start === 0 && request.beforeWorkspaceId !== null) throw refusal('invalid_workspace');
    const page = entries.slice(start, start + request.limit);
    // Only the folders of this page are probed, all at the same time.
    return Object.freeze(await Promise.all(page.map((entry) => this.#probed(access, entry))));
  }

  async describe(handle: Handle): Promise<HarnessWorkspace> {
    const access = this.#access(handle.organizationId);
    return this.#probed(access, this.#entry(access, handle));
  }

  async resolve(handle: Handle): Promise<string> {
    return this.#entry(this.#access(handle.organizationId), handle).directory;
  }

  /** Also knows the folder that the member has picked and not yet saved. */
  async resolvePicked(handle: Handle): Promise<string> {
    const access = this.#access(handle.organizationId);
    // The choice is tried first, because a folder that is not saved yet has no record and `#entry`
    // would refuse it.
    return (this.#pendingFor(access, handle) ?? this.#entry(access, handle)).directory;
  }

  /** The folders of all workspaces, closed ones included. */
  async roots(organizationId: string): Promise<readonly string[]> {
    const entries = this.#all(this.#access(organizationId));
    return Object.freeze(entries.map(({ directory }) => directory).toSorted());
  }

  save(request: SaveHarnessWorkspaceRequest): Promise<HarnessWorkspace> {
    return this.#writes.run(() => {
      const access = this.#access(request.organizationId);
      const pending = this.#pendingFor(access, request);
      if (pending) {
        const entries = this.#all(access);
        // Since the choice was made, the same folder may have been registered directly or the
        // catalogue may have filled up.
        const isTaken = entries.some(({ directory }) => directory === pending.directory);
        if (isTaken || entries.length >= MAX_WORKSPACES) throw refusal('conflict');
      }
      const entry = pending ?? this.#entry(access, request);
      assertRevision(entry, request.expectedRevision);
      const { displayName, color, icon } = request;
      const saved = this.#revise(access, entry, { displayName, color, icon });
      // Cleared only after the write, so a refused name, color or icon leaves the choice in place
      // for another try.
      if (pending) this.#pendingSelection = null;
      return saved;
    });
  }

  setLifecycle(request: SetHarnessWorkspaceLifecycleRequest): Promise<HarnessWorkspace> {
    const { lifecycle } = request;
    return this.#change(request, (access, entry) =>
      this.#revise(access, entry, lifecycle === 'closed' ? { lifecycle, pinnedAt: null } : { lifecycle }),
    );
  }

  setPinned(request: SetHarnessWorkspacePinnedRequest): Promise<HarnessWorkspace> {
    return this.#change(request, (access, entry) => {
      // Pinning what is pinned already passes even at the limit, since it adds none; it only
      // renews the time.
      if (request.pinned && entry.workspace.pinnedAt === null) {
        const pinned = this.#active(access).filter(({ workspace }) => workspace.pinnedAt !== null);
        if (pinned.length >= MAX_PINNED_HARNESS_WORKSPACES) throw refusal('pin_limit');
      }
      return this.#revise(access, entry, { pinnedAt: request.pinned ? timestamp() : null });
    });
  }

  reorder(request: ReorderHarnessWorkspaceRequest): Promise<readonly HarnessWorkspace[]> {
    return this.#writes.run(() => {
      const access = this.#access(request.organizationId);
      const active = this.#active(access).toSorted(byOrder);
      const moved = active.find(({ workspace }) => workspace.id === request.workspaceHandleId);
      if (!moved) throw refusal('not_found');
      assertRevision(moved, request.expectedRevision);
      const others = active.filter((entry) => entry !== moved);
      const { beforeWorkspaceId: before } = request;
      // The place is found in the list without the moved one, where it is the index to insert at.
      // Moving c before b in a, b, c, d leaves a, b, d and place 1, which gives a, c, b, d. Null
      // puts it at the end, and naming the moved workspace itself finds nothing.
      const place = before === null ? others.length : others.findIndex((one) => one.workspace.id === before);
      if (place === -1) throw refusal('not_found');
      // Workspaces whose order stays the same are not written, so revisions that callers hold for
      // them remain valid.
      const renumber = (entry: CatalogueEntry, order: number) =>
        entry.workspace.order === order ? entry.workspace : this.#revise(access, entry, { order });
      // One transaction for all the new numbers, so that a failure halfway does not leave a mixed
      // order.
      return access.deviceState.transaction(() =>
        Object.freeze(others.toSpliced(place, 0, moved).map(renumber)),
      );
    });
  }

  /** Points a handle at another folder; whatever refers to the handle goes along. */
  async relocate(request: Relocation): Promise<void> {
    request.assertCurrent();
    return this.#change(request, async (access, entry) => {
      const directory = privateDirectory(request.directory);
      if ((await this.#probe(directory)) !== 'ready') throw refusal('invalid_workspace');
      // The probe took time, in which the caller's context or the active account may have changed.
      // The queue holds back other writes but not a change of account.
      request.assertCurrent();
      this.#assertStillActive(access);
      const holder = this.#all(access).find((other) => other.directory === directory);
      // The workspace's own folder is no conflict: naming it again just writes a new revision.
      if (holder && holder.workspace.id !== entry.workspace.id) throw refusal('conflict');
      const moved = this.#revise(access, { ...entry, directory }, { availability: 'ready' });
      // `#write` notifies only when a workspace becomes active, and this one was active before, so
      // the move has to be announced here. A closed one is moved silently.
      if (moved.lifecycle === 'active') this.#locationListeners.notify();
    });
  }

  setSharedMemberCount(request: Handle & { readonly count: number }): Promise<void> {
    // Passes no expected revision, so the count is stored whatever changed in between.
    return this.#change({ ...request, expectedRevision: null }, (access, entry) => {
      const { count: sharedMemberCount } = request;
      // An unchanged count writes nothing; a new revision would make the next change by somebody
      // who holds the current one fail.
      if (entry.workspace.sharedMemberCount === sharedMemberCount) return;
      this.#revise(access, entry, { sharedMemberCount });
    });
  }

  #change<Result>(
    request: Handle & { readonly expectedRevision: number | null },
    apply: (access: DeviceAccess, entry: CatalogueEntry) => Result | Promise<Result>,
  ): Promise<Result> {
    // The entry and its revision are read when the turn comes. Of two requests that both expect
    // revision 1, the first makes 2 and the second is refused with `conflict`.
    return this.#writes.run(() => {
      const access = this.#access(request.organizationId);
      const entry = this.#entry(access, request);
      assertRevision(entry, request.expectedRevision);
      return apply(access, entry);
    });
  }

  #revise(access: DeviceAccess, { directory, workspace }: CatalogueEntry, changes: Changes) {
    // Revision and time come after the changes, so that no caller can set them.
    const next = { ...workspace, ...changes, revision: workspace.revision + 1, updatedAt: timestamp() };
    // Parsed before the write, so an invalid change throws and the stored entry stays as it was.
    const revised = HarnessWorkspaceSchema.parse(next);
    this.#write(access, { directory, workspace: revised });
    return revised;
  }

  #write(access: DeviceAccess, entry: CatalogueEntry): void {
    const { id, lifecycle, updatedAt } = entry.workspace;
    // Read before the record is overwritten. A workspace without a record counts as not active, so
    // adding one notifies as reopening does.
    const wasActive = catalogueEntries.find(access, entryKey(id))?.workspace.lifecycle === 'active';
    catalogueEntries.set(access, entryKey(id), entry, updatedAt);
    // Comes after the write, so that a listener who reads the roots at once finds the folder among
    // them.
    if (lifecycle === 'active' && !wasActive) this.#locationListeners.notify();
  }

  async #probed(access: DeviceAccess, { directory, workspace }: CatalogueEntry): Promise<HarnessWorkspace> {
    const availability = await this.#probe(directory);
    // Results gathered for an account that is no longer active are refused and not returned.
    this.#assertStillActive(access);
    // The fresh availability goes to the caller only; it is not stored.
    return { ...workspace, availability };
  }

  #pendingFor({ scope }: DeviceAccess, { workspaceHandleId }: Handle): CatalogueEntry | null {
    const pending = this.#pendingSelection;
    // The scope must match as well as the handle, so a choice does not carry over to another
    // account or organization.
    const applies = pending?.entry.workspace.id === workspaceHandleId && scopesEqual(pending.scope, scope);
    return applies ? pending.entry : null;
  }

  #entry(access: DeviceAccess, { workspaceHandleId }: Handle): CatalogueEntry {
    const entry = catalogueEntries.get(access, entryKey(workspaceHandleId));
    if (entry === null) throw refusal('not_found');
    // The key is made from the workspace's id alone, so the organization in the record has to be
    // compared too.
    if (!isSameId(entry.workspace.organizationId, access.scope.organizationId)) {
      throw refusal('permission_denied');
    }
    return entry;
  }

  #all(access: DeviceAccess): CatalogueEntry[] {
    // Closed workspaces are included. A record that cannot be read is reported to the listener and
    // left out.
    return catalogueEntries.values(access, this.#onUnreadable);
  }

  #active(access: DeviceAccess): CatalogueEntry[] {
    return this.#all(access).filter(({ workspace }) => workspace.lifecycle === 'active');
  }

  #access(organizationId: string): DeviceAccess {
    return activeAccess(this.#localData, HarnessWorkspaceCatalogueError, organizationId);
  }

  #assertStillActive({ scope }: DeviceAccess): void {
    // No access at all, as after signing out, is treated like a change of account.
    if (!scopesEqual(this.#localData.access?.scope ?? null, scope)) throw refusal('not_active');
  }
}

function assertRevision({ workspace }: CatalogueEntry, expected: number | null): void {
  // Null means that the caller accepts any revision.
  if (expected !== null && expected !== workspace.revision) throw refusal('conflict');
}
