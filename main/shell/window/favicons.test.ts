/*
 * Exercises the favicon cache and its protocol handler against a real temporary folder and faked
 * fetches. The tests cover which addresses are answered, when a saved icon is replaced, how the
 * folder is trimmed and how a cut header is judged. Age is simulated by setting the files'
 * modification times, which is what the cache goes by.
 */
import { mkdtemp, readdir, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WebSession } from '../../../platform/ports.ts';
import { ConnectorFaviconDiskCache, installConnectorFaviconProtocol, validPng } from './favicons.ts';

const endpoint = 'https://icons.example/v2';
const DAY_MS = 86_400_000;

let folder: string;
// A new folder for each test keeps one test's saved icons out of the next.
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'favicons-'));
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * Fills in just the bytes that the check reads: the signature, the width at 16 and the height at
 * 20. It is no picture that a decoder could draw.
 */
function png(width = 16, height = 16, length = 100): Uint8Array<ArrayBuffer> {
  const bytes = Buffer.alloc(length);
  bytes.set([137, 80, 78, 71, 13, 10, 26, 10]);
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return new Uint8Array(bytes);
}

/**
 * Builds a new Response on each call, since a body can be read only once.
 */
const answer = (icon: Uint8Array<ArrayBuffer>, type = 'image/png') =>
  vi.fn(async () => new Response(icon, { headers: { 'content-type': type } }));

test('only the one address of an icon is served', async () => {
  let serve: ((request: Request) => Promise<Response>) | undefined;
  // Stands in for a session and merely catches the handler, so that the test can call it directly.
  const session = { serve: (_scheme: string, handler: typeof serve) => (serve = handler) };
  const fetch = answer(png());
  installConnectorFaviconProtocol(session as unknown as WebSession, { folder, endpoint, fetch });
  const ask = async (url: string, method = 'GET') => (await serve?.({ url, method } as Request))?.status;
  expect(await ask('ostrel-favicon://icon/files.example')).toBe(200);
  // Each of these differs from the one accepted form: by capitals, a query, a port, a trailing
  // slash or an encoded path.
  for (const url of [
    'ostrel-favicon://icon/FILES.example',
    'ostrel-favicon://icon/files.example?x',
    'ostrel-favicon://icon:1/files.example',
    'ostrel-favicon://icon/files.example/',
    'ostrel-favicon://icon/..%2F',
  ]) {
    expect(await ask(url), url).toBe(404);
  }
  expect(await ask('ostrel-favicon://icon/files.example', 'POST')).toBe(404);
  // One fetch in all shows that the refused addresses and the POST did not reach the network.
  expect(fetch).toHaveBeenCalledOnce();
  const [url] = fetch.mock.calls[0] as unknown as [string];
  expect(url).toBe(
    `${endpoint}?client=SOCIAL&drop_404_icon=true&type=FAVICON&fallback_opts=TYPE%2CSIZE%2CURL&url=https%3A%2F%2Ffiles.example&size=64&min_size=32`,
  );
});

test('an icon is fetched again after a week, and an old one is better than none', async () => {
  // Each load gets a new cache object, so whatever carries over between loads must have come from
  // the disk.
  const load = (fetch: typeof globalThis.fetch) =>
    new ConnectorFaviconDiskCache({ folder, endpoint, fetch }).load('files.example');
  expect(await load(answer(png(16)))).toEqual(png(16));
  const [name = ''] = await readdir(folder);
  const age = (days: number) => {
    const time = new Date(Date.now() - days * DAY_MS);
    return utimes(path.join(folder, name), time, time);
  };
  await age(6);
  // At six days the saved 16-pixel icon is still fresh, and the offered 32-pixel one is ignored.
  expect(await load(answer(png(32)))).toEqual(png(16));
  await age(8);
  // At eight days each load does fetch, but gets a rejection, a wrong type, a side of 257 pixels
  // or 65,537 bytes. None of them is saved, so the file stays eight days old and the last load
  // below can replace it.
  for (const refused of [
    () => Promise.reject(new TypeError('redirect')),
    answer(png(32), 'image/jpeg'),
    answer(png(257)),
    answer(png(32, 32, 65_537)),
  ]) {
    expect(await load(refused)).toEqual(png(16));
  }
  expect(await load(answer(png(32)))).toEqual(png(32));
});

test('the folder keeps the newest icons', async () => {
  // Fills the folder to its limit with names of the cache's own pattern. File 0 gets the earliest
  // time and is thus the first to go.
  for (let index = 0; index < 256; index += 1) {
    const file = path.join(folder, `${index.toString(16).padStart(64, '0')}.png`);
    await writeFile(file, png());
    const time = new Date(index * 1000);
    await utimes(file, time, time);
  }
  // The 257th icon pushes out one file, the oldest.
  await new ConnectorFaviconDiskCache({ folder, endpoint, fetch: answer(png()) }).load('new.example');
  expect(await readdir(folder)).toHaveLength(256);
  await expect(stat(path.join(folder, `${'0'.repeat(64)}.png`))).rejects.toThrow('ENOENT');
});

test('a cut header is no picture', () => {
  // Twenty bytes end just before the height field.
  expect(validPng(png().subarray(0, 20))).toBe(false);
});
