/*
 * Reads and writes the cloud's records about shared folders for one member, and keeps the last
 * lists it read. Each save sends the revision it expects to replace, then puts the new record at
 * the front of the local list, so the next save starts from the right revision. Calls to the cloud
 * run under the member's wait, directly or through the method that started them, so that work for
 * a former account does not carry on. Saving a hint also tries to save the cloud location, but a
 * failure there does not stop the hint.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { sameCloudFolderLocation, type CloudFolderLocation } from '../../contracts/links/cloud-folder.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type {
  CompanyWorkspace,
  WorkspaceCloudLocation,
  WorkspaceDiscoveryHint,
} from '../../repositories/collaboration.ts';
import { cloudFolderLocation, isGoogleLocation } from '../drives/locations.ts';
import type { WorkspaceMarker } from '../markers/marker.ts';
import type { SharedWorkspaceOptions } from './options.ts';
import { isLinked, MAX_LABEL_LENGTH, type LinkedEntry, type SharedWorkspaceState } from './state.ts';

const MAX_HINTS = 1000;

interface Owner {
  readonly options: SharedWorkspaceOptions;
  readonly scope: LocalDataScope;
  readonly deviceId: string;
  readonly state: SharedWorkspaceState;
  describe(handle: string): Promise<{ readonly displayName: string }>;
  /** Fails when the account changes meanwhile. */
  wait<Value>(work: Promise<Value>): Promise<Value>;
}

/** What the cloud keeps beside the markers: who has a folder, and where they found it. The lists are as last read. */
export class CloudRecords {
  readonly #member: Owner;
  #companies: readonly CompanyWorkspace[] = [];
  #hints: readonly WorkspaceDiscoveryHint[] = [];
  /**
   * Undefined means not read yet, or possibly outdated after a save was begun. An empty list means
   * that the cloud has no records.
   */
  #locations: readonly WorkspaceCloudLocation[] | undefined;

  constructor(member: Owner) {
    this.#member = member;
  }

  get companies(): readonly CompanyWorkspace[] {
    return this.#companies;
  }

  get hints(): readonly WorkspaceDiscoveryHint[] {
    return this.#hints;
  }

  async loadCompanies(): Promise<readonly CompanyWorkspace[]> {
    // The field changes only once the read has succeeded, so a failed read leaves the earlier list
    // in place.
    return (this.#companies = await this.#read(this.#repository.listCompanyWorkspaces));
  }

  async loadHints(): Promise<readonly WorkspaceDiscoveryHint[]> {
    return (this.#hints = await this.#read(this.#repository.listSharedWorkspaceDiscoveryHints));
  }

  async loadLocations(): Promise<readonly WorkspaceCloudLocation[]> {
    return (this.#locations = await this.#read(this.#repository.listSharedWorkspaceCloudLocations));
  }

  /** The member's own record first. A folder that was shared after the last read is asked for again. */
  async locationsOf(sharedId: string): Promise<CloudFolderLocation[]> {
    const isOfFolder = ({ workspaceId }: WorkspaceCloudLocation) => workspaceId === sharedId;
    // A record without an item id does not count as usable. The list is then read again, since the
    // id may have been added after the last read.
    const isUsable = this.#locations?.some((record) => isOfFolder(record) && record.location.itemId);
    const records = isUsable && this.#locations ? this.#locations : await this.loadLocations();
    return records
      .filter(isOfFolder)
      .toSorted((left, right) => Number(right.mine) - Number(left.mine))
      .map(({ location }) => location);
  }

  /** Tells the cloud that this member has the folder. Returns everybody who has. */
  command(kind: 'register' | 'confirm', marker: WorkspaceMarker): Promise<readonly string[]> {
    return this.#member.wait(this.#repository.sharedWorkspaceCommand({ ...this.proof(marker), kind }));
  }

  members(workspaceId: string): Promise<readonly string[]> {
    const { scope, deviceId } = this.#member;
    const target = { organizationId: scope.organizationId, workspaceId, deviceId };
    // Inspecting needs only the folder's id, so no discovery key is sent and the caller needs no
    // marker.
    return this.#member.wait(
      this.#repository.sharedWorkspaceCommand({ ...target, kind: 'inspect', discoveryKey: null }),
    );
  }

  /**
   * The key comes from the marker, so register, confirm and the two saves can be sent only by a
   * caller who has read one.
   */
  proof({ workspaceId, discoveryKey }: WorkspaceMarker) {
    const { scope, deviceId } = this.#member;
    return { organizationId: scope.organizationId, workspaceId, discoveryKey, deviceId };
  }

  /** Records where the folder lies here, so that other computers can find their copy of it. */
  async saveHint(entry: LinkedEntry): Promise<void> {
    const member = this.#member;
    // The catch sits inside wait: a failed location save is ignored, but a change of account still
    // ends the method.
    await member.wait(this.#saveLocation(entry).catch(() => undefined));
    const { directory, marker } = entry;
    const { platform } = member.options;
    const label = cutWhole((await member.describe(entry.localId)).displayName, MAX_LABEL_LENGTH);
    // Read afresh, so that the comparison and the expected revision below rest on the current
    // record and not on an old list.
    const hints = await this.loadHints();
    // There is one hint for each folder and platform, so a hint from another platform is left
    // alone.
    const old = hints.find((hint) => hint.workspaceId === marker.workspaceId && hint.platform === platform);
    if (old?.directory === directory && old.label === label) return;
    const hint = { platform, directory, label };
    // Revision 0 says that no record is expected to exist yet.
    const request = { ...this.proof(marker), ...hint, expectedRevision: old?.revision ?? 0 };
    const revision = await member.wait(this.#repository.saveSharedWorkspaceDiscoveryHint(request));
    const saved = { ...hint, workspaceId: marker.workspaceId, revision };
    // The replaced hint is dropped and the new one goes first, so cutting to the limit removes
    // from the far end.
    this.#hints = [saved, ...hints.filter((other) => other !== old)].slice(0, MAX_HINTS);
  }

  /** Without the provider's ids colleagues get no copy, and the connector may have been missing at the first try. */
  async completeLocations(): Promise<void> {
    // One entry at a time, because each save replaces the list that the next one reads. Without a
    // list no own record is found, so the save is tried and loads it.
    for (const entry of this.#member.state.entries.filter(isLinked)) {
      const own = this.#locations?.find(
        ({ mine, workspaceId }) => mine && workspaceId === entry.marker.workspaceId,
      );
      if (own?.location.itemId === undefined)
        await this.#member.wait(this.#saveLocation(entry).catch(() => undefined));
    }
  }

  async #saveLocation({ directory, marker }: LinkedEntry): Promise<void> {
    const { files, platform, resolveCloudFolderIds } = this.#member.options;
    const place = cloudFolderLocation(directory, await files.syncRoots(), platform);
    // The folder lies in no known cloud location, so there is nothing to record.
    if (place === null) return;
    const itemId = isGoogleLocation(place) ? await files.cloudItemId(directory) : null;
    const found = itemId === null ? place : { ...place, itemId };
    const records = this.#locations ?? (await this.loadLocations());
    const { workspaceId } = marker;
    const old = records.find((record) => record.mine && record.workspaceId === workspaceId);
    // The old record has an item id, and laying the current place over it changes nothing in the
    // comparison. The ids then still fit and need not be resolved again; after a move they are.
    const isResolved =
      old?.location.itemId !== undefined &&
      sameCloudFolderLocation(old.location, { ...old.location, ...place });
    const location = isResolved
      ? { ...old.location, ...found }
      : { ...found, ...(await resolveCloudFolderIds(found)) };
    // Avoids a write, and a new revision, when nothing has changed.
    if (old && sameCloudFolderLocation(old.location, location)) return;
    // Should the save fail, the revision here may be stale; the next try reads it again.
    this.#locations = undefined;
    const request = { ...this.proof(marker), location, expectedRevision: old?.revision ?? 0 };
    const revision = await this.#repository.saveSharedWorkspaceCloudLocation(request);
    this.#locations = [
      { workspaceId, location, revision, mine: true },
      ...records.filter((other) => other !== old),
    ];
  }

  get #repository() {
    return this.#member.options.cloud;
  }

  /**
   * The list function is called detached from the repository, so it must work without its own
   * this.
   */
  #read<Value>(list: (organizationId: string) => Promise<Value>): Promise<Value> {
    return this.#member.wait(list(this.#member.scope.organizationId));
  }
}
