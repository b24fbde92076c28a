/*
 * Answers which projects the signed-in member has from the mirrored records, and tells listeners
 * when those answers may differ. Each question passes one gate that checks the session, the
 * snapshot's phase and the scope before it touches the cache, and that turns a thrown error into
 * the empty answer. Change notices take another path: a key made from each published snapshot is
 * compared with the key before it.
 */
import { signedInScope, type DesktopSessionController } from '../../cloud/session.ts';
import { scopesEqual } from '../../contracts/cloud/local-data.ts';
import type { DesktopLocalDataRuntime } from '../runtime/runtime.ts';
import type { LocalDataSnapshot } from '../runtime/snapshot.ts';
import {
  memberProjectRecords,
  mirrorProjectEntry,
  projectFromCache,
  type MirrorAccess,
  type ProjectEntry,
} from './projects.ts';

const PROJECT_COLLECTIONS = ['projects', 'project_members'] as const;

/** Which projects the signed-in member has. It never fails: while nothing can be read, there are none. */
export interface MirrorProjectDirectory {
  privateProjectId(): string | null;
  get(projectId: string): ProjectEntry | null;
  list(): readonly ProjectEntry[];
  /** The listener is called whenever the answers may have changed. */
  subscribe(listener: () => void): () => void;
}

export function createMirrorProjectDirectory(
  localData: Pick<DesktopLocalDataRuntime, 'access' | 'snapshot' | 'subscribe'>,
  session: Pick<DesktopSessionController, 'snapshot'>,
): MirrorProjectDirectory {
  const read = <Value>(from: (access: MirrorAccess) => Value, nothing: Value): Value => {
    // Both are taken anew on each call, so an answer follows whatever scope is open now and
    // nothing is remembered between calls.
    const { access, snapshot } = localData;
    if (!access || session.snapshot.phase !== 'authenticated' || !isReadable(snapshot)) return nothing;
    // After a switch of organization the open data can still belong to the one before, and must
    // not answer for the new one.
    return scopesEqual(access.scope, signedInScope(session.snapshot))
      ? attempt(() => from(access), nothing)
      : nothing;
  };
  return {
    privateProjectId: () => read(privateProjectId, null),
    get: (projectId) => read((access) => mirrorProjectEntry(access, projectId), null),
    list: () =>
      read(
        (access) =>
          memberProjectRecords(access)
            .map(({ id }) => attempt(() => mirrorProjectEntry(access, id), null))
            .filter((entry) => entry !== null),
        [],
      ),
    subscribe(listener) {
      let known: string | null = null;
      return localData.subscribe((snapshot) => {
        const key = projectDataKey(snapshot);
        // The first snapshot only sets the baseline, so it calls nobody.
        const changed = known !== null && known !== key;
        known = key;
        if (changed) attempt(listener, undefined);
      });
    },
  };
}

/** Nobody has more than one; another member's stands here only by mistake. */
const PRIVATE_PROJECTS = 10;

/** One malformed project must not hide the member's own, which stands before all others. */
function privateProjectId(access: MirrorAccess): string | null {
  const { accountId, organizationId } = access.scope;
  for (const record of memberProjectRecords(access, PRIVATE_PROJECTS)) {
    const project = attempt(() => projectFromCache(record), null);
    if (
      project?.kind === 'private' &&
      project.createdBy === accountId &&
      project.organizationId === organizationId
    ) {
      return project.id;
    }
  }
  return null;
}

function projectDataKey(snapshot: LocalDataSnapshot): string {
  const { scope, collectionRevisions, cacheGenerationId } = snapshot;
  // Only these two collections count, so a new revision of tasks alone leaves the key as it was.
  // Without revisions, a new cache generation stands for a change.
  const data = collectionRevisions
    ? PROJECT_COLLECTIONS.map((name) => collectionRevisions[name] ?? null)
    : cacheGenerationId;
  return JSON.stringify([
    scope?.accountId ?? null,
    scope?.organizationId ?? null,
    isReadable(snapshot),
    data,
  ]);
}

function isReadable({ phase, cacheGenerationId }: LocalDataSnapshot): boolean {
  // During a refresh the earlier generation still answers; a first refresh has none yet.
  return phase === 'fresh' || phase === 'stale' || (phase === 'refreshing' && cacheGenerationId !== null);
}

function attempt<Value>(read: () => Value, otherwise: Value): Value {
  try {
    return read();
  } catch {
    return otherwise;
  }
}
