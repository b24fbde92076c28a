/*
 * Serves revision manifests and snapshot pages for the older protocol versions. Two flags set at
 * construction choose which procedure is called and which collections the manifest must cover. A
 * caller checks the revisions and reads pages as separate steps; nothing is remembered in between.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { CloudTransport } from '../transport.ts';
import { CACHE_COLLECTIONS, SEPARATE_ACHIEVEMENT_COLLECTIONS } from './collections.ts';
import { assertScope, verifyReply } from './contract.ts';
import {
  parseManifest,
  readSnapshotPage,
  type RevisionManifest,
  type SnapshotPage,
  type SnapshotPageInput,
} from './snapshots.ts';

/** Versions 1, 2 and 4 of the cache protocol: whole snapshots and nothing else. */
export class CacheRefreshRepository {
  readonly #transport: CloudTransport;
  /** Achievements come another way. */
  readonly separateAchievements: boolean;
  /** The organization as a member sees it, without what only administrators do. */
  readonly memberSurface: boolean;

  constructor(transport: CloudTransport, separateAchievements = false, memberSurface = false) {
    this.#transport = transport;
    this.separateAchievements = separateAchievements;
    this.memberSurface = memberSurface;
  }

  async checkRevisions(scope: LocalDataScope, signal?: AbortSignal): Promise<RevisionManifest> {
    assertScope(scope);
    // The member surface is tested first and wins when both flags are set, giving '_v4';
    // achievements alone give '_v2', and neither gives the bare name.
    const version = this.memberSurface ? '_v4' : this.separateAchievements ? '_v2' : '';
    const input = { target_organization_id: scope.organizationId };
    const reply = await this.#transport.rpc(`check_cache_refresh_revisions${version}`, input, signal);
    // Depends on the achievements flag only, so a '_v4' manifest is held to either list according
    // to that flag.
    const required = this.separateAchievements ? SEPARATE_ACHIEVEMENT_COLLECTIONS : CACHE_COLLECTIONS;
    return verifyReply('Cache refresh service returned a malformed revision manifest.', () =>
      parseManifest(reply, scope, required, 'reject'),
    );
  }

  readPage(input: SnapshotPageInput, signal?: AbortSignal): Promise<SnapshotPage> {
    return readSnapshotPage(this.#transport, input, signal);
  }
}
