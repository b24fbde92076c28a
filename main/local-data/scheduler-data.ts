/*
 * Narrows the stream of snapshots to the changes that matter for scheduling. Each snapshot is
 * reduced to a key of scope, phase and revisions and to the number of the last change summary that
 * touched a scheduling collection. The listener runs when either differs from the remembered pair;
 * the first snapshot only fills that pair.
 */
import { compareCodeUnits } from '../contracts/values/text.ts';
import type { DesktopLocalDataRuntime } from './runtime/runtime.ts';
import type { LocalDataSnapshot } from './runtime/snapshot.ts';

const IGNORED_REVISIONS: ReadonlySet<string> = new Set([
  'task_comments',
  'local_people',
  'local_library_usage',
]);
const SCHEDULING_COLLECTIONS = ['tasks', 'workflows', 'workflow_board_instances', 'workflow_members'];

function schedulerDataKey({
  scope,
  phase,
  cacheGenerationId,
  collectionRevisions,
}: LocalDataSnapshot): string {
  const revisions = Object.entries(collectionRevisions ?? {})
    .filter(([collection]) => !IGNORED_REVISIONS.has(collection))
    .toSorted(([left], [right]) => compareCodeUnits(left, right));
  // Refreshing, fresh, stale and empty all become 'active', so moving between them wakes nobody by
  // itself. The generation's id counts only while there are no revisions; otherwise a new
  // generation with equal revisions gives the same key.
  return JSON.stringify([
    scope?.accountId,
    scope?.organizationId,
    phase === 'closed' || phase === 'activating' ? phase : 'active',
    cacheGenerationId !== null,
    collectionRevisions ? revisions : cacheGenerationId,
  ]);
}

/** A receipt changes records without moving a revision. */
function schedulingSummarySequence({ cacheChanges }: LocalDataSnapshot): number {
  const isTouched = SCHEDULING_COLLECTIONS.some((collection) => {
    const change = cacheChanges?.collections[collection];
    // An incomplete summary counts as touched even with no records listed, as it may leave some
    // out.
    return change !== undefined && (!change.complete || change.records.length > 0);
  });
  return isTouched ? (cacheChanges?.sequence ?? 0) : 0;
}

/** Calls the listener only when the data that a scheduler works from may have changed. */
export function subscribeSchedulerData(
  localData: Pick<DesktopLocalDataRuntime, 'subscribe'>,
  listener: () => void,
): () => void {
  let known: { readonly key: string; readonly sequence: number } | undefined;
  return localData.subscribe((snapshot) => {
    const before = known;
    // A snapshot without a relevant summary yields 0. The maximum keeps the number from falling:
    // after 7, a 0 leaves 7 and is no change.
    const sequence = Math.max(before?.sequence ?? 0, schedulingSummarySequence(snapshot));
    known = { key: schedulerDataKey(snapshot), sequence };
    if (before && (before.key !== known.key || before.sequence !== sequence)) listener();
  });
}
