/*
 * Builds the runtime that holds the organization's data on this device, and the schedule that
 * keeps it fresh. Both funnel their failures into diagnostics, and both treat one failure
 * specially: when the backend denies permission, onRefusal is called as well as the record being
 * written. The runtime comes first, because keepLocalDataFresh takes it as an argument and starts
 * the schedule before returning it. Usage deliveries and cache removals are reported through the
 * same recorder.
 */
import path from 'node:path';
import type { CloudSupabaseClient } from '../cloud-client/client.ts';
import { CloudSupabaseError } from '../cloud/errors.ts';
import { emitOperationDiagnostic } from '../support/request-diagnostics.ts';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import {
  cacheRefreshSource,
  DesktopLocalDataRefreshLifecycle,
  DesktopLocalDataRuntime,
} from '../local-data/runtime.ts';

/**
 * Shared by both functions below, although the refresh schedule takes only record and onRefusal
 * from it.
 */
interface LocalDataOptions {
  readonly userDataPath: string;
  readonly projectionRoot: string;
  readonly readBootId: () => Promise<string | null>;
  readonly record: RecordDiagnostic;
  /** The backend answered, and does not let the member read the organization's data. */
  readonly onRefusal: () => void;
}

export function createLocalData(
  cloud: CloudSupabaseClient,
  { userDataPath, projectionRoot, readBootId, record, onRefusal }: LocalDataOptions,
): DesktopLocalDataRuntime {
  return new DesktopLocalDataRuntime({
    cacheRoot: path.join(userDataPath, 'collaborative-cache'),
    projectionRoot,
    readBootId,
    remote: cacheRefreshSource(cloud, (from, to) =>
      emitOperationDiagnostic(record, {
        level: 'warning',
        component: 'local-data',
        code: 'cache-protocol.fallback',
        attributes: { from, to },
      }),
    ),
    libraryUsageDelivery: cloud.libraryUsage,
    planUsageDelivery: {
      recordPlanUsage: (organizationId, events, signal) =>
        cloud.planProviders.recordUsage(organizationId, events, signal),
    },
    // Recorded as information rather than a warning, since the code treats a failed delivery as
    // postponed and not as lost.
    onLibraryUsageDeliveryError: (error) =>
      emitOperationDiagnostic(record, {
        level: 'info',
        component: 'local-data',
        code: 'usage-delivery.postponed',
        attributes: safeErrorDetails(error),
      }),
    onAchievementError: (error) => reportAchievementFailure(record, 'achievement_local_unavailable', error),
    // The stage becomes part of the diagnostic's code, so failures of different stages can be told
    // apart. The record is written before onRefusal runs, whatever that callback then does to the
    // data.
    onRefreshError(stage, error) {
      reportRefreshFailure(record, `${stage}-failed`, error);
      if (isRefusal(error)) onRefusal();
    },
    onSupersededCacheRemoval: ({ removed, bytes, kept }) => {
      // Several files are often kept for the same reason, so each reason is listed once. With
      // three files removed and two kept for one shared reason, the result is a 'cache-files.kept'
      // warning with files 3, kept 2 and a single entry in keptReasons.
      const reasons = [...new Set(kept.map(({ reason }) => reason))];
      emitOperationDiagnostic(record, {
        level: kept.length === 0 ? 'info' : 'warning',
        component: 'local-data',
        code: kept.length === 0 ? 'cache-files.removed' : 'cache-files.kept',
        attributes: {
          files: removed.length,
          bytes,
          kept: kept.length,
          ...(kept.length > 0 && { keptReasons: reasons.join(',') }),
        },
      });
    },
  });
}

/** Keeps the open organization's copy up to date. Returns the schedule, which runs already. */
export function keepLocalDataFresh(
  localData: DesktopLocalDataRuntime,
  { record, onRefusal }: Pick<LocalDataOptions, 'record' | 'onRefusal'>,
  recheckDisplayData: () => Promise<void>,
): DesktopLocalDataRefreshLifecycle {
  const schedule = new DesktopLocalDataRefreshLifecycle({
    localData,
    // Scheduled refreshes report here and not through the runtime's onRefreshError, so the check
    // for a refusal has to be made in this place too.
    onRefreshFailure(reason, error) {
      reportRefreshFailure(record, `${reason}-refresh-unavailable`, error);
      if (isRefusal(error)) onRefusal();
    },
    onBackstop: () => void recheckDisplayData(),
  });
  // Already running when the caller receives it, so the caller takes over the duty of stopping it.
  schedule.start();
  return schedule;
}

/**
 * Coalesced, unlike the refresh failures below, so that an achievement problem that keeps
 * recurring does not fill the record.
 */
export function reportAchievementFailure(record: RecordDiagnostic, code: string, error: unknown): void {
  emitOperationDiagnostic(record, {
    level: 'warning',
    component: 'local-data',
    code,
    attributes: safeErrorDetails(error),
    coalesce: true,
  });
}

function isRefusal(error: unknown): boolean {
  // Only an explicit denial counts. A network failure or any other error says nothing about the
  // member's rights and must not trigger onRefusal.
  return error instanceof CloudSupabaseError && error.code === 'permission_denied';
}

function reportRefreshFailure(record: RecordDiagnostic, code: string, error: unknown): void {
  emitOperationDiagnostic(record, {
    level: 'warning',
    component: 'product-data-refresh',
    code,
    attributes: safeErrorDetails(error),
  });
}
