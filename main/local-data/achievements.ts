export type { ProductAction } from './achievements/actions.ts';
export type { AchievementAccess } from './achievements/open.ts';
export type { DeliveryItem, SyncState } from './achievements/outbox.ts';
export type { ImportedUnlock } from './achievements/unlocks.ts';
