/*
 * Tests downloads started by pages, through `BrowserDownloads` with fake held downloads, and
 * direct downloads and agent copies, through `BrowserFiles` on a test device. `heldDownload` plays
 * the platform's side and is driven by hand with `receive`, `resolve` and `reject`; `tracker`
 * supplies the member's answers and a fake `publish`. The cases cover the size question, the limit
 * on simultaneous downloads, cancelling, silence, failed responses, and the names and places of
 * saved files.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { TestDevice } from '../../harness-state/testing/device.ts';
import { systemScheduler } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';
import { BrowserDownloads } from './downloads.ts';
import { BrowserFiles, downloadFilename, type DownloadFacts } from './files.ts';

/**
 * The largest size that needs no second question: the table below expects one more byte to raise
 * it.
 */
const LIMIT = 500_000_000;
const signal = new AbortController().signal;

/**
 * `outcome` is spread into the result, so a test settles `finished` through `download.resolve` and
 * `download.reject`. One listener is kept at a time, and the unsubscribe function does nothing.
 */
function heldDownload(totalBytes = 0) {
  const outcome = Promise.withResolvers<string>();
  let progressed = () => {};
  const download = {
    filename: 'export.csv',
    userGesture: false,
    receivedBytes: 0,
    totalBytes,
    finished: outcome.promise,
    isHeld: true,
    hold: () => void (download.isHeld = true),
    resume: () => void (download.isHeld = false),
    discard: vi.fn(async () => {}),
    onProgress: (listener: () => void) => ((progressed = listener), () => {}),
    receive(bytes: number) {
      download.receivedBytes = bytes;
      progressed();
    },
    ...outcome,
  };
  return download;
}

function tracker(approve: (facts: DownloadFacts, signal: AbortSignal) => Promise<boolean>) {
  const publish = vi.fn(async () => ({ attachmentHandleId: 'attachment_1', byteSize: 7 }) as never);
  const downloads = new BrowserDownloads({
    scope: {} as LocalDataScope,
    files: { publish },
    changed() {},
    approve: (_owner, facts, cancelled) => approve(facts, cancelled),
  });
  return { downloads, publish };
}

test.each([
  { announced: 0, received: LIMIT, answers: [true], asked: [false], status: 'completed' },
  { announced: LIMIT + 1, received: LIMIT + 1, answers: [true], asked: [true], status: 'completed' },
  { announced: 0, received: LIMIT + 1, answers: [true, true], asked: [false, true], status: 'completed' },
  { announced: 5, received: LIMIT + 1, answers: [true, false], asked: [false, true], status: 'cancelled' },
  { announced: 5, received: 5, answers: [false], asked: [false], status: 'cancelled' },
])('$announced bytes announced, $received come, answers $answers: $status', async (expected) => {
  const download = heldDownload(expected.announced);
  const asked: boolean[] = [];
  const { downloads, publish } = tracker(async ({ large }) => {
    // Runs at the moment of asking: at each question the download must be held and nothing
    // published yet.
    expect([download.isHeld, publish.mock.calls]).toEqual([true, []]);
    return expected.answers[asked.push(large) - 1]!;
  });
  // Must come before `start`, which only reaches watchers already registered.
  using watch = downloads.watch('chat', 'tab', signal);
  downloads.start(download, 'chat', 'tab');
  // The bytes arrive and the file is finished while the first question is still open. With 0
  // announced and LIMIT + 1 received, the first question therefore says `large: false` and the
  // second `large: true`.
  download.receive(expected.received);
  download.resolve('/staged/file');
  expect([(await watch.result).status, asked]).toEqual([expected.status, expected.asked]);
  expect(publish).toHaveBeenCalledTimes(expected.status === 'completed' ? 1 : 0);
  expect(download.discard).toHaveBeenCalledOnce();
});

test('the ninth download fails at once; an interrupted or cancelled one withdraws its question', async () => {
  const questions: AbortSignal[] = [];
  const { downloads } = tracker((_facts, cancelled) => new Promise(() => void questions.push(cancelled)));
  const started = Array.from({ length: 9 }, () => heldDownload());
  for (const download of started) downloads.start(download, 'chat', 'tab');
  started[0]!.reject(new Error('Interrupted.'));
  await expect.poll(() => questions.map(({ aborted }) => aborted).lastIndexOf(true)).toBe(0);
  downloads.cancel('chat');
  expect((await downloads.wait('chat', signal)).map(({ status, error }) => error ?? status)).toEqual([
    'The download was interrupted or could not be saved.',
    ...Array<string>(7).fill('cancelled'),
    'Too many downloads in progress.',
  ]);
  // Eight and not nine: the download over the limit fails without asking.
  expect(questions.filter(({ aborted }) => aborted)).toHaveLength(8);
});

test("the end of an agent's work takes back its open question, but nothing approved or clicked by the member", async () => {
  const answers: ((allowed: boolean) => void)[] = [];
  const { downloads } = tracker(() => new Promise((resolve) => answers.push(resolve)));
  const [approved, unanswered, members] = [heldDownload(), heldDownload(), heldDownload()];
  members.userGesture = true;
  for (const download of [approved, unanswered, members]) downloads.start(download, 'chat', 'tab');
  answers[0]!(true);
  // A released download shows that the approval has taken effect; cancelling earlier could still
  // find it awaiting an answer.
  await expect.poll(() => approved.isHeld).toBe(false);
  // Spares the first by its status and the third by its user gesture, although the third is still
  // unanswered.
  downloads.cancel('chat', { unapprovedOnly: true });
  answers[2]!(true);
  for (const download of [approved, members]) download.resolve('/staged/file');
  const ended = await downloads.wait('chat', signal);
  expect(ended.map(({ status }) => status)).toEqual(['completed', 'cancelled', 'completed']);
});

test('a download whose site falls silent fails after five minutes, and none does while the member is asked', async () => {
  // Only these two functions are faked, so other asynchronous work goes on by itself while the
  // clock is moved by hand.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const answers: ((allowed: boolean) => void)[] = [];
  const { downloads } = tracker(() => new Promise((resolve) => answers.push(resolve)));
  const download = heldDownload();
  downloads.start(download, 'chat', 'tab');
  const device = new TestDevice();
  const files = new BrowserFiles(device.path('transfers'), device.registry());
  const direct = (fetch: (address: string, stop: AbortSignal) => Promise<Response>) =>
    files
      .download(
        { scope: device.scope as LocalDataScope, owner: 'chat' },
        {
          address: 'https://example.com/a',
          fetch,
          approve: async () => true,
          silenceTimer: downloads.silenceTimer,
        },
        signal,
      )
      .catch(({ message }: Error) => message);
  const stalled = Promise.withResolvers<void>();
  // The first read gets a chunk and the second hangs until the stop signal, so this site falls
  // silent in mid-body. With a high water mark of 0, `pull` runs only when a reader asks.
  const half = async (_address: string, stop: AbortSignal) => {
    let pulls = 0;
    const pull = (controller: ReadableStreamDefaultController) => {
      if ((pulls += 1) === 1) return controller.enqueue(Buffer.from('half'));
      stalled.resolve();
      return raceSignal(new Promise<never>(() => {}), stop);
    };
    return new Response(new ReadableStream({ pull }, { highWaterMark: 0 }));
  };
  const outcomes = Promise.all([direct((_, stop) => raceSignal(new Promise(() => {}), stop)), direct(half)]);

  const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000);
  const statuses = () => downloads.list('chat').map(({ status }) => status);
  await stalled.promise;
  // The first download is approved at minute 6 and receives bytes at minute 10, which moves its
  // limit to 15. At 14 a second download asks; when the limit falls due at 15, 20, 25 and 30, it
  // is set anew because that question is open. The refusal comes at 34, so the limit due at 35
  // fails the first download.
  await minutes(6);
  answers[0]!(true);
  await minutes(4);
  download.receive(10);
  await minutes(4);
  // The question about another download of the site holds this one up.
  downloads.start(heldDownload(), 'chat', 'tab');
  await minutes(20);
  expect(statuses()).toEqual(['downloading', 'awaiting_approval']);
  answers[1]!(false);
  await minutes(5);
  expect(statuses()).toEqual(['failed', 'cancelled']);
  expect(await outcomes).toEqual(['fetch failed', 'terminated']);
});

const redirect = (location?: string) =>
  new Response(null, { status: 302, headers: location ? { location } : {} });

test.each<[string, () => Response, boolean]>([
  ['Download failed.', () => redirect('/again'), true],
  ['Download failed.', () => new Response('Gone', { status: 404 }), true],
  ['Download redirect has no location.', () => redirect(), true],
  ['browser_address_not_permitted', () => redirect('http://127.0.0.1/'), true],
  ['Download was denied.', () => new Response('secret'), false],
])('a direct download fails with "%s" and leaves no file', async (failure, answer, allowed) => {
  const device = new TestDevice();
  const files = new BrowserFiles(device.path('transfers'), device.registry());
  const download = {
    address: 'https://example.com/a',
    // Gives the same answer for every address, so following `/again` only leads to another
    // redirect.
    fetch: async () => answer(),
    approve: async () => allowed,
    silenceTimer: systemScheduler,
  };
  const error = await files
    .download({ scope: device.scope as LocalDataScope, owner: 'chat' }, download, signal)
    .catch(({ code, message }: Error & { code?: string }) => code ?? message);
  expect([error, readdirSync(device.path('transfers'))]).toEqual([failure, []]);
});

test("the agent's copy of a download has its name, keeps what the agent changed, and goes through no link", async () => {
  const device = new TestDevice();
  const chat = { scope: device.scope as LocalDataScope, owner: 'chat' };
  const files = new BrowserFiles(device.path('transfers'), device.registry());
  const [temporary, elsewhere] = [device.path('temporary'), device.path('elsewhere')];
  for (const folder of [temporary, elsewhere]) mkdirSync(folder);
  const staged = device.write('content', 'origin,price');
  const { attachmentHandleId } = await files.publish(chat, { path: staged, filename: 'prices.csv' }, signal);
  const copy = () => files.copyForAgent(chat, attachmentHandleId, temporary, signal);
  const file = await copy();
  expect([path.basename(file), readFileSync(file, 'utf8')]).toEqual(['prices.csv', 'origin,price']);
  writeFileSync(file, 'sorted');
  // The second call returns the same path and leaves the agent's edit in place rather than copying
  // over it.
  expect([await copy(), readFileSync(file, 'utf8')]).toEqual([file, 'sorted']);

  const downloads = path.join(temporary, 'downloads');
  rmSync(downloads, { recursive: true });
  // With the folder replaced by a link, the copy must be refused before anything is written at the
  // link's target.
  symlinkSync(elsewhere, downloads);
  await expect(copy()).rejects.toThrow();
  expect(readdirSync(elsewhere)).toEqual([]);
});

// The long names show two limits: 196 letters and `.pdf` make 200 characters, while 78 characters
// of three UTF-8 bytes each and `.pdf` make 238 bytes. A reserved Windows device name gets a
// prefix, and a blank name a default.
test.each([
  ['..report', '_report'],
  ['a/b:c', 'a_b_c'],
  ['   ', 'download'],
  [' ..', '_'],
  ['nul.txt', 'attachment-nul.txt'],
  [`${'a'.repeat(300)}.pdf`, `${'a'.repeat(196)}.pdf`],
  [`${'語'.repeat(200)}.pdf`, `${'語'.repeat(78)}.pdf`],
])('the name %j is saved as %j', (suggested, saved) => expect(downloadFilename(suggested)).toBe(saved));
