/*
 * Runs both device stores against a migrated in-memory SQLite database. The first test follows one
 * tool label through repeated calls, an unreadable row and a failing write. The second checks that
 * clearing is limited to one chat and that a changed account is refused.
 */
import { expect, test, vi } from 'vitest';
import { HarnessSessionIdSchema } from '../contracts/harness/identifiers.ts';
import { OrganizationIdSchema } from '../contracts/values/identifiers.ts';
import { SqliteDeviceStateRepository } from '../local-data/device-state.ts';
import { applyLocalDataMigrations } from '../local-data/schema/cache-migrations.ts';
import { SqliteConnection } from '../local-data/sqlite/connection.ts';
import { scope } from '../local-data/testing/cache-fixture.ts';
import { emptyEntry } from './accounting/totals.ts';
import { DeviceStateAccountingStore, DeviceStateToolDisplayHistory } from './stores.ts';

function device() {
  const connection = SqliteConnection.open(':memory:');
  applyLocalDataMigrations(connection);
  // The stores keep this object itself, so a test can replace `access` later and they will see the
  // change.
  return { connection, access: { scope, deviceState: new SqliteDeviceStateRepository(connection) } };
}

test('a call keeps its first label, and one that cannot be read or stored counts as none', () => {
  const data = device();
  const history = new DeviceStateToolDisplayHistory(data, scope.organizationId);
  const shown = (displayName: string, chat = 'ses_1') =>
    history.resolve({
      organizationId: OrganizationIdSchema.parse(scope.organizationId),
      sessionId: HarnessSessionIdSchema.parse(chat),
      partId: 'prt_1',
      callId: 'call_1',
      toolName: 'crm_list',
      descriptor: { source: 'external_mcp', mcpServerId: null, mcpToolId: null, displayName },
    })?.displayName;
  // The same call in `ses_1` keeps `First`, while `ses_2` has a history of its own.
  expect([shown('First'), shown('Second'), shown('Other', 'ses_2')]).toEqual(['First', 'First', 'Other']);
  // Raises the version of the stored rows, so the codec can no longer read them and the label
  // passed in is returned.
  data.connection.exec('UPDATE device_state SET schema_version = 2');
  expect(shown('Current')).toBe('Current');
  vi.spyOn(data.access.deviceState, 'set').mockImplementation(() => {
    throw Object.assign(new Error('No space left'), { code: 'ENOSPC' });
  });
  // Needs a chat without a row: in `ses_1` the unreadable label would end the lookup before any
  // write was tried.
  expect(shown('Unsaved', 'ses_3')).toBe('Unsaved');
});

test("clearing a long chat's accounting leaves the others, and another member gets nothing", () => {
  const data = device();
  const store = new DeviceStateAccountingStore(data, scope.organizationId);
  for (let index = 0; index < 450; index += 1) store.set('ses_1', `message:${index}`, emptyEntry('ses_1'));
  store.set('ses_2', 'summary', emptyEntry('ses_2'));
  // `clear` opens a transaction of its own, so this also covers one nested in another.
  store.transaction(() => store.clear('ses_1'));
  expect(data.connection.all('SELECT state_key FROM device_state')).toHaveLength(1);
  // Only the account differs here. The organization still matches, yet reading must throw and not
  // return null.
  data.access = { ...data.access, scope: { ...scope, accountId: scope.organizationId } };
  expect(() => store.get('ses_2', 'summary')).toThrow('The accounting account or organization changed.');
});
