/*
 * Runs the store against real SQLite, in memory except where links on disk are the point.
 * `storeWith` creates one meeting for each argument, and each test overrides just the fields that
 * it checks. Reading back through the public methods shows what status changes, deletions and
 * searches leave behind.
 */
import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { applyMigrations, SqliteConnection } from '../../local-data/sqlite.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { JONAS, MARA } from '../testing/harness.ts';
import { MeetingStatusError, type MeetingSearch } from './meeting.ts';
import { MeetingsStore, type NewMeeting } from './meetings-store.ts';
import { MEETINGS_MIGRATIONS } from './migrations.ts';

/**
 * 23:30 UTC on 1 March is already 00:30 on 2 March in Berlin, so a path built from the wrong time
 * zone shows the wrong day.
 */
const NOW = '2026-03-01T23:30:00.000Z';
/**
 * The umlauts and the sharp s take two bytes each in UTF-8, so a size counted in characters would
 * fail the storage check.
 */
const LINE = { source: 'you', startSeconds: 0, endSeconds: 1, text: 'Grüß Gott' } as const;

function storeWith(...meetings: Partial<NewMeeting>[]): MeetingsStore {
  const store = new MeetingsStore(SqliteConnection.open(':memory:'), 'Europe/Berlin');
  const base = { id: 'm', scope: MARA, eventId: null, title: 'Review', startedAt: NOW, scheduledEndAt: null };
  for (const meeting of meetings) store.create({ ...base, attendees: [], ...meeting }, NOW);
  return store;
}

test.each([
  ['durable', 'elsewhere/', 'Unsafe durable state root'],
  ['durable/meetings.sqlite3', 'durable/other', 'Unsafe meetings database file'],
])('a link at %s is not followed', async (link, target, message) => {
  // The second case puts its target inside `durable`, so that folder is real and `open` gets as
  // far as checking the file.
  const folder = testFolder({ [target]: '' });
  symlinkSync(path.join(folder, target), path.join(folder, link));
  await expect(MeetingsStore.open(folder, () => undefined)).rejects.toThrow(message);
});

test.each([
  [{ title: 'Q3: plan/review...', eventId: 'e1' }, 'Q3 plan review [e1]'],
  [{ title: '../..\\\u0007[]' }, 'Meeting [m]'],
  [{ title: `${'x'.repeat(59)}🙂` }, `${'x'.repeat(59)} [m]`],
])('the summary path of %j is fixed at the start, on the local day', (meeting, name) => {
  const store = storeWith(meeting);
  // Renaming before the read proves that the path was stored at creation and not worked out from
  // the current title.
  store.rename(MARA, 'm', 'Other', NOW);
  expect(store.get('m')?.summaryPath).toBe(`Meetings/2026-03-02 ${name}/summary.md`);
});

test('a row of the first version reads with the UTC day, its sound attendees and no scope', () => {
  const connection = SqliteConnection.open(':memory:');
  // Only the first migration has run when the row goes in, so its eleven values match that table.
  // The store's constructor then applies the others.
  applyMigrations(connection, MEETINGS_MIGRATIONS.slice(0, 1));
  connection.run(
    `INSERT INTO meetings VALUES ('m', NULL, 'Old', @now, NULL, NULL, @attendees, 'summarized', NULL, NULL, @now)`,
    { now: NOW, attendees: JSON.stringify([{ name: 'No address' }, { name: 7, address: 'a@b.example' }]) },
  );
  const store = new MeetingsStore(connection, 'Europe/Berlin');
  expect(store.get('m')).toMatchObject({
    scope: null,
    attendees: [{ name: null, address: 'a@b.example' }],
    summaryPath: 'Meetings/2026-03-01 Old [m]/summary.md',
  });
  // A caller without a scope does not get a meeting without one: two nulls do not count as a
  // match.
  expect(store.getInScope(null, 'm')).toBeNull();
});

test('batches last while the meeting is active, and only then may it be deleted', () => {
  const store = storeWith({});
  store.saveTranscriptionBatch('m', { source: 'you', index: 0, outcome: 'transcribed', lines: [LINE] }, NOW);
  // The meeting is still 'recording', so the change of status is refused before any transcript is
  // written.
  expect(() => store.completeTranscription('m', [LINE], NOW)).toThrow(MeetingStatusError);
  store.transition('m', 'transcribing', NOW, { endedAt: NOW });
  // A cutoff late in 2029 is far past the start of the meeting, so its status is all that keeps
  // it.
  expect([store.deleteAll(MARA), store.deleteOlderThan(MARA, 30, Date.parse('2030-01-01'))]).toEqual([
    [],
    [],
  ]);
  expect([store.transcript('m'), store.transcriptionBatches('m').length]).toEqual([null, 1]);

  expect(store.completeTranscription('m', [LINE], NOW)).toMatchObject({
    status: 'transcribed',
    endedAt: NOW,
  });
  expect(store.transcriptionBatches('m')).toEqual([]);
  expect(store.storageSummary(MARA)).toEqual({
    meetings: 1,
    bytes: Buffer.byteLength(JSON.stringify([LINE])),
  });
  // The transcript goes with its meeting through the cascading foreign key.
  expect([store.deleteAll(MARA), store.transcript('m')]).toEqual([['m'], null]);
});

test.each<[Partial<MeetingSearch>, string[]]>([
  [{}, ['c', 'b', 'a']],
  [{ limit: 0 }, []],
  [{ limit: 1, query: ' ÉLIF ' }, ['a']],
  [{ eventId: 'e' }, ['b']],
  [{ from: '2026-01-02T00:00:00.000Z', to: '2026-01-03T00:00:00.000Z' }, ['b']],
])('search %j', (search, ids) => {
  // 'other' fits both the text and the event searches, so it would show up if the scope were
  // ignored. 'b' and 'c' start exactly on the range's two ends: the first is included, the second
  // is not.
  const store = storeWith(
    { id: 'a', startedAt: '2026-01-01T00:00:00.000Z', attendees: [{ name: 'Élif', address: 'e@b.example' }] },
    { id: 'b', startedAt: '2026-01-02T00:00:00.000Z', eventId: 'e' },
    { id: 'c', startedAt: '2026-01-03T00:00:00.000Z' },
    { id: 'other', scope: JONAS, title: 'Élif', eventId: 'e' },
  );
  expect(store.find(MARA, { limit: 10, ...search }).map(({ id }) => id)).toEqual(ids);
});
