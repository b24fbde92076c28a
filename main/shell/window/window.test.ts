/*
 * Exercises the window code without a real desktop: page addresses, permission answers, stored
 * placement, opening the window, crash recovery and the palette colours. Fakes stand in for
 * session, window and clock, and they hand their captured callbacks back to the test, which then
 * plays the part of the platform. File tests use a real temporary folder, made fresh before each
 * test and removed after it. Reloads finish asynchronously, so many checks poll for an outcome
 * instead of reading it at once.
 */
import { readFileSync } from 'node:fs';
import { mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PALETTE_BACKGROUNDS } from '../../contracts/desktop/palettes.ts';
import { resolveRendererTarget } from '../../ipc/renderer-target.ts';
import type { PermissionQuestion, SessionDecisions, WebSession } from '../../../platform/ports.ts';
import { installPackagedRendererProtocol, resolveApplicationResourcePath } from './app-scheme.ts';
import { installRendererSessionGuards } from './guards.ts';
import { PrimaryWindowManager } from './manager.ts';
import { FileDesktopWindowStateStore, placementIsVisible } from './placement.ts';
import { RendererRecoveryController } from './recovery.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'window-'));
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * Keeps the handlers that the code under test installs, so a test can call them as the platform
 * would.
 */
function fakeSession() {
  const state: {
    decisions: SessionDecisions | null;
    serve: ((request: Request) => Promise<Response>) | null;
  } = {
    decisions: null,
    serve: null,
  };
  const session: WebSession = {
    name: 'test',
    serve: (_scheme, handler) => {
      state.serve = handler;
      // Undoing the registration clears the handler, which lets a test see when the scheme is no
      // longer served.
      return () => (state.serve = null);
    },
    decide: (decisions) => (state.decisions = decisions),
    onDownload: () => () => undefined,
  };
  return { session, state };
}

// Null means the address is refused. URL parsing folds '..' and '%2E%2E' away, so those rows
// expect a refusal even where the folded path would lie inside /app.
test.each([
  ['ostrel-app://renderer/', '/app/index.html'],
  ['ostrel-app://renderer/assets/app.css', '/app/assets/app.css'],
  ['ostrel-app://renderer/../secret', null],
  ['ostrel-app://renderer/%2E%2E/secret', null],
  ['ostrel-app://renderer/a/%2e/b', null],
  ['ostrel-app://renderer/a%5C..%5Cb', null],
  ['ostrel-app://renderer/a%00', null],
  ['ostrel-app://other/index.html', null],
  ['ostrel-app://ann@renderer/index.html', null],
])('%s names %s', (address, file) => {
  expect(resolveApplicationResourcePath('/app', address)).toBe(file);
});

test('the page is served with its policy until the last window has gone', async () => {
  await writeFile(path.join(folder, 'index.html'), '<p>hello');
  const { session, state } = fakeSession();
  const first = installPackagedRendererProtocol(session, folder);
  const second = installPackagedRendererProtocol(session, folder);
  expect(() => installPackagedRendererProtocol(session, '/other')).toThrow('roots do not match');
  first();
  // Releasing twice must count once; otherwise this call would use up the second window's claim
  // and the requests below would find no handler.
  first();
  const response = await state.serve?.({ url: 'ostrel-app://renderer/' } as Request);
  expect(await response?.text()).toBe('<p>hello');
  expect(response?.headers.get('content-security-policy')).toContain("connect-src 'none'");
  expect((await state.serve?.({ url: 'ostrel-app://renderer/absent.js' } as Request))?.status).toBe(404);
  second();
  expect(state.serve).toBeNull();
});

// Each row changes one part of an acceptable microphone question, so the recorded reason belongs
// to that change alone.
test.each<[string, Partial<PermissionQuestion>, boolean, string?]>([
  ['the microphone', {}, true],
  ['the camera', { mediaTypes: ['video'] }, false, 'media-not-audio-only'],
  ['a frame', { mainFrame: false }, false, 'not-main-frame'],
  ['a foreign page', { requestingAddress: 'https://evil.example/' }, false, 'untrusted-request'],
  ['notifications', { permission: 'notifications', mediaTypes: [] }, false, 'permission-not-allowed'],
])('%s asks to be heard', async (_name, change, allowed, reason) => {
  const { session, state } = fakeSession();
  const record = vi.fn();
  installRendererSessionGuards(session, resolveRendererTarget({ packaged: true }), { record }, () => false);
  const address = 'ostrel-app://renderer/index.html';
  // The row's change is spread last and so overrides these defaults.
  const question = {
    permission: 'media',
    mediaTypes: ['audio'],
    mainFrame: true,
    requestingAddress: address,
    page: { address },
    ...change,
  } as PermissionQuestion;
  expect(await state.decisions?.request(question)).toBe(allowed);
  if (reason) expect(record.mock.calls[0]?.[1]).toMatchObject({ reason });
});

test('a placement comes back when some of it lies on a screen, and no other file passes for one', async () => {
  const file = path.join(folder, 'private', 'state.json');
  const store = new FileDesktopWindowStateStore(file);
  const screen = { x: 0, y: 0, width: 1920, height: 1080 };
  const placement = { bounds: { x: 100, y: 50, width: 1000, height: 700 }, maximized: true };
  expect(await store.load([screen])).toBeNull();
  await store.save(placement);
  expect(await store.load([screen])).toEqual(placement);
  // The screen now starts at x 5000 while the window ends at 1100, so the file is intact but its
  // placement is not offered.
  expect(await store.load([{ ...screen, x: 5000 }])).toBeNull();
  // Fails on height alone: 1010 + 80 = 1090, below the screen's end at 1080. A y of 1000 would be
  // the last to pass.
  expect(placementIsVisible({ ...placement, bounds: { ...placement.bounds, y: 1010 } }, [screen])).toBe(
    false,
  );
  // Three ways to be invalid: no JSON at all, a record with the wrong keys, and 5000 bytes where
  // 4096 are allowed. They share one error code.
  for (const text of ['', '{"schemaVersion":2}', 'x'.repeat(5000)]) {
    await writeFile(file, text);
    await expect(store.load([screen])).rejects.toMatchObject({ code: 'invalid-state-file' });
  }
  await rm(file);
  // A link in place of the file must be refused instead of followed and written through.
  await symlink('/etc/hostname', file);
  await expect(store.save(placement)).rejects.toMatchObject({ code: 'unsafe-state-file' });
  await expect(store.save({ ...placement, bounds: screen })).rejects.toThrow();
});

/**
 * Fits each subscription that a test does not care about: it ignores the listener and returns an
 * undo that does nothing.
 */
const nothing = () => () => undefined;

/**
 * Holds one listener for each event name, a later one replacing an earlier, so a test can raise an
 * event by calling it.
 */
function fakeWindow() {
  const listeners = new Map<string, (event: unknown) => void>();
  const page = {
    on: (event: string, listener: (event: unknown) => void) => listeners.set(event, listener),
    guard: nothing,
    load: vi.fn(async () => undefined),
  };
  const window = {
    destroyed: false,
    destroy: () => void (window.destroyed = true),
    show: nothing,
    focus: nothing,
    page,
    listeners,
    onClosed: nothing,
    onFirstPicture: nothing,
    onCloseRequested: nothing,
  };
  return window;
}

/**
 * Collects each window the manager creates, in order, so tests can count them and inspect the ones
 * already dropped.
 */
function setUpManager(attach = async (): Promise<void> => undefined) {
  const windows: ReturnType<typeof fakeWindow>[] = [];
  const create = () => {
    const window = fakeWindow();
    windows.push(window);
    return window;
  };
  const manager = new PrimaryWindowManager({
    platform: {
      windows: { create },
      sessions: { named: () => fakeSession().session },
      channels: { hear: nothing },
    },
    target: resolveRendererTarget({ packaged: true }),
    diagnostics: { record: () => undefined },
    previewService: { attach, detach: async () => undefined },
    rendererRoot: folder,
    favicons: {},
    isQuitting: () => false,
    windowState: { load: async () => null },
    localePreference: () => null,
    palettePreference: () => null,
    onWindowCreated: () => undefined,
  } as never);
  return { manager, windows };
}

test('a window that could not be made ready is not left behind for the next opening', async () => {
  // Fails for the first window only; the second opening falls back to the succeeding default.
  const attach = vi.fn(async () => undefined).mockRejectedValueOnce(new Error('No previews'));
  const { manager, windows } = setUpManager(attach);
  await expect(manager.open()).rejects.toThrow('No previews');
  await manager.open();
  // Two entries show that the second opening made a new window and did not reuse the half-prepared
  // one, which was destroyed.
  expect(windows.map(({ destroyed }) => destroyed)).toEqual([true, false]);
});

test('opening the window brings back a page that was left dead, and disturbs no other', async () => {
  const { manager, windows } = setUpManager();
  await manager.open();
  await manager.open();
  // The default runs only if no window was created, and fails the test with a clear message.
  const [{ page, listeners } = expect.unreachable()] = windows;
  // A clean exit is not in the recovery code's list of crash reasons, so no automatic reload
  // follows and the second load must come from opening again.
  listeners.get('renderer-gone')?.({ reason: 'clean-exit', exitCode: 0 });
  expect(page.load).toHaveBeenCalledTimes(1);
  await manager.open();
  await expect.poll(() => page.load).toHaveBeenCalledTimes(2);
});

function setUpRecovery() {
  // Time stands still until a test moves it, which makes the one-minute limit exact.
  let now = 0;
  let expire = () => undefined as void;
  const [reload, endPage, showStopped] = [vi.fn(async () => {}), vi.fn(async () => {}), vi.fn()];
  const codes: string[] = [];
  const recovery = new RendererRecoveryController({
    reload,
    available: () => true,
    record: (code) => codes.push(code),
    now: () => now,
    // Remembers only the newest deadline, and cancelling clears whatever is remembered. Calling
    // expire after a cancel therefore does nothing, just as a stopped timer would.
    deadline: (callback) => {
      expire = callback;
      return () => (expire = () => undefined);
    },
    // Ending a process also reports it as gone. The controller has to ignore that report while it
    // is ending the page itself, or the reload in progress would count as failed.
    endPage: async () => {
      await endPage();
      recovery.crashed('crashed');
    },
    showStopped,
  });
  const at = (seconds: number) => (now = seconds * 1000);
  // The wrapper looks up expire when called; passing the variable itself would freeze its first,
  // empty value.
  return { recovery, reload, endPage, showStopped, codes, at, expire: () => expire() };
}

test('a page that crashes twice in a minute is brought back, and then left alone', async () => {
  const { recovery, reload, showStopped, codes, at } = setUpRecovery();
  for (const second of [0, 20]) {
    at(second);
    recovery.crashed('oom');
    await expect.poll(() => reload).toHaveBeenCalledTimes(second === 0 ? 1 : 2);
    // May arrive before the reload promise has been handled, in which case the recovery completes
    // a little later; hence the poll for 'ready'.
    recovery.mounted();
    await expect.poll(() => recovery.snapshot().phase).toBe('ready');
  }
  // Reloads at 0 and 20 seconds are both younger than 60, so the limit of two is reached and no
  // third one starts.
  at(59);
  recovery.crashed('killed');
  expect([recovery.snapshot().phase, codes.at(-1)]).toEqual(['failed', 'renderer-recovery-limit-reached']);
  await expect.poll(() => showStopped).toHaveBeenCalledTimes(1);
  // Another crash hits the same limit, but the stopped page is shown only once for each reload.
  recovery.crashed('oom');
  await setImmediate();
  expect(showStopped).toHaveBeenCalledTimes(1);
  // The reload at 0 is now 61 seconds old and drops out. One remains, so a new attempt is allowed.
  at(61);
  recovery.crashed('killed');
  expect(recovery.snapshot().phase).toBe('recovering');
  recovery.stop();
  expect(await recovery.reload()).toBe(false);
});

test('a page that hangs is ended before it is loaded again, by itself or for the member', async () => {
  const { recovery, reload, endPage, codes, expire } = setUpRecovery();
  recovery.unresponsive();
  recovery.responsive();
  // The answer cancelled the deadline, so nothing expires and no code is recorded.
  expire();
  expect(codes).toEqual([]);

  recovery.unresponsive();
  expire();
  await expect.poll(() => reload).toHaveBeenCalledTimes(1);
  recovery.mounted();
  await expect.poll(() => recovery.snapshot().phase).toBe('ready');

  recovery.unresponsive();
  // The member asks before the hang deadline ends; the page still counts as hanging, so its
  // process is ended first here too.
  const back = recovery.reload();
  await expect.poll(() => reload).toHaveBeenCalledTimes(2);
  recovery.mounted();
  expect(await back).toBe(true);
  expect(endPage).toHaveBeenCalledTimes(2);
});

test('a page that loads but never mounts counts as failed, and everybody who asked hears it', async () => {
  const { recovery, reload, expire } = setUpRecovery();
  // The second call joins the reload already under way, which is why there is one load but two
  // answers.
  const answers = [recovery.reload(), recovery.reload()];
  await expect.poll(() => reload).toHaveBeenCalledTimes(1);
  // Ends the reload's own deadline: loading has finished, but without a mount that is not a
  // recovery.
  expire();
  expect(await Promise.all(answers)).toEqual([false, false]);
  // With no reload pending and a reason outside the crash list, the page is left in 'crashed' and
  // not loaded again.
  recovery.crashed('clean-exit');
  expect(recovery.snapshot().phase).toBe('crashed');
});

test('a page that loads but never mounts is loaded once more, and then left alone; a late one is kept', async () => {
  const { recovery, reload, endPage, showStopped, expire } = setUpRecovery();
  const load = (deadlines: number) => {
    recovery.navigationStarted();
    recovery.loaded();
    // Each expiry arms the next deadline, up to four in a row; only the fourth without a mount
    // counts as failure.
    for (let passed = 0; passed < deadlines; passed += 1) expire();
  };
  // Three deadlines pass and the page mounts during the fourth, which cancels it, so a slow start
  // costs no reload.
  load(3);
  recovery.mounted();
  expire();
  await setImmediate();
  expect([recovery.snapshot().phase, reload.mock.calls.length]).toEqual(['ready', 0]);

  load(4);
  await expect.poll(() => reload).toHaveBeenCalledTimes(1);
  // The deadline of the reload itself ends first.
  expire();
  // Nothing has mounted since the reload, so this failure gives up instead of trying again.
  load(4);
  await expect.poll(() => showStopped).toHaveBeenCalledTimes(1);
  // The page was ended twice, once before the reload and once on giving up, since it counted as
  // hanging both times.
  expect([reload.mock.calls.length, endPage.mock.calls.length]).toEqual([1, 2]);
  // The page that says so mounts nothing either.
  load(4);
  await setImmediate();
  expect(reload).toHaveBeenCalledTimes(1);
});

test('a window opens on the ground that its page then draws', () => {
  const css = readFileSync(path.join(import.meta.dirname, '../../../renderer/theme/palettes.css'), 'utf8');
  // Staying short of a closing brace ties each background to its own theme's rule and not to a
  // later one.
  const drawn = css.matchAll(/data-theme='([\w-]+)'\] \{[^}]*--background: (#\w+)/g);
  // Whole maps are compared, so a palette present on only one side fails as surely as a differing
  // colour.
  expect(Object.fromEntries(Array.from(drawn, ([, palette, colour]) => [palette, colour]))).toEqual(
    PALETTE_BACKGROUNDS,
  );
});
