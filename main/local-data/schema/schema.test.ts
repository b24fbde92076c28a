/*
 * Runs the migration sets against real SQLite databases in memory, a new one for each test. The
 * tests pin the recorded checksums, show that a differing history is refused, and check that the
 * removal-key backfill reaches every row. An older database is made by applying only the first
 * part of LOCAL_DATA_MIGRATIONS.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { SqliteConnection } from '../sqlite/connection.ts';
import { LOCAL_DATA_MIGRATIONS, applyLocalDataMigrations } from './cache-migrations.ts';
import { applyLibraryUsageOutboxMigrations, applyPlanUsageOutboxMigrations } from './outbox-migrations.ts';
import { cacheRemovalKey } from './removal-key.ts';
import { validateMigrationSet } from './runner.ts';

const ORGANIZATION = 'AAAAAAAA-AAAA-4AAA-8AAA-AAAAAAAAAAAA';

let connection: SqliteConnection;
beforeEach(() => {
  connection = SqliteConnection.open(':memory:');
});
afterEach(() => connection.close());

// Any database out there refuses to open when one of these changes.
test('released migrations are what they were', () => {
  // All three sets go into the same database, which works because each keeps its history in a
  // table of its own.
  applyLocalDataMigrations(connection);
  applyLibraryUsageOutboxMigrations(connection);
  applyPlanUsageOutboxMigrations(connection);
  const checksums = (table: string) =>
    connection.all(`SELECT checksum FROM ${table}`).map((row) => row['checksum']);
  expect(
    ['local_schema_migrations', 'library_usage_outbox_schema_migrations', 'plan_usage_outbox_schema'].map(
      checksums,
    ),
  ).toMatchInlineSnapshot(`
    [
      [
        "82235e67c4a295dfc1ea2d6b693d9cd42ba50a72ef8cb885a72a49ee4143aa98",
        "b899948fda17a25ffedbcc16b63e95f727a16d290c26d01e0a3e3fe982a7ddac",
        "822a617f7076d5f34a85a5da3a6df52e1456621f25139aebabc71793545dd9a3",
        "56d09b1e9bd9b6bdf83044b4bc880ca548c84ca474c91677dd912f9e9f8e463a",
        "31a76ed83a983b93f8b2da9086bc5e91c6230df712cf288cbc3f6b555e32d891",
        "1b7d1e727f56e2b2478573d30b1b785709c4bff73be0397cae8cf98bfc1c345d",
      ],
      [
        "62a30e46b309c2aa02f2b34e66c430710bc9d829cff8fc2e030900ee04eaa1c9",
        "f1222cbe1b7f820d75233c23ed876d8b1cce40576def49bc337b43a03651bbff",
      ],
      [
        "03d037150168293cb7e871ae87bff0854cf4208a436c0574f643af6341972919",
      ],
    ]
  `);
  // A second run finds all six versions recorded, applies nothing and still answers the last
  // version.
  expect(applyLocalDataMigrations(connection)).toBe(6);
});

test('a database of another build is refused and not touched', () => {
  applyLocalDataMigrations(connection, LOCAL_DATA_MIGRATIONS.slice(0, 4));
  // Versions 1 and 2 still match, so the next run stops at 3, before it gets to apply 5 and 6.
  connection.run(`UPDATE local_schema_migrations SET checksum = 'other' WHERE version = 3`);
  expect(() => applyLocalDataMigrations(connection)).toThrow(
    'Previously applied local-data migration 3 does not match this build.',
  );
  // A set of two has no counterpart for version 3, so the answer is "newer" and the altered
  // checksum is not even looked at.
  expect(() => applyLocalDataMigrations(connection, LOCAL_DATA_MIGRATIONS.slice(0, 2))).toThrow(
    'Local-data database version 3 is newer than this application.',
  );
  // Four rows as before: neither refused run added to the history.
  expect(connection.all('SELECT version FROM local_schema_migrations')).toHaveLength(4);
  expect(() => validateMigrationSet([{ version: 2, name: 'second', sql: '' }])).toThrow('expected version 1');
});

test('older rows get their removal keys, whatever their number', () => {
  // Stops one short of the full set, so that the sixth migration meets rows that are already
  // there.
  applyLocalDataMigrations(connection, LOCAL_DATA_MIGRATIONS.slice(0, 5));
  const organization = ORGANIZATION.toLowerCase();
  connection.run(
    `INSERT INTO cache_generations (generation_id, account_id, organization_id, mode, state, created_at)
     VALUES ('g', 'account', @organization, 'bootstrap', 'building', '')`,
    { organization },
  );
  // With batches of 500, 1201 rows make two full batches and one of 201, so the backfill has to
  // pick up its position more than once.
  connection.run(
    `INSERT INTO cache_records (generation_id, organization_id, collection, record_id, revision, updated_at, payload_json)
     WITH RECURSIVE numbers (n) AS (VALUES (1) UNION ALL SELECT n + 1 FROM numbers WHERE n < 1201)
     SELECT 'g', @organization, 'tasks', 'r' || n, 1, '', '{}' FROM numbers`,
    { organization },
  );
  applyLocalDataMigrations(connection);
  const rows = connection.all('SELECT record_id AS id, removal_key AS key FROM cache_records');
  // Needed before the next check, since every() is true for an empty list.
  expect(rows).toHaveLength(1201);
  // The rows hold the organization id in lower case and this call passes it in upper case, so
  // equal keys also show that its case does not count.
  expect(rows.every(({ id, key }) => key === cacheRemovalKey(ORGANIZATION, 'tasks', String(id)))).toBe(true);
});
