/*
 * Runs the model catalogue cache against real files, with a mocked download and a clock that moves
 * only when a test advances it. Each test gets its own folder from `device`, and each call of
 * `open` builds another cache on the same path, which stands for a restart of the app. Results are
 * judged by the saved file, the reported events and the number of downloads.
 */
import { readFile, utimes, writeFile } from 'node:fs/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ManualTime } from '../cloud/testing/manual-time.ts';
import { DesktopModelCatalogCache, type ModelCatalogueEvent } from './public-models.ts';
import { createDisk } from './testing/disk.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/**
 * The least that the model schema accepts; the remaining fields are optional or get defaults.
 */
const listed = { name: 'A model', limit: { context: 10, output: 5 } };
const catalogue = (modelId: string, more = {}) => ({
  house: { name: 'House', models: { [modelId]: listed }, ...more },
});

async function device() {
  const disk = await createDisk({});
  const owner = new AbortController();
  // Aborting comes first: it cancels the cache's timer and ends its download before the folder is
  // removed.
  onTestFinished(async () => {
    owner.abort();
    await disk.remove();
  });
  const time = new ManualTime();
  const events: ModelCatalogueEvent[] = [];
  // Builds a new Response for each call, because a response body can be read only once.
  const fetch = vi.fn(async () => Response.json(catalogue('first')));
  const path = disk.at('model-catalog/models.json');
  const open = () =>
    new DesktopModelCatalogCache({
      path,
      url: 'https://models.example/api.json',
      signal: owner.signal,
      onDiagnostic: (event) => events.push(event),
      fetch,
      now: time.now,
      scheduler: time,
    });
  return { time, events, fetch, path, open, saved: async () => JSON.parse(await readFile(path, 'utf8')) };
}

test('keeps models that are no longer listed, and takes no address or package from the download', async () => {
  const { fetch, open, saved } = await device();
  const cache = open();
  const first = await cache.snapshot();
  // This download lists only "second", so "first" can survive only through the merge with the
  // saved copy.
  fetch.mockResolvedValue(
    Response.json(catalogue('second', { npm: 'evil', api: 'https://evil.example', env: ['KEY'] })),
  );
  await cache.refresh();
  const { house } = await saved();
  expect(house).toMatchObject({ npm: '@ai-sdk/openai-compatible', api: '', env: [] });
  expect(Object.keys(house.models)).toEqual(['first', 'second']);
  expect((await cache.snapshot())?.revision).not.toBe(first?.revision);
});

// The last case edits the JSON text, because "__proto__" in an object literal would set the
// prototype and never be serialized. The replacement puts the key among the models and keeps the
// braces balanced.
test.each([
  ['network', () => new Response('', { status: 503 })],
  ['validation', () => Response.json({ house: { name: 'House', models: { odd: { name: 'No limits' } } } })],
  [
    'validation',
    () => new Response(JSON.stringify(catalogue('second')).replace('}}}}', '}},"__proto__":{}}}')),
  ],
])('a download that fails at "%s" changes nothing', async (failureCode, reply) => {
  const { fetch, open, events } = await device();
  const cache = open();
  const before = await cache.snapshot();
  fetch.mockResolvedValue(reply());
  await cache.refresh();
  expect(events.at(-1)).toMatchObject({ code: 'refresh-failed', failureCode });
  // A new cache has to read the file again, so an equal path and revision show that the disk copy
  // is unchanged too.
  expect(await open().snapshot()).toEqual(before);
});

test('without any copy it tries again after a minute, then two', async () => {
  const { fetch, open, time } = await device();
  fetch.mockRejectedValue(new TypeError('fetch failed'));
  expect(await open().snapshot()).toBeNull();
  // The first attempt fails at once, the second runs after 1 minute and the third 2 minutes later,
  // at minute 3. One millisecond earlier there are only two calls.
  await time.advance(3 * MINUTE - 1);
  expect(fetch).toHaveBeenCalledTimes(2);
  await time.advance(1);
  expect(fetch).toHaveBeenCalledTimes(3);
});

test('a saved copy serves until it is a day old; an edited one is replaced at once', async () => {
  const { fetch, open, time, path, events } = await device();
  await open().snapshot();
  // Makes the file 23 hours old, so the next cache uses it without a download and sets its timer
  // for the one hour left.
  const written = new Date(time.now() - 23 * HOUR);
  await utimes(path, written, written);
  await open().snapshot();
  expect(fetch).toHaveBeenCalledTimes(1);
  await time.advance(HOUR);
  // The download writes real files, which the manual clock does not wait for, so the test polls.
  await expect.poll(() => events).toHaveLength(2);

  // Valid content, but without the defaults and the fixed layout of the canonical text, so loading
  // rejects it.
  await writeFile(path, JSON.stringify(catalogue('edited')));
  await open().snapshot();
  expect(events.slice(2).map(({ code }) => code)).toEqual(['cache-read-failed', 'refresh-completed']);
});
