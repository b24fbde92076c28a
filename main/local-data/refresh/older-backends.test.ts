/*
 * Runs whole refreshes against a backend from which single procedures have been withdrawn, and
 * checks that a device steps down to an older protocol and still ends with the cloud's tasks. Each
 * test withdraws first and then builds a device, which joins a cache, a fallback source and a
 * coordinator. The mode that a refresh returns shows which way the data came, and the recorded
 * fallbacks show which protocols were given up. Comparing ids and revisions with the cloud proves
 * the result.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { BackendControl } from '../../../standins/backend/control/listener.ts';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import { Desktop } from '../../../standins/backend/testing/desktop.ts';
import { CloudSupabaseClient } from '../../cloud-client/client.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { CacheFixture } from '../testing/cache-fixture.ts';
import { CacheRefreshCoordinator } from './coordinator.ts';
import { cacheRefreshSource } from './fallback.ts';
import { DEFAULT_CACHE_REFRESH_LIMITS } from './request.ts';

let backend: Backend;
let control: BackendControl;
let member: Desktop;
let scope: LocalDataScope;
// A new backend for each test, so that a procedure withdrawn in one is there again in the next.
beforeEach(async () => {
  backend = await startBackend({ control: true });
  if (backend.control) control = new BackendControl(backend.control);
  member = await Desktop.signedIn(backend, 'mara');
  const accountId: string = (await member.call('GET', '/auth/v1/user')).body.id;
  scope = { accountId, organizationId: await member.organizationId() };
});
afterEach(() => backend.close());

const withdraw = (name: string) => control.change({ change: 'withdraw_procedure', name });

/** A device whose position in the cloud's history is kept by the test. */
function device() {
  const { cache } = new CacheFixture();
  const fallbacks: string[] = [];
  const cloud = new CloudSupabaseClient({
    supabaseUrl: backend.origin,
    publishableKey: backend.publishableKey,
    memberSurface: true,
    getAccessToken: async () => member.token ?? null,
  });
  // One source serves all refreshes of a device, since the protocol it has fallen back to lives in
  // it and never rises again.
  const source = cacheRefreshSource(cloud, (from, to) => fallbacks.push(`${from} to ${to}`));
  // Pages of three records make any collection with more than three take several reads.
  const limits = { ...DEFAULT_CACHE_REFRESH_LIMITS, pageSize: 3 };
  const coordinator = new CacheRefreshCoordinator(cache, source, limits);
  let baseSnapshotToken: string | null = null;
  return {
    fallbacks,
    source,
    refresh: async () => {
      const result = await coordinator.refresh({
        scope,
        generationId: randomUUID(),
        createdAt: new Date().toISOString(),
        signal: new AbortController().signal,
        baseSnapshotToken,
      });
      // The next refresh names this snapshot as its base. A result without a token sets it back to
      // null, as on a new device.
      baseSnapshotToken = result.snapshotToken ?? null;
      return result.mode;
    },
    // The source offers this read under v5 alone, so under v6 or v4 the answer is undefined rather
    // than a status.
    checkHead: async () =>
      (await source.checkHead?.(scope, baseSnapshotToken ?? '', new AbortController().signal))?.status,
    tasks: () =>
      cache
        .listRecords({ scope, collection: 'tasks', after: null, limit: 200 })
        .records.map(({ id, revision }) => `${id} ${revision}`)
        .toSorted(),
  };
}

/**
 * Written and sorted just as the device's own list, so that order cannot matter. Both sides read
 * at most 200 tasks, and the comparison covers them all only up to that number.
 */
const cloudTasks = async () =>
  (await member.rows('tasks', { select: 'id,revision', limit: '200' }))
    .map(({ id, revision }) => `${id} ${revision}`)
    .toSorted();

/**
 * Makes one change of each kind: an existing task gets a higher revision, and a new one appears.
 */
async function changeTasks(): Promise<void> {
  const [first] = await member.rows('tasks', { select: 'id', limit: '1', order: 'id.asc' });
  await control.change({ change: 'raise_revision', collection: 'tasks', id: first.id });
  await member.newTask('One more');
}

test('without the change feed a device reads what differs between two snapshots', async () => {
  // The feed's head still answers, so the feed run has already begun when its first collection
  // read fails. The same call to refresh must then finish over v5.
  await withdraw('read_cache_feed_bootstrap_v1');
  const { refresh, checkHead, tasks, fallbacks } = device();
  expect(await refresh()).toBe('bootstrap');
  expect(fallbacks).toEqual(['v6 to v5']);
  expect(tasks()).toEqual(await cloudTasks());
  expect(await checkHead()).toBe('current');
  expect(await refresh()).toBeNull();

  await changeTasks();
  expect(await checkHead()).toBe('changed');
  expect(await refresh()).toBe('diff');
  expect(tasks()).toEqual(await cloudTasks());
});

test('a difference whose base is gone gives way to whole pages', async () => {
  await withdraw('check_cache_feed_head_v1');
  const { refresh, tasks } = device();
  await refresh();
  const other = device();
  // The other device has its own cache and token. Its rounds reach the first device only through
  // the backend, and the first still holds the token of its single refresh.
  for (let round = 0; round < 4; round += 1) await other.refresh();
  await changeTasks();
  expect(await refresh()).toBe('bootstrap');
  expect(tasks()).toEqual(await cloudTasks());
});

test('the oldest backend serves snapshots alone', async () => {
  await withdraw('check_cache_feed_head_v1');
  await withdraw('check_cache_refresh_revisions_v5');
  const { refresh, tasks, fallbacks, source } = device();
  // Both steps happen within one refresh: the missing feed head leads to v5, and the missing
  // revision check is asked of v4 in the same call.
  expect(await refresh()).toBe('bootstrap');
  expect(fallbacks).toEqual(['v6 to v5', 'v5 to v4']);
  expect(source).toMatchObject({ protocol: 'v4', readDiffPage: undefined, readReceipt: undefined });

  // No task is added here, only a revision raised, and that comes as a delta. Further down
  // changeTasks adds one as well, and the refresh reads everything again.
  const [first] = await member.rows('tasks', { select: 'id', limit: '1', order: 'id.asc' });
  await control.change({ change: 'raise_revision', collection: 'tasks', id: first.id });
  expect(await refresh()).toBe('delta');
  expect(tasks()).toEqual(await cloudTasks());
  await changeTasks();
  expect(await refresh()).toBe('bootstrap');
  expect(tasks()).toEqual(await cloudTasks());
});
