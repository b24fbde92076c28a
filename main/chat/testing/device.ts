/*
 * Builds device storage for tests on a migrated in-memory database, with a store for chat bindings
 * on top. Each call of `openDevice` has its own connection, but all share one `scope`, which
 * policy.ts uses as well.
 */
import { onTestFinished } from 'vitest';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { DeviceStateHarnessSessionBindingStore } from '../../harness-state/bindings.ts';
import { chatBinding } from '../../harness-state/testing/binding.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import { SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import { applyLocalDataMigrations } from '../../local-data/schema/cache-migrations.ts';
import { SqliteConnection } from '../../local-data/sqlite.ts';
import { uuid } from '../../support/testing/uuid.ts';

export const scope: LocalDataScope = { accountId: uuid(1), organizationId: uuid(2) };

/** Real device state and chat bindings, in memory. */
export function openDevice() {
  const connection = SqliteConnection.open(':memory:');
  // Registers the closing with the running test, so `openDevice` must be called from within one.
  onTestFinished(() => connection.close());
  // The tables have to exist before the repository is used.
  applyLocalDataMigrations(connection);
  const access = { scope, deviceState: new SqliteDeviceStateRepository(connection, 1_000_000) };
  // The store gets this holder and not the access itself, so a test can set `access` to null after
  // the store is built.
  const localData: { access: DeviceAccess | null } = { access };
  const bindings = new DeviceStateHarnessSessionBindingStore(localData);
  const bind = (sessionId: string, fields: Record<string, unknown> = {}) =>
    bindings.save(chatBinding(sessionId, scope.organizationId, fields));
  return { access, localData, bindings, bind };
}
