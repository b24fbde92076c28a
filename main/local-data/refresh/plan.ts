import type { RevisionManifest } from '../../cloud/cache-protocol.ts';
import {
  assertNamespace,
  assertOpaqueId,
  isCacheScopeMarker,
  scopesEqual,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { CacheGeneration, CollectionCheckpoint } from '../cache/records.ts';
import { CacheRefreshError } from './request.ts';

/** A collection, or the scope marker, with its revision in the cloud. */
export interface ManifestEntry {
  readonly collection: string;
  readonly revision: number;
}

export type RefreshPlan =
  /** Nothing has changed. */
  | { readonly mode: null }
  | { readonly mode: 'bootstrap' | 'delta' }
  | {
      readonly mode: 'diff';
      readonly baseSnapshotToken: string;
      readonly collections: readonly ManifestEntry[];
      /** Null when the scope's marker is the same still. */
      readonly markers: Readonly<Record<string, number>> | null;
    };

/** Returns the manifest's entries in the order of their names, once it is sure whose they are. */
export function checkManifest(
  manifest: RevisionManifest,
  scope: LocalDataScope,
  maximumCollections: number,
): readonly ManifestEntry[] {
  const version: number = manifest.contractVersion;
  if (version !== 1) throw new CacheRefreshError('Remote cache refresh contract version is unsupported.');
  if (!scopesEqual(manifest.scope, scope)) {
    throw new CacheRefreshError('Remote revision manifest crossed the organization boundary.');
  }
  assertOpaqueId(manifest.snapshotToken, 'snapshotToken');
  const entries = Object.entries(manifest.collectionRevisions)
    .map(([collection, revision]) => ({ collection, revision }))
    .toSorted((left, right) => compareCodeUnits(left.collection, right.collection));
  for (const { collection, revision } of entries) {
    assertNamespace(collection, 'collection');
    if (!isWholeNumberWithin(revision, 0, Infinity)) {
      throw new CacheRefreshError(`collection revision ${collection} must be a nonnegative safe integer.`);
    }
  }
  if (entries.length > maximumCollections) {
    throw new CacheRefreshError('Remote revision manifest exceeds the collection bound.');
  }
  return entries;
}

export function checkpointMap(generation: CacheGeneration | null): ReadonlyMap<string, CollectionCheckpoint> {
  return new Map(generation?.checkpoints.map((checkpoint) => [checkpoint.collection, checkpoint]));
}

/**
 * Pages name no removals. A new scope marker tells that there were some, or that other records came into sight; it has
 * no checkpoint yet, so that everything is read anew.
 */
export function selectMode(active: CacheGeneration | null, entries: readonly ManifestEntry[]): RefreshPlan {
  const local = checkpointMap(active);
  if (active === null || local.size !== entries.length) return { mode: 'bootstrap' };
  if (entries.some((entry) => isUnreachable(local.get(entry.collection), entry)))
    return { mode: 'bootstrap' };
  const changed = entries.some(
    ({ collection, revision }) => local.get(collection)?.remoteRevision !== revision,
  );
  return { mode: changed ? 'delta' : null };
}

/** With the snapshot that the data came from, only what differs from it needs to be read, removals included. */
export function selectDiffPlan(
  active: CacheGeneration,
  entries: readonly ManifestEntry[],
  baseSnapshotToken: string,
  targetSnapshotToken: string,
): RefreshPlan {
  const local = checkpointMap(active);
  const collections = entries.filter(({ collection }) => !isCacheScopeMarker(collection));
  const markers = entries.filter(({ collection }) => isCacheScopeMarker(collection));
  const localMarkers = [...local.keys()].filter(isCacheScopeMarker).length;
  const isSameSet =
    local.size - localMarkers === collections.length &&
    [...local.values()].every(({ bootstrapComplete }) => bootstrapComplete) &&
    !collections.some((entry) => isUnreachable(local.get(entry.collection), entry));
  if (!isSameSet) return { mode: 'bootstrap' };

  const isChanged = ({ collection, revision }: ManifestEntry) =>
    local.get(collection)?.remoteRevision !== revision;
  const changed = collections.filter(isChanged);
  const markersChanged = markers.length !== localMarkers || markers.some(isChanged);
  if (changed.length === 0 && !markersChanged) return { mode: null };
  if (baseSnapshotToken === targetSnapshotToken) return { mode: 'bootstrap' };
  return {
    mode: 'diff',
    baseSnapshotToken,
    collections: markersChanged ? collections : changed,
    markers: markersChanged
      ? Object.fromEntries(markers.map(({ collection, revision }) => [collection, revision]))
      : null,
  };
}

/** Nothing leads on from a collection that is missing, unfinished or ahead of the cloud. */
function isUnreachable(checkpoint: CollectionCheckpoint | undefined, { revision }: ManifestEntry): boolean {
  return checkpoint === undefined || !checkpoint.bootstrapComplete || revision < checkpoint.remoteRevision;
}
