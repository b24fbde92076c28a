/** The local data of the open organization, and when it is refreshed. */
export { DesktopLocalDataRuntime } from './runtime/runtime.ts';
export type { DesktopLocalDataRuntimeOptions } from './runtime/options.ts';
export { DesktopLocalDataRuntimeError, localObstacle } from './runtime/errors.ts';
export type { LocalDataAccess } from './runtime/active-scope.ts';
export type { AppliedReceipt } from './runtime/receipts.ts';
export type { LocalDataPhase, LocalDataSnapshot, RefreshRetry } from './runtime/snapshot.ts';
export { cacheRefreshSource } from './refresh/fallback.ts';
export type { CacheRefreshSource } from './refresh/source.ts';
export type { LibraryUsageDelivery, PlanUsageDelivery, UsageFlush } from './usage/delivery.ts';
export { DesktopLocalDataRefreshLifecycle } from './refresh/schedule.ts';
export type { RefreshLifecycleOptions, RefreshReason } from './refresh/schedule.ts';
