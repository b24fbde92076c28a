/*
 * Exercises the device state repository and the import of older state against real in-memory
 * databases with the migrations applied. Each test opens its own store, so nothing carries over
 * between them. Most go through the repository's own methods; where a change has to come from
 * elsewhere or the row count matters, they use SQL on the connection directly.
 */
import { expect, test } from 'vitest';
import type { JsonValue } from '../../contracts/values/json.ts';
import { applyLocalDataMigrations } from '../schema/cache-migrations.ts';
import { DeviceStateDecodeError } from '../scope/errors.ts';
import { SqliteConnection } from '../sqlite/connection.ts';
import { now, scope } from '../testing/cache-fixture.ts';
import { importLegacyDeviceState } from './durable.ts';
import { SqliteDeviceStateRepository } from './state-store.ts';

/**
 * Passes values through unchanged, so what a test reads back is what was stored. Tests override
 * single parts of it.
 */
const codec = { schemaVersion: 2, encode: (value: JsonValue) => value, decode: (value: JsonValue) => value };

function store(maximumJsonBytes?: number) {
  const connection = SqliteConnection.open(':memory:');
  applyLocalDataMigrations(connection);
  return { connection, state: new SqliteDeviceStateRepository(connection, maximumJsonBytes) };
}

const organization = { kind: 'organization', scope } as const;

test('a value comes back with the version it was written in, for the same account in any letter case', () => {
  const { state } = store();
  const address = { namespace: 'settings', key: 'one' };
  const account = (accountId: string) => ({ kind: 'account', accountId }) as const;
  // Written as version 1 although the shared codec is at version 2, to leave an older record
  // behind.
  state.set({
    ...address,
    scope: account(scope.accountId),
    codec: { ...codec, schemaVersion: 1 },
    value: 'old',
    updatedAt: now,
  });
  const accountId = scope.accountId.toUpperCase();
  const upgrading = {
    ...codec,
    // Returns the version it was handed, which shows that decoding gets the stored 1 and not the
    // codec's own 2.
    decode: (value: JsonValue, version: number) => [value, version],
  };
  expect(state.get({ ...address, scope: account(accountId), codec: upgrading })).toMatchObject({
    schemaVersion: 1,
    value: ['old', 1],
  });
  expect(state.get({ ...address, scope: { kind: 'device' }, codec })).toBeNull();
  // The count shows that the purge also matches the account id in the other letter case.
  expect(state.purgeAccount(accountId)).toBe(1);
});

test('a record that is remembered is decoded once, and shows each change whoever made it', () => {
  const { connection, state } = store();
  let decoded = 0;
  // Puts the running count into the value, so a repeated decode would show as a different number.
  const counting = { ...codec, remembers: true, decode: (value: JsonValue) => [value, (decoded += 1)] };
  const address = { scope: organization, namespace: 'chats', key: 'one' };
  const read = () => state.get({ ...address, codec: counting })?.value;
  state.set({ ...address, codec, value: 'first', updatedAt: now });
  expect([read(), read()]).toEqual([
    ['first', 1],
    ['first', 1],
  ]);
  // Goes past the repository, as another writer would, so a remembered value can't be kept up to
  // date by its own set method.
  connection.exec(`UPDATE device_state SET value_json = '"second"'`);
  expect(read()).toEqual(['second', 2]);
  // Changes the version along with the text; the count of 3 proves a new decode.
  connection.exec(`UPDATE device_state SET value_json = '"first"', schema_version = 3`);
  expect(read()).toEqual(['first', 3]);
});

test('credentials and oversized values stay out, and an unreadable value is told apart', () => {
  const { state } = store(100);
  const write =
    (namespace: string, key: string, value: JsonValue = 1) =>
    () =>
      state.set({ scope: organization, namespace, key, codec, value, updatedAt: now });
  // The first two pairs are refused for their namespace, the last for its key alone.
  for (const [namespace, key] of [
    ['harness-oauth', 'a'],
    ['x.Vault', 'a'],
    ['notes', 'Token'],
  ] as const) {
    expect(write(namespace, key)).toThrow(TypeError);
  }
  // This pair is accepted although its key resembles a refused one.
  write('cache-authority', 'tokens')();
  // The quotes count too: 99 characters make 101 bytes of JSON, over the limit of 100, while the
  // 98 below make exactly 100.
  expect(write('notes', 'long', 'x'.repeat(99))).toThrow(RangeError);
  write('notes', 'a', 'x'.repeat(98))();
  // Any error thrown while decoding should reach the caller as a DeviceStateDecodeError.
  const refusing = {
    ...codec,
    decode: () => {
      throw new Error('unknown form');
    },
  };
  expect(() => state.get({ scope: organization, namespace: 'notes', key: 'a', codec: refusing })).toThrow(
    DeviceStateDecodeError,
  );
});

test('chats are listed by last use, and a search finds matches beyond its first page', () => {
  const { state } = store();
  for (let index = 0; index < 130; index += 1) {
    const time = (second: number) => new Date(1_800_000_000_000 + second * 1000).toISOString();
    const value = {
      sessionId: `s${String(index).padStart(3, '0')}`,
      title: index === 3 ? 'The Plan' : 'Other',
      taskId: index % 2 === 0 ? 'task' : null,
      createdAt: time(index),
      lastUsedAt: index === 5 ? time(500) : null,
    };
    state.set({
      scope: organization,
      namespace: 'harness-sessions',
      key: `k${index}`,
      codec,
      value,
      updatedAt: now,
    });
  }
  const query = {
    scope,
    lifecycle: 'active',
    category: 'all',
    taskId: null,
    workspaceHandleId: null,
    query: '',
    limit: 3,
    cursor: null,
  } as const;
  // Only k5 has a last use, at second 500, which puts it ahead of k129, created at second 129. The
  // others rank by creation.
  expect(state.listHarnessSessionKeys(query)).toEqual(['k5', 'k129', 'k128']);
  // With a limit of 3, the match lies behind 126 more recent chats. The spaces and letter case of
  // the search don't matter.
  expect(state.listHarnessSessionKeys({ ...query, query: ' plan ' })).toEqual(['k3']);
  expect(state.listHarnessSessionKeys({ ...query, category: 'task', taskId: 'task' })).toEqual([
    'k128',
    'k126',
    'k124',
  ]);
  // Keys sort as text, not by number: k100 to k129 come before k98, so only k99 follows it.
  expect(
    state.listKeys({ scope: organization, namespace: 'harness-sessions', after: 'k98', limit: 200 }),
  ).toEqual(['k99']);
});

test('what older builds kept is taken over once, and never over what is newer', () => {
  const source = store();
  const target = store();
  // The import needs this table in the target, and the migrations don't leave one there, or this
  // statement would fail.
  target.connection.exec('CREATE TABLE device_state_imports (source TEXT PRIMARY KEY) STRICT');
  const write = ({ state }: typeof source, key: string, value: string, namespace = 'notes') =>
    state.set({ scope: organization, namespace, key, codec, value, updatedAt: now });
  for (let index = 0; index < 250; index += 1) write(source, `k${index}`, 'old');
  // Shares its key with a note but lies in a namespace that the import must leave behind.
  write(source, 'k0', 'old', 'cache-authority');
  write(target, 'k7', 'new');
  const take = () => importLegacyDeviceState(source.connection, target.connection, 'file');
  take();
  const read = (key: string) =>
    target.state.get({ scope: organization, namespace: 'notes', key, codec })?.value;
  expect([read('k7'), read('k249')]).toEqual(['new', 'old']);
  // 250 notes were offered and k7 was there already, so 249 came over; a copied cache-authority
  // record would make it 251.
  expect(target.connection.all('SELECT 1 FROM device_state')).toHaveLength(250);
  // Added after the first import, so it would only appear if the same source were read a second
  // time.
  write(source, 'later', 'old');
  take();
  expect(read('later')).toBeUndefined();
});
