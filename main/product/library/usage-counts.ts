/*
 * Fetches usage counts for a list of Library items and checks the answer before passing it on. The
 * request must be for the scope of the current session and name each item once, and the rows must
 * then match the request one to one. A mismatch fails the whole call, so the caller never gets a
 * partial map.
 */
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { DesktopSessionController } from '../../cloud/session.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import { activeScope } from '../context/active-scope.ts';

export interface LibraryMetrics {
  /** Returns a count for each of the items, or fails. */
  loadUsageCounts(
    scope: LocalDataScope,
    branchIds: readonly string[],
    signal?: AbortSignal,
  ): Promise<ReadonlyMap<string, number>>;
}

/** How often the organization has used its Library items. */
export class CloudDesktopLibraryMetricsAdapter implements LibraryMetrics {
  readonly #library: Pick<LibraryRepository, 'loadUsageCounts'>;
  readonly #session: Pick<DesktopSessionController, 'snapshot'>;

  constructor(
    library: Pick<LibraryRepository, 'loadUsageCounts'>,
    session: Pick<DesktopSessionController, 'snapshot'>,
  ) {
    this.#library = library;
    this.#session = session;
  }

  async loadUsageCounts(scope: LocalDataScope, branchIds: readonly string[], signal?: AbortSignal) {
    signal?.throwIfAborted();
    // Taken once, so both checks below look at the same state of the session.
    const { snapshot } = this.#session;
    const active = activeScope(snapshot);
    if (
      !scopesEqual(active, scope) ||
      !snapshot.organizations.some(({ id }) => id === active?.organizationId)
    ) {
      throw new CloudSupabaseError('permission_denied', 'Library metric scope is not active.');
    }
    // Stands after the scope check, so an empty request for another scope still fails.
    if (branchIds.length === 0) return new Map<string, number>();
    const asked = new Set(branchIds);
    if (asked.size < branchIds.length) {
      throw new CloudSupabaseError('invalid_argument', 'Library metric identifiers are invalid.');
    }
    const rows = await this.#library.loadUsageCounts(scope.organizationId, branchIds, signal);
    // Notices an abort that came during the request, even if the rows arrived.
    signal?.throwIfAborted();
    const counts = new Map(rows.map(({ branchId, usageCount }) => [branchId, usageCount]));
    // The map drops repeats, so rows for a and a leave one entry against two rows and are refused.
    // So is a row for an item that was not asked for.
    if (counts.size < rows.length || rows.some(({ branchId }) => !asked.has(branchId))) {
      throw new CloudSupabaseError('unavailable', 'Library usage metrics are malformed.');
    }
    // With repeats and strangers ruled out, a smaller map means missing items: a and b asked, only
    // a returned, gives 1 against 2.
    if (counts.size < asked.size) {
      throw new CloudSupabaseError(
        'permission_denied',
        'Library usage metrics are unavailable for one or more branches.',
      );
    }
    return counts;
  }
}
