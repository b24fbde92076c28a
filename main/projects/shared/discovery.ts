/*
 * Makes one pass over the places where shared folders may lie and settles which folder stands for
 * each shared identity. The pass first surveys the registered folders, then collects marked
 * folders from hints, known places, the surroundings of missing folders and an optional disk
 * search, and finally verifies one choice per identity. The steps must run in this order, as the
 * later ones read the recoverable handles, recovery states and lookup flags that the earlier ones
 * set. A failure in one folder is kept as the reason and the pass goes on, while a change of
 * account ends it.
 */
import path from 'node:path';
import { isWithin } from '../../support/contained-path.ts';
import { workspaceFileFailure, type WorkspaceFailureReason } from '../markers/failures.ts';
import { isSameWorkspace } from '../markers/marker.ts';
import { chooseOriginal, inspectCandidate, type Candidate } from './candidates.ts';
import { followCloudLocations, followHints, type HintedFolders } from './hinted-folders.ts';
import { storeEntry, verify } from './linking.ts';
import type { LookupMode, MarkerLookups } from './lookup.ts';
import type { Member } from './member.ts';
import type { RecoveryState } from './recovery-board.ts';
import { isMissingAndActive, synchronizeRegistered, type RegisteredFolder } from './registered.ts';
import { isLinked, type LinkedEntry } from './state.ts';

const NEARBY_DEPTH = 1;
const SYNC_FOLDER_DEPTH = 2;

interface DiscoveryOptions {
  /** Looks only for linked folders that are missing. */
  readonly recoveryOnly?: boolean;
  /** Without it the whole-disk search is neither started nor consulted. */
  readonly lookup?: {
    readonly lookups: MarkerLookups;
    readonly mode: LookupMode;
    /**
     * Counts as true when left out.
     */
    readonly applyOnFinish?: boolean;
  };
}

/** Finds the organization's shared folders on this device and relinks those that moved. Returns the first folder failure. */
export function discover(
  member: Member,
  options: DiscoveryOptions = {},
): Promise<WorkspaceFailureReason | null> {
  return new DiscoveryPass(member, options).run();
}

class DiscoveryPass {
  readonly #member: Member;
  readonly #options: DiscoveryOptions;
  #registered: readonly RegisteredFolder[] = [];
  /** Handles of the missing folders whose storage is attached. */
  readonly #recoverable = new Set<string>();
  /**
   * Undefined until the survey is done. A failure before that leaves the recovery board as it was.
   */
  #states: RecoveryState[] | undefined;
  #isLookupComplete = false;
  #isLookupLimited = false;
  /**
   * Holds the first failure; later ones do not replace it.
   */
  #reason: WorkspaceFailureReason | null = null;

  constructor(member: Member, options: DiscoveryOptions) {
    this.#member = member;
    this.#options = options;
  }

  async run(): Promise<WorkspaceFailureReason | null> {
    const member = this.#member;
    try {
      const registeredReason = await this.#survey();
      const verified = new Set<string>();
      for (const [sharedId, folders] of await this.#findCandidates(registeredReason)) {
        if (await this.#decide(sharedId, folders)) verified.add(sharedId);
      }
      const { state } = member;
      // Linked entries stay even when their folder was not found. Unlinked ones stay only if this
      // pass verified them, so a folder that has vanished is no longer offered.
      state.setEntries(
        state.entries.filter((entry) => isLinked(entry) || verified.has(entry.marker.workspaceId)),
      );
      // Runs after the decisions, so that relinked folders show their new directory.
      member.recovery.show(await Promise.all((this.#states ?? []).map((before) => this.#finalState(before))));
      return this.#reason;
    } catch (error) {
      // If this throws, its error replaces the caught one and no states are shown.
      member.assert();
      const failed = { phase: workspaceFileFailure(error), resumable: false };
      // Only folders still being searched for take on the failure; the others keep the phase from
      // the survey.
      const states = this.#states?.map((state) =>
        state.phase === 'searching' ? { ...state, ...failed } : state,
      );
      if (states) member.recovery.show(states);
      throw error;
    }
  }

  async #survey(): Promise<WorkspaceFailureReason | null> {
    const member = this.#member;
    const { folders, reason } = await synchronizeRegistered(member);
    const inUse = member.options.projectFolders();
    this.#registered = folders;
    // Ready folders are always watched, the rest only when a project uses them. If the projects in
    // use are not known, every folder is watched.
    const watched = folders.filter(
      ({ workspace }) => workspace.availability === 'ready' || (inUse?.has(workspace.id) ?? true),
    );
    for (const { workspace, directory } of watched.filter(isMissingAndActive)) {
      const identity = member.state.linkOfHandle(workspace.id)?.directoryIdentity ?? null;
      // A folder on detached storage is not lost, so it is not searched for. Its state keeps the
      // phase missing instead of searching.
      if (!(await member.wait(member.options.files.offline(directory, identity))))
        this.#recoverable.add(workspace.id);
    }
    this.#states = watched.map(({ workspace, directory }) => ({
      workspaceId: workspace.id,
      label: workspace.displayName,
      directory,
      phase: this.#recoverable.has(workspace.id) ? 'searching' : (workspace.availability ?? 'unavailable'),
      foldersChecked: 0,
      matchingFolders: 0,
      resumable: false,
      reconnected: false,
    }));
    // Returned instead of stored, because failures of the searches take precedence over it.
    return reason;
  }

  /** The folders that carry each shared identity's marker. */
  async #findCandidates(registeredReason: WorkspaceFailureReason | null): Promise<Map<string, string[]>> {
    const member = this.#member;
    const { files } = member.options;
    const syncFolders = this.#options.recoveryOnly ? [] : await member.wait(files.syncFolders());
    // Null records that the hints failed, which later gives the reason unavailable. The pass
    // continues with an empty map.
    const hints = await member.wait(followHints(member, syncFolders).catch(() => null));
    const hinted: HintedFolders = hints ?? new Map();
    if (!this.#options.recoveryOnly)
      await member.wait(followCloudLocations(member, hinted).catch(() => undefined));

    const missing = member.state.entries
      .filter(isLinked)
      .filter(({ localId }) => this.#recoverable.has(localId));
    const lookup = this.#lookupFor(missing);
    const nearby = await member.wait(files.search(this.#parentsOfMissing(), NEARBY_DEPTH));
    const main = await this.#searchKnownPlaces(syncFolders);
    // Read after the two searches, so that whatever the disk search has found by then is included.
    const outcome = lookup?.outcome;
    // With nothing missing there is nothing left to search for. With something missing and no
    // lookup, the search counts as incomplete.
    this.#isLookupComplete =
      missing.length === 0 || (lookup?.isRunning === false && outcome?.complete === true);
    this.#isLookupLimited = outcome?.limited ?? false;
    // Assigned outright, so it must come before the first attempt below, whose failure would
    // otherwise be overwritten.
    this.#reason =
      main.reason ?? nearby.reason ?? (hints ? registeredReason : 'unavailable') ?? outcome?.reason ?? null;

    const expected = new Set([...main.directories, ...hinted.keys()]);
    const candidates = new Map<string, string[]>();
    // The set keeps a folder found in several ways from being counted twice as a match.
    for (const folder of new Set([...expected, ...nearby.directories, ...(outcome?.directories ?? [])])) {
      const marker = await this.#attempt(this.#markerOf(folder));
      if (!marker) continue;
      const { workspaceId } = marker;
      // Folders found only nearby or by the disk search matter just for missing identities. A
      // hinted folder must also carry the identity it was hinted for: one hinted for A with the
      // marker of B is skipped.
      const isWanted =
        expected.has(folder) || missing.some((entry) => entry.marker.workspaceId === workspaceId);
      if (!isWanted || (hinted.get(folder) ?? workspaceId) !== workspaceId) continue;
      const link = member.state.link(workspaceId);
      const state = this.#states?.find((one) => one.workspaceId === link?.localId);
      if (state && link && isSameWorkspace(link.marker, marker)) state.matchingFolders += 1;
      candidates.set(workspaceId, [...(candidates.get(workspaceId) ?? []), folder]);
    }
    return candidates;
  }

  #lookupFor(missing: readonly LinkedEntry[]) {
    if (!this.#options.lookup || missing.length === 0) return undefined;
    const { lookups, mode, applyOnFinish = true } = this.#options.lookup;
    return lookups.lookupFor(this.#member, { missing, mode, applyOnFinish, states: this.#states ?? [] });
  }

  #parentsOfMissing(): string[] {
    return this.#registered
      .filter(({ workspace }) => this.#recoverable.has(workspace.id))
      .map(({ directory }) => path.dirname(directory))
      .filter((parent) => path.dirname(parent) !== parent);
  }

  async #searchKnownPlaces(syncFolders: readonly string[]) {
    const member = this.#member;
    const { roots, entries } = member.state;
    // Sync folders inside a chosen root are searched without the depth limit, the others only to a
    // small depth.
    const isChosen = (folder: string) => roots.some((root) => isWithin(root, folder));
    const known = this.#options.recoveryOnly ? [] : [...entries.filter(isLinked), ...this.#registered];
    const places = new Set([
      ...roots,
      ...known.map(({ directory }) => directory),
      ...syncFolders.filter(isChosen),
    ]);
    for (const { workspace, directory } of this.#registered) {
      // Comes after the set is filled, so a folder known to be gone is dropped even if it is
      // itself a root.
      if (workspace.availability === 'missing' || workspace.availability === 'unavailable')
        places.delete(directory);
    }
    const { search } = member.options.files;
    const deep = await member.wait(search([...places]));
    const shallow = await member.wait(
      search(
        syncFolders.filter((folder) => !isChosen(folder)),
        SYNC_FOLDER_DEPTH,
      ),
    );
    // A failure in the shallow search is not passed on, since the member did not choose those
    // folders.
    return { directories: [...deep.directories, ...shallow.directories], reason: deep.reason };
  }

  /** Null for a folder that only other organizations share. */
  async #markerOf(folder: string) {
    const { options, organizationHash } = this.#member;
    const marker = await options.files.read(folder, organizationHash);
    return marker.organizationHash === organizationHash ? marker : null;
  }

  /** Settles which folder a shared identity is. True when that folder was verified. */
  async #decide(sharedId: string, folders: readonly string[]): Promise<boolean> {
    const member = this.#member;
    const link = member.state.link(sharedId);
    const binding = this.#registered.find(({ workspace }) => workspace.id === link?.localId)?.workspace;
    const isMissing = binding?.availability === 'missing';
    // A missing folder is settled only if its storage is attached. One that is not missing is left
    // alone in a recovery pass.
    if (isMissing ? !this.#recoverable.has(binding.id) : binding && this.#options.recoveryOnly) return false;

    const eligible: Candidate[] = [];
    for (const folder of folders) {
      const candidate = await this.#attempt(inspectCandidate(member, folder, sharedId, link));
      if (candidate) eligible.push(candidate);
    }
    // Until the whole disk is searched, any other folder may be a copy of one that has not turned up yet.
    const mustBeSameFolder = isMissing && !this.#isLookupComplete;
    // Three cases: during an unfinished search only the very folder that was linked will do; a
    // link that is not missing keeps its directory; otherwise the original is chosen. So a copy
    // found first cannot take over the link while the search is still running.
    const chosen = mustBeSameFolder
      ? eligible.find(({ isLinkedFolder }) => isLinkedFolder)
      : link && !isMissing
        ? eligible.find(({ folder }) => folder === link.directory)
        : chooseOriginal(eligible, link?.directory);
    if (!chosen) {
      this.#reason ??= mustBeSameFolder ? 'unavailable' : 'invalid_marker';
      return false;
    }
    const { folder, identity, createdAt } = chosen;
    const hasMoved = isMissing && folder !== link?.directory;
    // The revision, identity and creation time describe what was seen here, so that the move can
    // be tied to that state.
    const relocation = hasMoved ? { expectedRevision: binding.revision, identity, createdAt } : undefined;
    const registered = this.#registered.find(({ directory }) => directory === folder);
    const inUse = registered !== undefined;
    const entry = await this.#attempt(
      verify(member, folder, sharedId, { inUse, rebind: hasMoved || !link, relocation }),
    );
    // The folder already has a registered handle, so the entry is linked to that handle.
    if (entry && !isLinked(entry) && registered) {
      await this.#attempt(storeEntry(member, { ...entry, localId: registered.workspace.id }));
    }
    return entry !== null;
  }

  async #finalState(before: RecoveryState): Promise<RecoveryState> {
    const { availability: phase = 'unavailable' } = await this.#member.describe(before.workspaceId);
    // The link's directory is used only when the folder is ready; until then the state keeps the
    // old one.
    const link = phase === 'ready' ? this.#member.state.linkOfHandle(before.workspaceId) : undefined;
    const directory = link?.directory ?? before.directory;
    // Searching on can help only while the disk search is neither complete nor stopped by its
    // limit.
    const maySearchOn =
      this.#recoverable.has(before.workspaceId) && !this.#isLookupComplete && !this.#isLookupLimited;
    const resumable = phase === 'missing' && maySearchOn;
    return { ...before, phase, directory, resumable, reconnected: directory !== before.directory };
  }

  /** One folder's failure becomes the pass's reason; only a change of account ends the pass. */
  #attempt<Value>(work: Promise<Value>): Promise<Value | null> {
    // The catch lies inside wait, so it turns a folder's failure into null but cannot swallow the
    // error that wait itself raises.
    return this.#member.wait(
      work.catch((error: unknown) => {
        this.#reason ??= workspaceFileFailure(error);
        return null;
      }),
    );
  }
}
