/*
 * Damages the database files of five local stores on purpose and checks that each store still
 * opens with the rows that can be saved. A table of stores drives the broad test: it gives for
 * each one a way to open it and the SQL values to fill it with. A helper has the store create its
 * file, adds rows over a plain connection and closes everything, since pages are overwritten only
 * while nobody has the file open. The remaining tests cover damage met during use, a lost root
 * page and an interrupted replacement.
 */
import { randomUUID } from 'node:crypto';
import { readdirSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { MailCalendarStore } from '../../mail-calendar/store/store.ts';
import { MeetingsStore } from '../../meetings/store/meetings-store.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { openAchievements } from '../achievements/open.ts';
import { openDurableDeviceState } from '../device/durable.ts';
import { SqliteConnection } from '../sqlite/connection.ts';
import { findCostlyPages, overwritePage } from '../testing/damage.ts';
import { UsageOutboxes } from '../usage/outboxes.ts';

const scope = { accountId: randomUUID(), organizationId: randomUUID() };
/**
 * Two SQL literals in one string, so it fills two neighbouring columns wherever a row's values
 * include it.
 */
const OWNER = `'${scope.accountId}', '${scope.organizationId}'`;
const openConnection = (file: string) => SqliteConnection.open(file);
const ignore = () => undefined;
/** Some rows go on in pages of their own. */
const TEXT = `hex(zeroblob(CASE n % 10 WHEN 0 THEN 6000 ELSE 150 END))`;
/**
 * Here n runs from 1 to 40, so TEXT comes to 12,000 characters in rows 10, 20, 30 and 40 and to
 * 300 in the others. The values go in by position and must follow the table's column order.
 */
const rows = (values: string) =>
  `WITH RECURSIVE counted (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM counted WHERE n < 40)
   SELECT ${values} FROM counted`;

/**
 * Each `open` must give something with a `close`, at once or as a promise. The row of
 * `achievement_scopes` doesn't depend on n, so DISTINCT folds its forty copies into one.
 */
const STORES = {
  'the device state': {
    open: (cacheRoot: string) => openDurableDeviceState({ cacheRoot, openConnection, report: ignore }),
    tables: {
      device_state: `'device', 'device', NULL, NULL, 'notes', 'note ' || n, 1, json_quote(${TEXT}), 'now'`,
      template_automation_definitions: `'scope', n, ${TEXT}, 'now'`,
      template_automation_outbox: `'scope', n, 'now', ${TEXT}, 0`,
    },
  },
  'waiting usage': {
    // The cast hides the type check: a further service that `open` came to need would be undefined
    // here without a compile error.
    open: (folder: string) =>
      UsageOutboxes.open({ openConnection, reportUsageFailure: ignore } as never, scope, folder),
    tables: {
      library_usage_outbox: `'event ' || n, ${OWNER}, '${scope.accountId}', json_quote(${TEXT}), 1, 'now', 'now', 0, NULL`,
      library_usage_skill_receipts: `'event ' || n, hex(zeroblob(32))`,
      plan_usage_outbox: `'event ' || n, ${OWNER}, json_quote(${TEXT}), 'now', 0, NULL`,
    },
  },
  achievements: {
    open: async (cacheRoot: string) =>
      (await openAchievements({ cacheRoot, openConnection, onAchievementError: ignore }, scope)).connection,
    tables: {
      achievement_scopes: `DISTINCT ${OWNER}, 7, NULL, NULL, NULL, NULL, NULL, 0, NULL, NULL`,
      achievement_unlocks: `${OWNER}, 'key ' || n, 'now', 'desktop_run', hex(zeroblob(60)), 2, 1, 0, NULL`,
      achievement_runs: `${OWNER}, 'run ' || n, 'chat', 'now', 'now', 1, json_quote(hex(zeroblob(150)))`,
      achievement_action_receipts: `${OWNER}, 'event ' || n, 'now'`,
    },
  },
  'scheduled mail': {
    open: (folder: string) => MailCalendarStore.open(folder, scope, ignore),
    tables: {
      outbox: `'mail ' || n, 'account', json_quote(${TEXT}), 'now', 'scheduled', 0, NULL, 'now', 'now', NULL, NULL`,
      sync_state: `'hidden:' || n, ${TEXT}, 'now'`,
    },
  },
  meetings: {
    open: (folder: string) => MeetingsStore.open(folder, ignore),
    tables: {
      meetings: `'meeting ' || n, NULL, ${TEXT}, 'now', NULL, NULL, '[]', 'transcribing', NULL, NULL, 'now', ${OWNER}, 0, NULL`,
      meeting_transcripts: `'meeting ' || n, json_quote(${TEXT}), 1, 'now'`,
    },
  },
};

/** A store's file with rows in it, which nobody has open. */
async function filled({ open, tables }: (typeof STORES)[keyof typeof STORES]): Promise<[string, string]> {
  const folder = testFolder();
  // Opening the store once creates its file and tables; the inserts below rely on both.
  await (await open(folder)).close();
  // The stores keep their files at different depths, so the file is searched for by its ending.
  const name = readdirSync(folder, { recursive: true, encoding: 'utf8' }).find((entry) =>
    entry.endsWith('.sqlite3'),
  );
  const file = path.join(folder, name ?? '');
  const connection = openConnection(file);
  for (const [table, values] of Object.entries(tables))
    connection.exec(`INSERT INTO ${table} ${rows(values)}`);
  // When the last connection closes, SQLite folds a write-ahead log into the file, so damage done
  // later meets pages that hold the rows.
  connection.close();
  return [folder, file];
}

test.each(Object.entries(STORES))(
  'with any page of its file overwritten, %s opens and has what the others hold',
  async (_name, store) => {
    const [folder, file] = await filled(store);
    expect(await findCostlyPages(file, Object.keys(store.tables), () => store.open(folder))).toEqual([]);
    // Page 1 carries SQLite's file header and the root of its schema table. Here it is enough that
    // the store opens.
    await overwritePage(file, 1, 4096);
    await (await store.open(folder)).close();
  },
);

test('damage that shows only while the store is in use costs one call, and no scheduled mail', async () => {
  const [folder, file] = await filled(STORES['scheduled mail']);
  const connection = openConnection(file);
  // The root page is where the table's tree starts. No rows were put in `threads`, so losing it
  // costs no data.
  const threads = connection.get(`SELECT rootpage FROM sqlite_schema WHERE name = 'threads'`);
  connection.close();
  await overwritePage(file, Number(threads?.['rootpage']), 4096);
  const reported: unknown[] = [];
  const store = await MailCalendarStore.open(folder, scope, (error) => reported.push(error));
  // Opening doesn't touch the damaged page, so nothing has been reported yet.
  expect(reported).toEqual([]);
  expect(() => store.mail.thread('account', 'thread')).toThrow('malformed');
  // The same store object answers again, and null is right because no such thread was ever stored.
  expect(store.mail.thread('account', 'thread')).toBeNull();
  expect(store.outbox.deleteOutbox('mail 7', ['scheduled'])).toBe(true);
  store.close();
  expect(reported).toHaveLength(1);
  const reopened = await MailCalendarStore.open(folder, scope, ignore);
  // Mail 7 stays deleted, so the deletion made after the damage reached the disk. Mail 8 proves
  // that the outbox isn't simply empty.
  expect(reopened.outbox.deleteOutbox('mail 7', ['scheduled'])).toBe(false);
  expect(reopened.outbox.deleteOutbox('mail 8', ['scheduled'])).toBe(true);
  reopened.close();
});

test('meetings whose own page is lost keep their transcripts, and unfinished ones their owner', async () => {
  const folder = testFolder();
  const file = path.join(folder, 'durable/meetings.sqlite3');
  const startedAt = '2026-03-01T09:00:00.000Z';
  const line = { source: 'you', startSeconds: 0, endSeconds: 1, text: 'Hello' } as const;
  const before = await MeetingsStore.open(folder, ignore);
  // Both meetings get as far as 'transcribing', but only 'heard' is given a transcript; that
  // decides their status after the rescue.
  for (const id of ['heard', 'waiting']) {
    const details = { eventId: null, title: 'Review', scheduledEndAt: null, attendees: [] };
    before.create({ id, scope, startedAt, ...details }, startedAt);
    before.transition(id, 'transcribing', startedAt);
  }
  before.completeTranscription('heard', [line], startedAt);
  before.close();
  const connection = openConnection(file);
  const page = connection.get(`SELECT rootpage FROM sqlite_schema WHERE name = 'meetings'`)?.['rootpage'];
  connection.close();
  await overwritePage(file, Number(page), 4096);

  const after = await MeetingsStore.open(folder, ignore);
  // One without any summary chat would get one unasked.
  const heard = { id: 'heard', startedAt, status: 'transcribed', summarySessionId: expect.any(String) };
  // Searching by scope also proves that the owner survived. The match names only some fields, so
  // others, such as the title, may differ.
  expect(after.find(scope, { limit: 9 })).toMatchObject([
    heard,
    { id: 'waiting', startedAt, status: 'paused' },
  ]);
  expect(after.transcript('heard')).toEqual([line]);
  after.close();
});

test('a crash while a damaged file was being replaced loses nothing', async () => {
  const [folder, file] = await filled(STORES.meetings);
  // Stands for a crash after the damaged file was moved aside and before a new one took its place.
  renameSync(file, `${file}.rescued`);
  // The log of the damaged file, which must not be replayed over the new one.
  writeFileSync(`${file}-wal`, 'old');
  const store = await MeetingsStore.open(folder, ignore);
  // An empty database made at the usual path would give null here.
  expect(store.get('meeting 7')).not.toBeNull();
  store.close();
});
