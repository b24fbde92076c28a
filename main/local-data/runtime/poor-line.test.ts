/*
 * Runs the whole runtime against a model cloud of 2,000 records whose page reads fail in a chosen
 * way: now and then, for good after half the pages, or whenever too much is asked for at once.
 * Each test wraps the cloud in a source that counts delivered pages, activates the scope in a
 * fresh temporary folder and checks how many tasks the cache then holds.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CloudSupabaseError, ReplyTooLargeError } from '../../cloud/errors.ts';
import type { Scheduler } from '../../support/deadline.ts';
import { PAGE_READS, wrapReads, type CacheRefreshSource } from '../refresh/source.ts';
import { ModelCloud } from '../testing/model-cloud.ts';
import { DesktopLocalDataRuntime } from './runtime.ts';

const RECORDS = 2_000;
/**
 * A desktop refresh asks for 20 records a page, which makes 100 pages.
 */
const PAGES = RECORDS / 20;
const signal = new AbortController().signal;
const lost = () => new CloudSupabaseError('unavailable', 'The line broke.');

/** Pauses end at once, deadlines never. */
const impatient: Scheduler = {
  // A wait of 9,999 ms runs at the next turn of the event loop; one of 10,000 ms gets no timer,
  // and cancelling it does nothing.
  schedule(milliseconds, callback) {
    const timer = milliseconds < 10_000 ? setImmediate(callback) : null;
    return () => timer && clearImmediate(timer);
  },
};

let folder: string;
let cloud: ModelCloud;
let pages: number;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'poor-line-'));
  cloud = new ModelCloud();
  pages = 0;
  // Even numbers become tasks and odd ones skills, 1,000 of each, so 00000 and 00002 below are
  // both tasks.
  for (let index = 0; index < RECORDS; index += 1) {
    cloud.save(index % 2 === 0 ? 'tasks' : 'skills', String(index).padStart(5, '0'), { index });
  }
});
afterEach(() => rm(folder, { recursive: true }));

/** Counts the pages that came, and lets others fail. */
const over = (mayFail: (limit: number) => void): CacheRefreshSource =>
  wrapReads(cloud, async (read, abort, call, limit) => {
    if (!PAGE_READS.has(read)) return call(abort);
    // Comes before the call, so a page that fails is not counted.
    mayFail(limit);
    const page = await call(abort);
    pages += 1;
    return page;
  });

const start = (remote: CacheRefreshSource) =>
  new DesktopLocalDataRuntime({
    cacheRoot: path.join(folder, 'cache'),
    projectionRoot: path.join(folder, 'projection'),
    remote,
    refreshReadScheduler: impatient,
  });
const countOf = (runtime: DesktopLocalDataRuntime) =>
  runtime.access!.cache.listRecordIds({ scope: cloud.scope, collection: 'tasks', limit: RECORDS }).length;

test('a first load ends although every tenth call is lost', async () => {
  let calls = 0;
  const runtime = start(
    over(() => {
      calls += 1;
      // Calls 10, 20, 30 and so on fail, so the call counted after a lost one gets through.
      if (calls % 10 === 0) throw lost();
    }),
  );
  expect(await runtime.activate(cloud.scope, signal)).toMatchObject({ phase: 'fresh' });
  expect(countOf(runtime)).toBe(RECORDS / 2);
  await runtime.shutdown();
});

test('a first load that was cut off goes on where it was, also after a restart, and misses no change', async () => {
  const first = start(
    over(() => {
      // From page 50 on every page read fails, so repeating it cannot save the first run.
      if (pages >= PAGES / 2) throw lost();
    }),
  );
  await expect(first.activate(cloud.scope, signal)).rejects.toMatchObject({ code: 'refresh_unavailable' });
  await first.shutdown();
  cloud.save('tasks', '00000', { index: 'changed' });
  cloud.remove('tasks', '00002');
  // The page count goes on from the first run. Starting anew would bring it to at least 150, well
  // above the bound of 117.
  const second = start(over(() => undefined));
  expect(await second.activate(cloud.scope, signal)).toMatchObject({ phase: 'fresh' });
  // Beside the pages of the records, one for each of the other collections and for what changed.
  expect(pages).toBeLessThan(PAGES + 17);
  expect(countOf(second)).toBe(RECORDS / 2 - 1);
  expect(second.access!.cache.getRecord(cloud.scope, 'tasks', '00000')?.payload).toEqual({
    index: 'changed',
  });
  await second.shutdown();
});

test('a page that is too large comes in pieces', async () => {
  const runtime = start(
    over((limit) => {
      // The usual 20 is refused, so nothing arrives until the limit has come down to 3 or less.
      if (limit > 3) throw new ReplyTooLargeError('Too large.', {});
    }),
  );
  expect(await runtime.activate(cloud.scope, signal)).toMatchObject({ phase: 'fresh' });
  expect(countOf(runtime)).toBe(RECORDS / 2);
  await runtime.shutdown();
});
