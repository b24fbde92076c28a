/*
 * Runs DesktopLocalDataRuntime against real SQLite files in a temporary folder, with ModelCloud as
 * the backend. The hooks give each test its own folder, cloud and list of runtimes, and start()
 * builds a runtime on that folder, so calling it again after a shutdown acts as a restart on the
 * same saved files. Tests steer the outcome by wrapping the cloud's reads, by moving an injected
 * clock, or by changing files between two starts. They then compare snapshots, cached payloads and
 * the files left on disk. Whoever edits files by hand has to shut the runtime down first.
 */
import { randomUUID } from 'node:crypto';
import { appendFile, cp, mkdir, mkdtemp, open, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FeedPage } from '../../cloud/cache-protocol.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { AuthoritativeRecord } from '../cache/records.ts';
import { organizationDirectories } from '../scope/folders.ts';
import { wrapReads } from '../refresh/source.ts';
import { SqliteConnection } from '../sqlite/connection.ts';
import { ModelCloud } from '../testing/model-cloud.ts';
import { noteAddress } from '../testing/notes.ts';
import { servedBy } from '../testing/protocols.ts';
import { libraryUse } from '../testing/usage.ts';
import { DesktopLocalDataRuntime } from './runtime.ts';
import type { DesktopLocalDataRuntimeOptions } from './options.ts';

/**
 * Its controller is not kept, so nothing can abort this signal. Tests about cancelling make a
 * controller of their own.
 */
const signal = new AbortController().signal;

let folder: string;
let cloud: ModelCloud;
let runtimes: DesktopLocalDataRuntime[];
// The task 'one' with the title 'One' is in the cloud before a test begins, and many expectations
// below count on it.
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'runtime-'));
  cloud = new ModelCloud();
  cloud.save('tasks', 'one', { title: 'One' });
  runtimes = [];
});
// Runtimes shut down before the folder goes, because they hold database files open in it. Some
// tests have shut theirs down already, so a second shutdown has to be harmless.
afterEach(async () => {
  await Promise.all(runtimes.map((runtime) => runtime.shutdown()));
  await rm(folder, { recursive: true, force: true });
});

/** As after a start of the application. */
function start(options: Partial<DesktopLocalDataRuntimeOptions> = {}): DesktopLocalDataRuntime {
  // The options come last, so a test can replace the remote or even the cache root. Two calls
  // without options share the same folders, which is what makes the second one a restart.
  const runtime = new DesktopLocalDataRuntime({
    cacheRoot: path.join(folder, 'cache'),
    projectionRoot: path.join(folder, 'projection'),
    remote: cloud,
    ...options,
  });
  runtimes.push(runtime);
  return runtime;
}

/**
 * Fails after a turn of the event loop's microtasks, as a request would, and not synchronously at
 * the call.
 */
async function unreachable(): Promise<never> {
  await Promise.resolve();
  throw new CloudSupabaseError('unavailable', 'The network is away.');
}

const offline = { checkFeedHead: unreachable, readFeedBootstrap: unreachable, readFeedPage: unreachable };

/**
 * A function and not a constant, because folder and cloud are replaced before each test.
 */
const scopeFolder = () => organizationDirectories(path.join(folder, 'cache'), cloud.scope).directoryPath;
const databaseFile = () => path.join(scopeFolder(), 'cache-v6.sqlite3');
/**
 * Undefined both when the record is absent and when no scope is open, so a test can poll it while
 * the cache is being replaced.
 */
const task = (runtime: DesktopLocalDataRuntime, id: string) =>
  runtime.access?.cache.getRecord(cloud.scope, 'tasks', id)?.payload;

/** Overwrites the page at which the records begin. */
async function damageRecords(database: string): Promise<void> {
  // SQLite numbers its pages from one, hence the subtraction: with a page size of 4096, root page
  // 5 begins at byte 16384. The schema is on page one and stays whole, so the database still opens
  // and the damage shows only when the table is read.
  const connection = SqliteConnection.open(database);
  const pageSize = Number(connection.get('PRAGMA page_size')?.['page_size']);
  const table = connection.get(`SELECT rootpage FROM sqlite_schema WHERE name = 'cache_records'`);
  // The connection is closed before the file is written directly, so SQLite has no part in the
  // overwriting.
  connection.close();
  const file = await open(database, 'r+');
  await file.write(Buffer.alloc(pageSize, 7), 0, pageSize, (Number(table?.['rootpage']) - 1) * pageSize);
  await file.close();
}

test('saved data is there at the next start without a network, and follows the cloud once it is back', async () => {
  const first = start();
  const filled = await first.activate(cloud.scope, signal);
  expect(filled).toMatchObject({
    phase: 'fresh',
    projection: { cacheGenerationId: filled.cacheGenerationId },
  });
  await first.shutdown();

  // Only the head check is switched off and on. While it fails, the second start has nothing but
  // the files of the first to show.
  let isOnline = false;
  const second = start({
    remote: {
      checkFeedHead: async (scope, known) =>
        isOnline ? cloud.checkFeedHead(scope, known) : offline.checkFeedHead(),
      readFeedBootstrap: async (input) => cloud.readFeedBootstrap(input),
      readFeedPage: async (input) => cloud.readFeedPage(input),
    },
  });
  expect(await second.activate(cloud.scope, signal)).toMatchObject({ phase: 'stale' });
  expect(task(second, 'one')).toEqual({ title: 'One' });
  // With saved data at hand a failed refresh resolves with an error code in the snapshot. Without
  // any it rejects, as a later test shows.
  expect(await second.refresh(signal)).toMatchObject({
    phase: 'stale',
    errorCode: 'refresh_unavailable',
    refreshRetry: { kind: 'transient' },
  });

  isOnline = true;
  cloud.save('tasks', 'one', { title: 'Two' });
  // The snapshot names the changed record, so a view can update that one alone.
  expect(await second.refresh(signal)).toMatchObject({
    phase: 'fresh',
    cacheChanges: {
      origin: 'refresh',
      collections: { tasks: { complete: true, records: [{ id: 'one', displayOnly: true, deleted: false }] } },
      workflowAccess: { complete: true, policyUnchanged: true, taskIds: [] },
    },
  });
  expect(task(second, 'one')).toEqual({ title: 'Two' });
});

test('polling keeps to the pause that the backend asks for, five minutes at most, and a member does not', async () => {
  let isBusy = false;
  // A day is 86,400,000 ms, but the pause is cut to 300,000 ms. With the clock fixed at 1,000,
  // notBefore becomes 301,000.
  const aDay = { retryAfterMilliseconds: 86_400_000 };
  const runtime = start({
    now: () => 1000,
    remote: wrapReads(cloud, async (_, abort, call) => {
      if (isBusy) throw new CloudSupabaseError('rate_limited', 'Come back tomorrow.', aDay);
      return call(abort);
    }),
  });
  await runtime.activate(cloud.scope, signal);
  isBusy = true;
  expect(await runtime.refresh(signal)).toMatchObject({ refreshRetry: { notBefore: 301_000 } });
  isBusy = false;
  // The cloud would answer again by now, yet the clock still reads 1,000, which is before 301,000.
  // The refresh hands back the present snapshot without a read, so the phase stays stale.
  expect(await runtime.refresh(signal)).toMatchObject({ phase: 'stale' });
  // With afterCurrent the pause does not count, and the same clock gives a fresh snapshot.
  expect(await runtime.refresh(signal, { afterCurrent: true })).toMatchObject({ phase: 'fresh' });
});

test('a long refresh tells that newer data arrives, until its pages stay away', async () => {
  // Replaced by the runtime's own callback once it schedules a wait of 10,000 ms, so the test can
  // let that time run out by hand.
  let fallSilent = () => undefined as void;
  const lastPage = Promise.withResolvers<void>();
  const runtime = start({
    refreshReadScheduler: {
      // No callback is run from here. The returned function is the cancel handle and has nothing
      // to undo.
      schedule(milliseconds, callback) {
        if (milliseconds === 10_000) fallSilent = callback;
        return () => undefined;
      },
    },
    remote: wrapReads(cloud, async (read, abort, call) => {
      // Pages pass until the snapshot says that data arrives. The next page read then hangs, which
      // freezes the load in exactly the state to be examined.
      if (read === 'readFeedPage' && runtime.snapshot.arriving) await lastPage.promise;
      return call(abort);
    }),
  });
  for (let index = 0; index < 50; index += 1) cloud.save('tasks', `task-${index}`, {});
  const loading = runtime.activate(cloud.scope, signal);
  // The activation is not awaited, since it cannot end before lastPage is resolved. Its snapshot
  // is watched from outside instead.
  await vi.waitFor(() => expect(runtime.snapshot).toMatchObject({ phase: 'refreshing', arriving: true }));
  fallSilent();
  expect(runtime.snapshot.arriving).toBe(false);
  lastPage.resolve();
  // Once the load is over the field is absent, not false.
  expect((await loading).arriving).toBeUndefined();
});

test('a first start without a network says so, and can be tried again', async () => {
  const runtime = start({ remote: offline });
  // Nothing is saved yet, so activation waits for the first refresh and fails with it. The scope
  // stays open all the same, which the attempt to open another one shows.
  await expect(runtime.activate(cloud.scope, signal)).rejects.toMatchObject({ code: 'refresh_unavailable' });
  expect(runtime.snapshot).toMatchObject({ phase: 'empty', errorCode: 'refresh_unavailable' });
  // An account id serves as a second organization id: it is well formed and differs from the open
  // one.
  const other = { ...cloud.scope, organizationId: cloud.scope.accountId };
  await expect(runtime.activate(other, signal)).rejects.toMatchObject({
    code: 'scope_switch_requires_purge',
  });
});

test('a command that is saved while a refresh runs shows at once and stays', async () => {
  const runtime = start();
  await runtime.activate(cloud.scope, signal);
  cloud.changeView('organization');
  // Not awaited, so that the receipt below is applied while this refresh is still under way.
  const refreshing = runtime.refresh(signal);
  await Promise.resolve();
  cloud.save('tasks', 'two', { title: 'New' });
  const targets = { taskIds: ['two'], workflowIds: [] };
  expect(await runtime.applyReceipt(targets, signal)).toEqual({ applied: 1, covered: true });
  expect(runtime.snapshot.cacheChanges).toMatchObject({ origin: 'receipt', collections: { tasks: {} } });
  expect(task(runtime, 'two')).toEqual({ title: 'New' });
  await refreshing;
  // Asked a second time after the refresh has ended, because a refresh that began before the save
  // could put its older view over the record.
  expect(task(runtime, 'two')).toEqual({ title: 'New' });
  // The cloud has no such task, so nothing is applied and the receipt does not count as covered.
  expect(await runtime.applyReceipt({ taskIds: ['gone'], workflowIds: [] }, signal)).toEqual({
    applied: 0,
    covered: false,
  });
});

test('leaving an organization does not wait for its first download, and keeps the device state', async () => {
  const reading = Promise.withResolvers<void>();
  // The head check reports that it was reached and then never settles. Only an abort can free the
  // runtime from it.
  const endless = {
    checkFeedHead: async () => {
      reading.resolve();
      return new Promise<never>(() => undefined);
    },
    readFeedBootstrap: unreachable,
    readFeedPage: unreachable,
  };
  const leaving = start({ remote: endless });
  // The expectation is attached before the purge makes the activation fail. Otherwise the
  // rejection could go unhandled for a while.
  const activation = expect(leaving.activate(cloud.scope, signal)).rejects.toThrow();
  await reading.promise;
  const address = noteAddress('one');
  leaving.access?.deviceState.set({ ...address, value: 'kept', updatedAt: new Date().toISOString() });
  // A plain file among the organization folders must not be taken for one of them when the purge
  // goes through the account.
  await writeFile(path.join(scopeFolder(), '..', '.DS_Store'), '');
  // The purge ends the scope's lifetime before it queues. If it only queued, it would wait behind
  // the endless activation.
  await leaving.purgeAccount(cloud.scope.accountId);
  await activation;
  expect(leaving.snapshot).toMatchObject({ phase: 'closed', scope: null });
  // The account's whole folder is gone. Device state lives in the cache root's 'durable' folder,
  // outside 'accounts', and is still there for the next start.
  expect(await readdir(path.join(folder, 'cache', 'accounts'))).toEqual([]);
  await leaving.shutdown();

  const again = start();
  await again.activate(cloud.scope, signal);
  expect(again.access?.deviceState.get(address)?.value).toBe('kept');
});

// Each case spoils the cache file between two starts. The second start must still open, follow the
// cloud and leave an empty folder after a purge, whether it kept the saved data or loaded it anew.
test.each<[string, () => Promise<void>]>([
  [
    'was interrupted while it was refreshed',
    async () => {
      const connection = SqliteConnection.open(databaseFile());
      const { accountId, organizationId } = cloud.scope;
      // Leaves a generation in the state 'building' that no run will ever finish, as a process
      // that stopped midway would.
      connection.run(
        `INSERT INTO cache_generations (generation_id, account_id, organization_id, mode, state, created_at)
       VALUES ('interrupted', @accountId, @organizationId, 'bootstrap', 'building', '')`,
        { accountId, organizationId },
      );
      connection.close();
    },
  ],
  [
    'is damaged',
    async () => {
      const file = await open(databaseFile(), 'r+');
      // The first bytes of an SQLite file identify it as a database, so after this the file is not
      // recognised as one at all.
      await file.write(Buffer.alloc(4096, 7), 0, 4096, 0);
      await file.close();
    },
  ],
  [
    'was written by a newer build',
    async () => {
      const connection = SqliteConnection.open(databaseFile());
      connection.exec(`INSERT INTO local_schema_migrations VALUES (7, 'later', 'x', '')`);
      connection.close();
    },
  ],
  [
    'never got its tables',
    async () => {
      // An empty file opens in SQLite as a valid database without tables, so opening alone does
      // not reveal this case.
      await rm(databaseFile());
      await appendFile(databaseFile(), '');
    },
  ],
])('a cache that %s is of no harm', async (_, harm) => {
  const first = start();
  await first.activate(cloud.scope, signal);
  await first.shutdown();
  await harm();
  const second = start();
  await second.activate(cloud.scope, signal);
  cloud.save('tasks', 'two', {});
  // Activation may have started a refresh in the background that read the cloud before 'two' was
  // saved. With afterCurrent a later one is awaited.
  expect(await second.refresh(signal, { afterCurrent: true })).toMatchObject({ phase: 'fresh' });
  expect(task(second, 'two')).toEqual({});
  await second.purgeOrganization(cloud.scope);
  // Looks at the parent folder, so that copies put beside the cache would be noticed too.
  expect(await readdir(path.join(scopeFolder(), '..'))).toEqual([]);
});

test('what the member may no longer see is in none of the files either', async () => {
  for (let index = 0; index < 40; index += 1) {
    // The records differ in size: the text of number 0 is empty, while that of number 39 repeats
    // three characters 780 times and has 2,340. Removal is thus tried on short and long rows
    // alike.
    cloud.save('tasks', `secret-${index}`, { title: 'Merger', text: `${index} `.repeat(index * 20) });
  }
  const runtime = start();
  await runtime.activate(cloud.scope, signal);
  for (let index = 0; index < 40; index += 1) cloud.remove('tasks', `secret-${index}`);
  await runtime.refresh(signal);
  // Waits for the clean-up after the first.
  await runtime.refresh(signal);
  const files = await readdir(scopeFolder());
  // Latin-1 turns each byte into one character, so text can be searched for in binary files
  // without decoding errors.
  const contents = await Promise.all(files.map((name) => readFile(path.join(scopeFolder(), name), 'latin1')));
  expect(files.filter((_, index) => contents[index]?.includes('Merger'))).toEqual([]);
  // Guards the check above: a title that should be there is found the same way, so an empty result
  // cannot come from unreadable contents.
  expect(contents.join()).toContain('One');
});

test('an organization that could not be left is followed as before', async () => {
  let isBroken = false;
  const runtime = start({
    openConnection(file) {
      // Only new connections to the cache file fail. The one that is already open goes on working,
      // and so do the other databases.
      if (isBroken && file === databaseFile()) throw new Error('The disk does not answer.');
      return SqliteConnection.open(file);
    },
  });
  await runtime.activate(cloud.scope, signal);
  isBroken = true;
  // The purge fails while it saves device state, before anything is closed or deleted. The scope
  // must then come back to life, though its lifetime had already been ended.
  await expect(runtime.purgeOrganization(cloud.scope)).rejects.toThrow('does not answer');
  cloud.save('tasks', 'two', {});
  expect(await runtime.refresh(signal, { afterCurrent: true })).toMatchObject({ phase: 'fresh' });
  expect(task(runtime, 'two')).toEqual({});
});

test('damage that shows only when a page is read has the cache loaded anew', async () => {
  const first = start();
  await first.activate(cloud.scope, signal);
  await first.shutdown();
  await damageRecords(databaseFile());

  const second = start();
  await second.activate(cloud.scope, signal);
  // The first read meets the damaged page and throws to its caller. The same failure sets off the
  // replacement in the background.
  expect(() => task(second, 'one')).toThrow('malformed');
  // Polling is needed because no promise stands for the replacement. Until it is done the record
  // may be missing or unreadable.
  await expect.poll(() => task(second, 'one')).toEqual({ title: 'One' });
});

test('a cancelled refresh does not look busy for ever', async () => {
  const runtime = start();
  await runtime.activate(cloud.scope, signal);
  const cancelling = new AbortController();
  const refreshing = runtime.refresh(cancelling.signal);
  // A new listener is told the present state at once, so the abort comes even if the refresh had
  // begun before this line.
  runtime.subscribe(({ phase }) => {
    if (phase === 'refreshing') cancelling.abort();
  });
  await expect(refreshing).rejects.toThrow('aborted');
  // The saved data is still valid, so the phase falls back to stale and does not stay at
  // refreshing.
  expect(runtime.snapshot.phase).toBe('stale');
});

// Two changes are lost below. The cases write none, two or three afterwards, so that a mere count
// of changes may be behind, equal to or ahead of what the device has seen.
test.each<[string, () => void]>([
  ['nobody has written', () => undefined],
  ['as much was written as was lost', () => ['three', 'four'].forEach((id) => cloud.save('tasks', id, {}))],
  ['more was written', () => ['three', 'four', 'five'].forEach((id) => cloud.save('tasks', id, {}))],
  [
    'the lost change was made again',
    () => ['a', 'b', 'c'].forEach((title) => cloud.save('tasks', 'one', { title })),
  ],
])(
  'after the cloud was restored from a backup, the device shows what the cloud has, also when %s since',
  async (_when, write) => {
    let now = Date.now();
    const awake = start({ now: () => now });
    await awake.activate(cloud.scope, signal);
    // Keeps the state of this moment. Calling the returned function later brings the cloud back to
    // it.
    const restore = cloud.copy();
    cloud.save('tasks', 'two', {});
    cloud.save('tasks', 'one', { title: 'Lost' });
    await awake.refresh(signal);
    restore();
    write();
    // Moves the runtime's clock on by a minute, so that an answer from just before the restore
    // need not be relied on.
    now += 60_000;
    // Either 'changed' or 'unknown' will do here. The one wrong answer is that the device is up to
    // date.
    expect(await awake.checkHead(signal)).not.toBe('current');
    await awake.shutdown();

    const started = start();
    await started.activate(cloud.scope, signal);
    await started.refresh(signal, { afterCurrent: true });
    const shown = ['one', 'two', 'three', 'four', 'five'].map((id) => task(started, id));
    // The cloud itself is the measure, so ids it does not have must be undefined on the device as
    // well. That covers 'two', which was lost with the restore.
    expect(shown).toEqual(
      ['one', 'two', 'three', 'four', 'five'].map((id) => cloud.records.get(`tasks/${id}`)?.payload),
    );
    expect(await started.checkHead(signal)).toBe('current');
  },
);

test('a device reads everything anew only when the cloud has lost something', async () => {
  const reads: string[] = [];
  const runtime = start({
    remote: wrapReads(servedBy('v6', cloud), async (read, reading, call) => {
      reads.push(read);
      return call(reading);
    }),
  });
  await runtime.activate(cloud.scope, signal);
  // The first load may well read everything. Only what is read after it counts.
  reads.length = 0;
  for (const title of ['Two', 'Three', 'Four']) {
    cloud.save('tasks', 'one', { title });
    cloud.save('tasks', 'two', { title });
    // Each round brings 32 saves and one removal between two refreshes. The removed project was
    // also created in that round, so the device gets to know it only as gone.
    for (let count = 0; count < 30; count += 1) cloud.save('projects', `${title}-${count}`, {});
    cloud.remove('projects', `${title}-29`);
    await runtime.refresh(signal);
  }
  cloud.raiseHorizon();
  await runtime.refresh(signal);
  expect(reads).not.toContain('readFeedBootstrap');
});

test('a refresh that a crash cut off within a long record is made anew', async () => {
  let isCut = false;
  const crashed = path.join(folder, 'crashed');
  const runtime = start({
    remote: wrapReads(cloud, async (read, abort, call) => {
      // The last page is fetched but not yet handed over when the folder is copied. The copy
      // therefore shows the disk as a crash at that moment would leave it.
      const page = await call(abort);
      // The first page is staged by then.
      if (isCut && read === 'readFeedPage' && (page as FeedPage).done) {
        await cp(path.join(folder, 'cache'), crashed, { recursive: true });
      }
      return page;
    }),
  });
  await runtime.activate(cloud.scope, signal);
  const title = 'x'.repeat(1_100_000);
  cloud.save('tasks', 'one', { title });
  // Together with 'one' this makes 26 changed tasks, more than the 20 that are staged when the
  // last page comes.
  for (let count = 0; count < 25; count += 1) cloud.save('tasks', `other-${count}`, {});
  isCut = true;
  await runtime.refresh(signal);

  const database = SqliteConnection.open(databaseFile().replace(path.join(folder, 'cache'), crashed));
  // Proves that the copy was taken midway: 20 records belong to a generation that is still
  // 'building'. Without this the test could pass on a finished cache.
  expect(
    database.get(`SELECT COUNT(*) AS staged FROM cache_records AS r JOIN cache_generations AS g
    USING (generation_id) WHERE g.state = 'building'`),
  ).toEqual({ staged: 20 });
  database.close();
  const next = start({ cacheRoot: crashed });
  await next.activate(cloud.scope, signal);
  await next.refresh(signal);
  // The title must be complete, with its 1,100,000 characters, and not the part or the old value
  // that the crash left.
  expect(task(next, 'one')).toEqual({ title });
});

test('a long record comes once, and is not read again to compare the feed every minute', async () => {
  let seconds = 0;
  let received = 0;
  const runtime = start({
    now: () => 1_800_000_000_000 + seconds * 1000,
    remote: wrapReads(cloud, async (read, abort, call) => {
      const reply = await call(abort);
      if (read !== 'readFeedPage') return reply;
      const page = reply as FeedPage;
      const entries = page.entries.map((entry) => {
        if (entry.kind === 'removal') return entry;
        // Counts how often the long record travels to the device, whatever the reason for reading
        // it.
        if (entry.record.id === 'long') received += 1;
        const payloadJson = JSON.stringify(entry.record.payload);
        return { ...entry, record: { ...entry.record, payloadJson } };
      });
      return { ...page, entries };
    }),
  });
  await runtime.activate(cloud.scope, signal);
  const save = async (id: string, title: string) => {
    cloud.save('tasks', id, { title });
    await runtime.refresh(signal);
  };
  await save('long', 'x'.repeat(1_100_000));
  expect(received).toBe(1);
  // After 61 and 122 seconds the count is still 1, as the check at the head of the loop shows. The
  // last wait brings the total to 3,722 seconds, and by its end the record has come a second time.
  for (const wait of [61, 61, 3_600]) {
    expect(received).toBe(1);
    seconds += wait;
    expect(await runtime.checkHead(signal)).toBe('current');
    await runtime.refresh(signal);
  }
  expect(received).toBe(2);

  // Only the next change has to be compared with it.
  await save('one', 'Two');
  expect(received).toBe(3);
  // A further change to 'one' does not fetch the long record again, nor does the head check a
  // minute later: the count stays at 3.
  await save('one', 'Three');
  seconds += 61;
  await runtime.checkHead(signal);
  expect(received).toBe(3);
  expect(task(runtime, 'one')).toEqual({ title: 'Three' });
});

test.each(['v5', 'v6'] as const)('over %s a head check tells whether a refresh is due', async (protocol) => {
  let now = Date.now();
  let recheckAfterMs: number | null = null;
  const runtime = start({
    now: () => now,
    remote: wrapReads(servedBy(protocol, cloud), async (read, reading, call) => {
      const reply = await call(reading);
      // The two protocols name their head check differently, so both names are matched.
      const isHead = read === 'checkHead' || read === 'checkFeedHead';
      return isHead ? { ...(reply as object), recheckAfterMs } : reply;
    }),
  });
  // Before a scope is open there is nothing to compare with the cloud.
  expect(await runtime.checkHead(signal)).toBe('unknown');
  await runtime.activate(cloud.scope, signal);
  recheckAfterMs = 1_000;
  expect(await runtime.checkHead(signal)).toBe('current');
  now += 1_000;
  // Nothing was saved in the cloud. The reply asked for a new check after 1,000 ms, and once they
  // have passed a refresh counts as due.
  expect(await runtime.checkHead(signal)).toBe('changed');
  await runtime.refresh(signal);
  expect(await runtime.checkHead(signal)).toBe('current');
  cloud.remove('tasks', 'one');
  expect(await runtime.checkHead(signal)).toBe('changed');
  const { cacheChanges } = await runtime.refresh(signal);
  expect(cacheChanges?.collections['tasks']).toMatchObject({
    complete: true,
    records: [{ id: 'one', deleted: true }],
  });
});

test('an older cache file seeds the new one, and goes after the first refresh', async () => {
  const first = start();
  await first.activate(cloud.scope, signal);
  await first.shutdown();
  await mkdir(scopeFolder(), { recursive: true });
  const older = path.join(scopeFolder(), 'cache-v5.sqlite3');
  // Only the name of this file is older, its contents are those of the present build. The current
  // file is then deleted, so the next start has no other source.
  await SqliteConnection.backupDatabase(databaseFile(), older);
  await rm(databaseFile());

  const removals: unknown[] = [];
  // Without a network the title 'One' can come from nowhere but the older file.
  const second = start({ remote: offline, onSupersededCacheRemoval: (removal) => removals.push(removal) });
  expect(await second.activate(cloud.scope, signal)).toMatchObject({ phase: 'stale' });
  expect(task(second, 'one')).toEqual({ title: 'One' });
  await second.shutdown();

  const third = start({ onSupersededCacheRemoval: (removal) => removals.push(removal) });
  await third.activate(cloud.scope, signal);
  await third.refresh(signal, { afterCurrent: true });
  // Both starts report into the same list. A single entry means that the offline start removed
  // nothing and that the file went only after a refresh had succeeded.
  expect(removals).toMatchObject([{ removed: expect.arrayContaining(['cache-v5.sqlite3']), kept: [] }]);
});

test('agents get files of exactly the published data, written anew only when it changed', async () => {
  const collections = [
    {
      collection: 'tasks',
      format: ({ id, organizationId, revision, updatedAt, payload }: AuthoritativeRecord) => {
        const title = String((payload as { title?: string }).title);
        const place = { id, objectType: 'task', organizationId, revision, updatedAt };
        return { ...place, title, metadata: {}, sections: [] };
      },
    },
  ];
  const runtime = start({ projectionMode: 'files', projectionCollections: collections });
  const first = await runtime.activate(cloud.scope, signal);
  expect(first.projection?.entries).toMatchObject([{ id: 'one', revision: 1 }]);
  const again = await runtime.refresh(signal);
  // No new files are published for unchanged data, so the whole projection stays equal.
  expect(again.projection).toEqual(first.projection);
  cloud.save('tasks', 'one', { title: 'Two' });
  // The receipt puts the change into the cache before the refresh does. The refresh must still
  // notice that the files are behind and publish revision 2.
  await runtime.applyReceipt({ taskIds: ['one'], workflowIds: [] }, signal);
  const changed = await runtime.refresh(signal);
  expect(changed.projection?.entries).toMatchObject([{ id: 'one', revision: 2 }]);
  await runtime.purgeOrganization(cloud.scope);
  expect(await readdir(path.join(folder, 'projection', 'accounts'), { recursive: true })).toHaveLength(2);
});

test('usage that waits is delivered before an organization leaves this device', async () => {
  const delivered: unknown[] = [];
  const runtime = start({
    libraryUsageDelivery: {
      ingestLibraryUsageEvents: async (events) => {
        delivered.push(...events);
        // The reply names each event by its id, which is how a delivery can be matched with what
        // waits.
        return events.map(({ runtimeEventId }) => ({ runtimeEventId, status: 'inserted' }));
      },
    },
  });
  const event = libraryUse(cloud.scope, randomUUID());
  // Before activation there is no scope whose outbox could take the event.
  await expect(runtime.enqueueLibraryUsageFact(event)).rejects.toMatchObject({ code: 'not_active' });
  await runtime.activate(cloud.scope, signal);
  await runtime.enqueueLibraryUsageFact(event);
  await runtime.purgeOrganization(cloud.scope);
  expect(delivered).toEqual([event]);
});

test.each([
  [
    'device state',
    () => path.join(folder, 'cache', 'durable', 'device-state.sqlite3'),
    'local_schema_migrations',
  ],
  [
    'usage',
    () => path.join(scopeFolder(), 'library-usage-outbox.sqlite3'),
    'library_usage_outbox_schema_migrations',
  ],
])('%s of a newer build is left as it is, and the member is told to update', async (_, file, table) => {
  const first = start();
  await first.activate(cloud.scope, signal);
  await first.shutdown();
  // The first start created the file with its tables. Version 99 then makes it look like the work
  // of a newer build.
  const connection = SqliteConnection.open(file());
  connection.exec(`INSERT INTO ${table} VALUES (99, 'later', 'x', '')`);
  connection.close();
  const before = await readFile(file());

  const second = start();
  await expect(second.activate(cloud.scope, signal)).rejects.toThrow('Update to open it.');
  expect(second.snapshot).toMatchObject({ phase: 'empty', errorCode: 'update_required' });
  // Compares the bytes, so even a harmless-looking write at opening would be noticed.
  expect(await readFile(file())).toEqual(before);
  // Leaving the account has to work all the same, even though device state of a newer build cannot
  // be opened.
  await second.purgeAccount(cloud.scope.accountId);
});

test('device state that is damaged makes room, and gives back what can still be read', async () => {
  const first = start();
  await first.activate(cloud.scope, signal);
  const address = noteAddress('one');
  first.access?.deviceState.set({ ...address, value: 'kept', updatedAt: new Date().toISOString() });
  await first.shutdown();
  const state = path.join(folder, 'cache', 'durable', 'device-state.sqlite3');
  await damageRecords(state);

  const second = start();
  await second.activate(cloud.scope, signal);
  // The value was set before the damage, so it has to be recovered from what is left of the file.
  expect(second.access?.deviceState.get(address)?.value).toBe('kept');
});

test('a full disk keeps the saved data readable and says what is wrong', async () => {
  const runtime = start({
    openConnection: (file) => {
      const connection = SqliteConnection.open(file);
      if (file.endsWith('cache-v6.sqlite3')) connections.push(connection);
      return connection;
    },
  });
  // Declared after the function that uses it, which works because no database is opened before
  // activate.
  const connections: SqliteConnection[] = [];
  await runtime.activate(cloud.scope, signal);
  const [cache] = connections;
  const pages = Number(cache?.get('PRAGMA page_count')?.['page_count']);
  // The file may not grow beyond its present size, which acts like a full disk. SQLite keeps this
  // limit per connection, so it has to be set on the runtime's own.
  cache?.exec(`PRAGMA max_page_count = ${pages}`);
  // About 450,000 characters in total, far more than free space within the existing pages could
  // take.
  for (let index = 0; index < 50; index += 1)
    cloud.save('tasks', `new-${index}`, { text: 'x'.repeat(9_000) });
  expect(await runtime.refresh(signal)).toMatchObject({ phase: 'stale', errorCode: 'storage_full' });
  expect(task(runtime, 'one')).toEqual({ title: 'One' });

  // Once there is room, an ordinary refresh recovers without a restart.
  cache?.exec('PRAGMA max_page_count = 1000000');
  expect(await runtime.refresh(signal)).toMatchObject({ phase: 'fresh' });
  expect(task(runtime, 'new-49')).toBeDefined();
});
