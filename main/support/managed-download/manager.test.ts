/*
 * Runs ManagedDownload against a real temporary folder, with the network, the clock and the last
 * check replaced by doubles. Each test calls setUp, queues the server's answers if the default
 * will not do, drives the manager and then compares its snapshot, the requested ranges, the number
 * of checks and the files left on disk. A second manager opened on the same folder plays the part
 * of a restart, because it shares nothing with the first but the disk and the doubles.
 */
import { randomBytes } from 'node:crypto';
import {
  existsSync,
  linkSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { zstdCompressSync } from 'node:zlib';
import { expect, test, vi } from 'vitest';
import { sha256 } from '../digest.ts';
import { testFolder } from '../testing/folder.ts';
import { ManualScheduler } from '../testing/scheduler.ts';
import { ManagedDownload } from './manager.ts';
import { PROGRESS_INTERVAL_MS } from './status.ts';
import { STALL_TIMEOUT_MS, type DownloadFetch } from './transfer.ts';

/**
 * Random bytes make a piece stored at the wrong offset show up as a wrong digest.
 */
const CONTENT = randomBytes(3000);
const never = new AbortController().signal;
const pinned = (content: Buffer) => ({ bytes: content.length, sha256: sha256(content) });
type Answer = (init: Parameters<DownloadFetch>[1]) => Response;

const redirect = (location: string) => () => new Response(null, { status: 302, headers: { location } });
/** Sends the first thousand bytes in two pieces, then nothing more. */
const stalling: Answer = ({ signal }) =>
  new Response(
    new ReadableStream({
      // Both pieces are queued at once and the body is never closed, so the reader waits until
      // something aborts it.
      start(body) {
        body.enqueue(CONTENT.subarray(0, 400));
        body.enqueue(CONTENT.subarray(400, 1000));
        // A hand-made body does not know the request's signal; this passes the abort on as a read
        // error, as a real fetch would.
        signal.addEventListener('abort', () => body.error(signal.reason));
      },
    }),
  );

/**
 * Serving anything but the CONTENT buffer itself switches the download to zstd, while the
 * installed file is still pinned to CONTENT. `keepsFile` adds `pending`, with which a failed check
 * no longer deletes the file.
 */
function setUp({ served = CONTENT as Buffer, keepsFile = false, workingBytes = 0 } = {}) {
  const root = testFolder();
  const folder = path.join(root, 'tool', '1');
  const scheduler = new ManualScheduler();
  const answers: Answer[] = [];
  const ranges: (string | undefined)[] = [];
  const check = vi.fn(async (_file: string, _signal: AbortSignal) => {});
  const fetch: DownloadFetch = async (_, init) => {
    const range = init.headers['Range'];
    ranges.push(range);
    // "bytes=1000-" gives 1000, and the default answer is then a 206 with "bytes 1000-2999/3000".
    // Without a range it is the whole file. A queued answer goes first and may ignore the range.
    const from = Number(range?.slice('bytes='.length, -1) ?? 0);
    const headers = { 'content-range': `bytes ${from}-${served.length - 1}/${served.length}` };
    return (
      answers.shift()?.(init) ?? new Response(served.subarray(from), range ? { status: 206, headers } : {})
    );
  };
  const open = () =>
    new ManagedDownload<'checking', 'check'>({
      noun: 'tool',
      title: 'Tool',
      root,
      folders: ['tool', '1'],
      file: { name: 'file', ...pinned(CONTENT) },
      download: {
        ...pinned(served),
        partialName: 'partial',
        url: () => new URL('https://feed.test/file'),
        redirectHosts: ['assets.test'],
        encoding: served === CONTENT ? 'identity' : 'zstd',
        workingBytes,
      },
      lastCheck: {
        state: 'checking',
        recordKey: 'checked',
        run: check,
        failed: () => new RangeError('failed'),
        ...(keepsFile && { pending: () => new RangeError('pending') }),
      },
      // RangeError marks the errors of the last check. For others the result is undefined, and the
      // tests expect the general kinds such as "integrity".
      failureOf: (error) => (error instanceof RangeError ? 'check' : undefined),
      // The outcome is put on the error so that a test can match it apart from the message.
      unavailable: (message, outcome) => Object.assign(new Error(message), { outcome }),
      signal: never,
      fetch,
      scheduler,
    });
  const at = (name: string) => path.join(folder, name);
  return {
    open,
    manager: open(),
    answers,
    ranges,
    check,
    scheduler,
    at,
    root,
    files: () => readdirSync(folder).sort(),
  };
}

test.each([
  ['as it is', CONTENT],
  ['compressed', zstdCompressSync(CONTENT)],
])('a file sent %s is installed once, and hashed again only after it changed', async (_, served) => {
  const { open, manager, ranges, at, files, check } = setUp({ served });
  // The two simultaneous calls share one transfer and the later call finds the file installed,
  // hence a single request.
  await Promise.all([manager.download(), manager.download()]);
  await manager.download();
  expect([ranges.length, files()]).toEqual([1, ['file', 'installed.json']]);
  expect(await manager.use(never, async (file) => readFileSync(file))).toEqual(CONTENT);

  // The new manager finds a matching install record, so its first status is "ready" without
  // hashing.
  const restarted = open();
  const states: string[] = [];
  restarted.subscribe(({ state }) => states.push(state));
  await restarted.status();
  // Only the modification time changes, which is enough to change the identity: the file is hashed
  // and checked again, and passes.
  utimesSync(at('file'), 1, 1);
  await restarted.status();
  expect(states).toEqual(['ready', 'verifying', 'checking', 'ready']);
  expect(check).toHaveBeenCalledTimes(2);

  // The length stays the same, so the digest has to find the difference. File and record are both
  // deleted.
  writeFileSync(at('file'), randomBytes(CONTENT.length));
  await expect(restarted.use(never, async () => {})).rejects.toThrow('Tool is not ready');
  expect([restarted.snapshot().failure, files()]).toEqual(['integrity', []]);
});

test.each([
  ['a stall', { state: 'error', failure: 'download' }],
  ['a cancellation', { state: 'paused', failure: 'none' }],
])('after %s the download goes on where it stopped, also after a restart', async (cause, snapshot) => {
  const { open, manager, answers, ranges, scheduler, at } = setUp();
  const heard: number[] = [];
  manager.subscribe(({ downloadedBytes }) => heard.push(downloadedBytes));
  answers.push(stalling);
  // The rejection is caught here because the test goes on before awaiting it; the result is read
  // from the snapshot.
  const download = manager.download().catch(() => undefined);
  await vi.waitUntil(() => manager.snapshot().downloadedBytes === 1000, { timeout: 20_000 });
  await scheduler.expire(PROGRESS_INTERVAL_MS);
  // Nobody hears of 400: the two pieces are merged into one notice within the progress interval.
  // The filter drops notices of zero bytes.
  expect(heard.filter(Boolean)).toEqual([1000]);
  await expect(manager.remove()).rejects.toThrow('Tool is in use');
  await (cause === 'a stall' ? scheduler.expire(STALL_TIMEOUT_MS) : manager.cancel());
  await download;
  expect(manager.snapshot()).toMatchObject(snapshot);

  const restarted = open();
  // The failure itself is not stored. After a restart the partial file alone decides, so a stall
  // also comes back as "paused".
  expect(await restarted.status()).toMatchObject({ state: 'paused', downloadedBytes: 1000 });
  await restarted.download();
  expect(ranges.at(-1)).toBe('bytes=1000-');
  expect(readFileSync(at('file'))).toEqual(CONTENT);
});

// The middle column also decides the fate of the 1000 bytes already on disk: "download" keeps them
// for another try, "integrity" deletes them. With three redirects the queue is empty at the fourth
// request, which gets the default answer; the fourth redirect is one too many.
test.each<[string, string, Answer[]]>([
  ['the whole file for a range', 'none', [() => new Response(CONTENT)]],
  ['three redirects', 'none', ['https://assets.test/a', '/b', '/c'].map(redirect)],
  ['four redirects', 'download', ['/a', '/b', '/c', '/d'].map(redirect)],
  ['a redirect to another host', 'integrity', [redirect('https://other.test/')]],
  ['a redirect to plain HTTP', 'integrity', [redirect('http://feed.test/')]],
  ['an error page', 'download', [() => new Response('gone', { status: 404 })]],
  ['a body that ends early', 'download', [() => new Response(CONTENT.subarray(0, 10))]],
  ['another range', 'integrity', [() => new Response(CONTENT.subarray(1000), { status: 206 })]],
  ['another length', 'integrity', [() => new Response(CONTENT, { headers: { 'content-length': '5' } })]],
  ['too many bytes', 'integrity', [() => new Response(Buffer.concat([CONTENT, CONTENT]))]],
  ['other bytes', 'integrity', [() => new Response(randomBytes(CONTENT.length))]],
])('a server that answers with %s ends with the failure "%s"', async (_, failure, given) => {
  const { manager, answers, at } = setUp();
  // The inspection creates the folder into which the partial file is written next.
  await manager.status();
  writeFileSync(at('partial'), CONTENT.subarray(0, 1000));
  answers.push(...given);
  await manager.download().catch(() => undefined);
  expect(manager.snapshot().failure).toBe(failure);
  expect([existsSync(at('file')), existsSync(at('partial'))]).toEqual([
    failure === 'none',
    failure === 'download',
  ]);
});

// Each download matches its own pin, so the fault appears only in decoding: the first passes 3000
// bytes, the second has the right length but a wrong digest, the third is refused by the decoder.
test.each([
  ['decodes to more', zstdCompressSync(Buffer.concat([CONTENT, CONTENT]))],
  ['decodes to other bytes', zstdCompressSync(randomBytes(CONTENT.length))],
  ['cannot be decoded', Buffer.from('not compressed')],
])('a download that %s leaves nothing behind', async (_, served) => {
  const { manager, files } = setUp({ served });
  await expect(manager.download()).rejects.toMatchObject({ outcome: 'integrity' });
  expect(files()).toEqual([]);
});

test.each([symlinkSync, linkSync])(
  'a link in the place of the partial file is not written through',
  async (link) => {
    const { manager, at, root } = setUp();
    await manager.status();
    writeFileSync(path.join(root, 'precious'), 'mine');
    // The four bytes are far below the size limit, so only the kind of file can be the reason: a
    // symbolic link is no plain file, and a hard link raises the link count to two.
    link(path.join(root, 'precious'), at('partial'));
    await expect(manager.download()).rejects.toMatchObject({ outcome: 'integrity' });
    expect(readFileSync(path.join(root, 'precious'), 'utf8')).toBe('mine');
  },
);

test('too little space is told before any request', async () => {
  // The working space is added to the download's own size, so this asks for more than 4 PiB.
  const { manager, ranges } = setUp({ workingBytes: 2 ** 52 });
  await expect(manager.download()).rejects.toMatchObject({ outcome: 'disk-space' });
  expect(ranges).toEqual([]);
});

test.each(['ENOSPC', 'EDQUOT'])('a disk that fills up meanwhile is told as such (%s)', async (code) => {
  const { manager, answers } = setUp();
  const full = Object.assign(new Error('write'), { code });
  // The body raises the error in place of a real write, as only its code decides the outcome.
  answers.push(() => new Response(new ReadableStream({ pull: (body) => body.error(full) })));
  await expect(manager.download()).rejects.toMatchObject({ outcome: 'disk-space' });
});

// Without `pending` the failed file is gone, so the second download makes a second request. With
// it the file stays, the restart reports an error, and only the check is repeated.
test.each([
  ['deletes the file', false, 'not-downloaded', 2],
  ['is all that is repeated where the file is kept', true, 'error', 1],
])('a failed last check %s', async (_, keepsFile, afterRestart, requests) => {
  const { open, manager, check, ranges } = setUp({ keepsFile });
  check.mockRejectedValueOnce(new Error('no'));
  await expect(manager.download()).rejects.toMatchObject({ outcome: 'check' });
  const restarted = open();
  expect((await restarted.status()).state).toBe(afterRestart);
  await restarted.download();
  expect([ranges.length, check.mock.calls.length]).toEqual([requests, 2]);
});

test('a file whose check was cancelled is not lent out, and not fetched again', async () => {
  const { manager, check, ranges } = setUp();
  check.mockImplementationOnce(async (_, signal) => {
    void manager.cancel();
    // The cancellation has already reached the signal here, so the check ends as cancelled and the
    // file is not deleted.
    signal.throwIfAborted();
  });
  await expect(manager.download()).rejects.toMatchObject({ outcome: 'cancelled' });
  await expect(manager.use(never, async () => {})).rejects.toThrow('not ready');
  // Finds a whole file that was never accepted, so it is hashed and checked again without a
  // request.
  await manager.download();
  expect([ranges.length, check.mock.calls.length]).toEqual([1, 2]);
});

test('a background failure shows only when somebody has joined the download', async () => {
  const { manager, answers } = setUp();
  const unavailable = () => new Response(null, { status: 503 });
  // One answer for each run: the background one alone, then the one that both calls below share.
  answers.push(unavailable, unavailable);
  await manager.download({ background: true }).catch(() => undefined);
  expect(manager.snapshot()).toMatchObject({ state: 'not-downloaded', failure: 'none' });
  await Promise.allSettled([manager.download({ background: true }), manager.download()]);
  expect(manager.snapshot()).toMatchObject({ state: 'error', failure: 'download' });
});

test('a file in use cannot be removed; afterwards every version goes', async () => {
  const { manager, root } = setUp();
  await manager.download();
  // Lies beside the folder of the current version, so it disappears only if the removal empties
  // the parent.
  writeFileSync(path.join(root, 'tool', 'older'), '');
  await manager.use(never, () => expect(manager.remove()).rejects.toThrow('Tool is in use'));
  // Not awaited yet, because the file must be refused from the moment a removal begins.
  const removal = manager.remove();
  await expect(manager.use(never, async () => {})).rejects.toThrow('not ready');
  await removal;
  expect(readdirSync(path.join(root, 'tool'))).toEqual([]);
  // A removal leaves the manager usable: the missing folders are made again.
  await manager.download();
});
