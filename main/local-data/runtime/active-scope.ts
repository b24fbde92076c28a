import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { AutomationStore } from '../automations/store.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';
import type { SqliteDeviceStateRepository } from '../device/state-store.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import type { UsageOutboxes } from '../usage/outboxes.ts';
import type { ReceiptJournal } from './receipt-journal.ts';
import type { RefreshPositionStore } from './refresh-position.ts';

/** The stores of the open organization. One object for as long as it is open, so that a change of scope shows. */
export interface LocalDataAccess {
  readonly scope: LocalDataScope;
  readonly cache: SqliteLocalCacheRepository;
  readonly deviceState: SqliteDeviceStateRepository;
  readonly automationStore: AutomationStore;
}

/** Everything that ends with the scope. */
export interface ActiveScope {
  readonly scope: LocalDataScope;
  readonly connection: SqliteConnection;
  readonly access: LocalDataAccess;
  readonly position: RefreshPositionStore;
  readonly journal: ReceiptJournal;
  readonly usage: UsageOutboxes;
  /** Fires when the scope is about to be closed: whatever runs for it then stops. */
  closing: AbortSignal;
  /** When the cloud asked to be checked again, whatever a head check would say. */
  recheckAt: number | null;
  /** When the feed was last compared with what this device took from it. */
  comparedAt: number;
  /** Where the feed last named a long record: whoever reads that place again gets all of it. */
  longRevision?: number;
  olderFilesRemoved: boolean;
  /** The database, until its first load is on the disk for good. */
  firstLoadFile: string | null;
}
