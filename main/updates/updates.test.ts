// Controller, adapter and the desktop layer's feed reader together, against the local feed.
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { DiagnosticRequest } from '../contracts/diagnostics/events.ts';
import { parseUpdaterView } from '../contracts/product-api/system/updater.ts';
import { testFolder } from '../support/testing/folder.ts';
import { ManualScheduler } from '../support/testing/scheduler.ts';
import { Life } from '../../platform/host/life.ts';
import { HttpUpdateFeed } from '../../platform/host/update-feed.ts';
import type { HostSystem } from '../../platform/ports.ts';
import { METADATA_PATH, POLICY_PATH, UpdateFeedServer } from '../../standins/update-feed/feed.ts';
import { DesktopUpdaterController } from './controller.ts';
import { PublicDesktopMinimumVersion } from './minimum-version.ts';
import { type InstallationLifecycle, NativeDesktopUpdaterAdapter } from './native-adapter.ts';
import { DesktopUpdaterProductAdapter } from './product-adapter.ts';
import { startDesktopUpdateChecks } from './schedule.ts';
import type { UpdaterResult } from './snapshot.ts';
import { createWindowsSignatureVerifier } from './windows-signature.ts';

/**
 * With 300,000 bytes, a transfer that stops after 100,000 stands at 33 percent. Random content
 * makes a misplaced or repeated piece show up in the comparison.
 */
const PACKAGE = randomBytes(300_000);
const [SECOND, MINUTE] = [1_000, 60_000];
const codes = ({ errors }: UpdaterResult) => errors.map(({ code }) => code);
/**
 * The local feed answers over real connections, which the manual scheduler does not drive, so
 * these conditions are polled in real time.
 */
const eventually = (read: () => unknown) => expect.poll(read, { timeout: 20_000 });

interface Setup {
  readonly feed?: UpdateFeedServer;
  readonly folder?: string;
  readonly version?: string;
  readonly platform?: HostSystem;
  readonly powerShell?: (script: string) => Promise<string>;
  readonly prepare?: InstallationLifecycle['prepare'];
}

/**
 * Builds a started controller with its adapter over a local feed. Passing the feed and folder of
 * an earlier runtime imitates a restart of the application, and another version with them imitates
 * an installed update.
 */
async function runtime({
  version = '1.0.0',
  platform = 'darwin',
  folder = testFolder(),
  ...given
}: Setup = {}) {
  const feed = given.feed ?? (await UpdateFeedServer.start(version));
  onTestFinished(() => feed.close());
  const scheduler = new ManualScheduler();
  const records: DiagnosticRequest[] = [];
  const life = new Life();
  // Quit requests are cancelled, so a test can install and still examine what happened afterwards.
  life.onQuitRequested((request) => request.cancel());
  // The spies record which archive was handed over and whether a quit or a recovery followed.
  const lifecycle = {
    prepare: vi.fn(given.prepare ?? (async () => undefined)),
    downloaded: vi.fn<InstallationLifecycle['downloaded']>(),
    preparing: () => false,
    subscribePreparing: () => () => undefined,
    quit: vi.fn(() => life.quit()),
    recover: vi.fn(async () => undefined),
  };
  const controller = new DesktopUpdaterController({
    configuration: { enabled: true, feedUrl: feed.url },
    currentVersion: version,
    minimumVersionPolicy: new PublicDesktopMinimumVersion(feed.url, path.join(folder, 'policy.json')),
    nativeUpdater: new NativeDesktopUpdaterAdapter({
      platform,
      installedVersion: version,
      publishers: ['Ostrel Ltd'],
      installationLifecycle: lifecycle,
      application: life,
      scheduler,
      // The tests read failures from this list, because the product view carries no failure code.
      onDiagnostic: (event) => void records.push(event),
      verifyWindowsSignature: createWindowsSignatureVerifier(given.powerShell),
      updater: {
        openFeed: (settings) =>
          new HttpUpdateFeed({
            ...settings,
            system: platform,
            version,
            cacheFolder: folder,
            quit: lifecycle.quit,
          }),
      },
    }),
  });
  await controller.start();
  // No test here opens the installer's address, so none is given.
  const product = new DesktopUpdaterProductAdapter(controller, { url: null, open: async () => undefined });
  // Sorting makes the result independent of the order in which the folder is read.
  const pending = () => readdirSync(path.join(folder, 'pending')).toSorted();
  return { feed, folder, scheduler, records, lifecycle, controller, product, pending };
}

describe('downloading', () => {
  test('goes on through a cut and a stall, and installs only when the member asks', async () => {
    const { feed, scheduler, lifecycle, controller, product, records } = await runtime();
    const address = feed.release('1.1.0', PACKAGE);
    // The faults are used up one per request: the first transfer stalls, the second is cut, and
    // the third goes through.
    feed.fail(address, 'stall', 'cut');
    const views: ReturnType<typeof parseUpdaterView>[] = [];
    product.subscribe((view) => void views.push(view));

    const loading = product.load(true);
    // Time may move only once the first third has arrived; otherwise the stall would be declared
    // at another offset.
    await eventually(() => controller.snapshot.progressPercent).toBe(33);
    // The minute without data ends the stalled transfer. The 5 and 15 seconds after it are the
    // waits before the second and third attempts.
    await scheduler.expire(MINUTE);
    await scheduler.expire(5 * SECOND);
    await scheduler.expire(15 * SECOND);

    expect(await loading).toMatchObject({
      state: 'ready',
      availableVersion: '1.1.0',
      canInstall: true,
      message: null,
    });
    // The last three requests leave out the policy and the metadata. The second attempt resumes at
    // exactly 100,000, while the cut may fall anywhere, so the third may start from 100,000 up to
    // 199,999.
    expect(feed.requests.slice(-3)).toEqual([
      address,
      `${address} bytes=100000-`,
      expect.stringMatching(/ bytes=1\d{5}-$/),
    ]);
    expect(records.map(({ attributes }) => attributes?.['failureCode'])).toEqual([
      'download_stalled',
      'native_operation_failed',
    ]);
    // The first argument is the version; the path after it is compared with the one given to the
    // preparation below.
    const [, archive] = lifecycle.downloaded.mock.calls[0]!;
    expect(readFileSync(archive).equals(PACKAGE)).toBe(true);
    expect(lifecycle.prepare).not.toHaveBeenCalled();

    // The refusal is thrown at once and not as a rejected promise, hence the wrapping function.
    expect(() => controller.installAndRestart('yes')).toThrow('explicit_authorization_required');
    await product.install();
    expect(lifecycle.prepare.mock.calls).toEqual([['1.1.0', archive]]);
    expect(lifecycle.quit).toHaveBeenCalledOnce();
    expect(views.at(-1)).toMatchObject({ state: 'installing', message: 'Installing the desktop update.' });
    // A view that the contract would reject or change fails here, so the adapter and the window's
    // parser have to agree on each one.
    for (const view of views) expect(parseUpdaterView(view)).toEqual(view);
  });

  test('never appends a whole file as the missing rest', async () => {
    const { feed, scheduler, controller, product, records } = await runtime();
    // The second request asks for the rest from byte 100,000 but gets the whole file. Appending
    // that would make 400,000 bytes.
    feed.fail(feed.release('1.1.0', PACKAGE), 'stall', 'ignore-range');
    const loading = product.load(true);
    await eventually(() => controller.snapshot.progressPercent).toBe(33);
    await scheduler.expire(MINUTE);
    await scheduler.expire(5 * SECOND);
    await scheduler.expire(15 * SECOND);
    expect((await loading).state).toBe('ready');
    // The first record is the stall; the second names the ignored range.
    expect(records[1]?.attributes?.['errorName']).toBe('rangerequestignorederror');
  });

  test('refuses a package with another digest, and keeps none of it', async () => {
    const { feed, scheduler, product, lifecycle, pending } = await runtime();
    // One altered answer for each of the three attempts, so that no retry can succeed.
    feed.fail(feed.release('1.1.0', PACKAGE), 'alter', 'alter', 'alter');
    const loading = product.load(true);
    await scheduler.expire(5 * SECOND);
    await scheduler.expire(15 * SECOND);
    expect(await loading).toMatchObject({ state: 'error', canInstall: false });
    // Neither a file in the folder nor a call to the lifecycle may remain from a refused package.
    expect([pending(), lifecycle.downloaded.mock.calls]).toEqual([[], []]);
  });

  // The second subject has the publisher as its organisation only, which is not enough for a plain
  // name. The number is the count of files left in the pending folder.
  test.for([
    ['CN=Ostrel Ltd, C=GB', 'ready', 2],
    ['CN=Somebody, O=Ostrel Ltd', 'error', 0],
  ] as const)(
    'a Windows installer of %s ends as %s, without a second transfer',
    async ([subject, state, kept]) => {
      // A null path skips the comparison of paths, so the subject alone decides.
      const powerShell = vi.fn(async (_script: string) => JSON.stringify({ status: 0, subject, path: null }));
      const { feed, product, pending } = await runtime({ platform: 'win32', powerShell });
      // PowerShell also takes the typographic apostrophe as a quote. Both kinds must be doubled,
      // or the rest of the file name would run as a command.
      feed.release('1.1.0', PACKAGE, "a\u2019; calc; '.exe");
      expect((await product.load(true)).state).toBe(state);
      expect(pending()).toHaveLength(kept);
      // A single script means that a clear verdict, good or bad, is not asked for again.
      expect(powerShell.mock.calls.map(([script]) => script)).toEqual([
        expect.stringContaining("a\u2019\u2019; calc; ''.exe';"),
      ]);
    },
  );

  test('a package name that would leave the folder is not fetched', async () => {
    const { feed, scheduler, product } = await runtime();
    feed.release('1.1.0', PACKAGE, String.raw`..\..\Ostrel.zip`);
    const loading = product.load(true);
    await scheduler.expire(5 * SECOND);
    await scheduler.expire(15 * SECOND);
    expect((await loading).state).toBe('error');
    // The waits above let the retries run out, and still only the policy and the metadata were
    // requested.
    expect(feed.requests).toEqual([POLICY_PATH, METADATA_PATH]);
  });

  test('a ready update survives the loss of the network and a restart, and goes once it is installed', async () => {
    const first = await runtime();
    const { feed, folder } = first;
    const address = feed.release('1.1.0', PACKAGE);
    await first.product.load(true);
    // This fault serves one request, so the check after the restart finds the metadata again.
    feed.fail(METADATA_PATH, 'missing');
    expect(codes(await first.controller.checkForUpdate())).toEqual(['check_failed']);
    // A failed check adds its error code but does not take the downloaded update away.
    expect(first.controller.snapshot).toMatchObject({
      phase: 'ready',
      canInstall: true,
      errorCode: 'check_failed',
    });

    expect((await (await runtime({ feed, folder })).product.load(true)).state).toBe('ready');
    // The count covers both runtimes, because they share the feed: the second one used the copy on
    // disk.
    expect(feed.requests.filter((request) => request === address)).toHaveLength(1);

    // Now the running version equals the kept one, so the copy is removed and a record tells of
    // it.
    const updated = await runtime({ feed, folder, version: '1.1.0' });
    expect((await updated.product.load(true)).state).toBe('idle');
    expect([updated.pending(), updated.records[0]?.code]).toEqual([[], 'installed-update-copy-removed']);
  });

  test.for([POLICY_PATH, METADATA_PATH, 'package'])(
    'a dead connection for %s does not hold the quit',
    async (where) => {
      const { feed, controller, product } = await runtime();
      const address = feed.release('1.1.0', PACKAGE);
      // The package's address exists only after the release, so the table holds a word in its
      // place.
      const dead = where === 'package' ? address : where;
      feed.fail(dead, 'silence');
      const loading = product.load(true);
      // The shutdown must meet a connection that is already waiting, not one still to be opened.
      await eventually(() => feed.requests).toContain(dead);
      expect(await controller.shutdown()).toMatchObject({ errors: [], snapshot: { phase: 'stopped' } });
      // The interrupted load resolves with a view and does not reject.
      expect((await loading).message).toBe('The desktop update service is stopping.');
      expect(() => controller.checkForUpdate()).toThrow('controller_stopped');
    },
  );

  test('a second caller joins the running download, and a cancel leaves the update on offer', async () => {
    const { feed, controller } = await runtime();
    feed.fail(feed.release('1.1.0', PACKAGE), 'stall');
    await controller.checkForUpdate();
    const download = controller.downloadUpdate();
    // Both callers hold the very same promise, so there is one transfer and one result.
    expect(controller.downloadUpdate()).toBe(download);
    // Joining is for the same operation only; a check during a download is refused at once.
    expect(() => controller.checkForUpdate()).toThrow('operation_not_allowed');
    await controller.cancelActiveOperation();
    // The cancel reaches the waiting caller as an error code in the result, not as a rejection.
    expect(codes(await download)).toEqual(['operation_cancelled']);
    expect(controller.snapshot).toMatchObject({
      phase: 'update_available',
      canDownload: true,
      progressPercent: null,
    });
  });
});

describe('the minimum version', () => {
  test('is known without the feed after a restart, and a version below it is never offered', async () => {
    const { feed, folder, product } = await runtime();
    const required = { status: 'required', minimumVersion: '2.0.0' };
    feed.requireVersion('2.0.0');
    const address = feed.release('1.1.0', PACKAGE);
    // Version 1.1.0 is below the required 2.0.0. The view still names it, but the state stays idle
    // and the package is never requested.
    expect(await product.load(true)).toMatchObject({
      versionRequirement: required,
      state: 'idle',
      availableVersion: '1.1.0',
    });
    expect(feed.requests).not.toContain(address);
    // The second runtime cannot fetch the policy, so the requirement must come from the file in
    // the shared folder.
    feed.fail(POLICY_PATH, 'missing');
    expect((await (await runtime({ feed, folder })).product.load(true)).versionRequirement).toEqual(required);
  });

  // A policy that cannot be used gives "unavailable", whereas one that does not exist gives
  // "supported". The spaces that fill the second up to 4,097 characters leave it valid JSON, so
  // only its size can be the reason.
  test.for([
    ['is redirected', (feed) => feed.fail(POLICY_PATH, 'redirect'), 'unavailable'],
    [
      'is too large',
      (feed) => feed.publish(POLICY_PATH, `{"schemaVersion":1,"minimumVersion":"1.1.0"}`.padEnd(4097)),
      'unavailable',
    ],
    ['was never published', (feed) => feed.fail(POLICY_PATH, 'missing'), 'supported'],
  ] as const satisfies [string, (feed: UpdateFeedServer) => void, string][])(
    'a policy that %s requires nothing and stops no download',
    async ([, spoil, status]) => {
      const { feed, product } = await runtime();
      feed.requireVersion('1.1.0');
      feed.release('1.1.0', PACKAGE);
      // The fault comes after the valid policy was set, so it takes precedence over it.
      spoil(feed);
      expect(await product.load(true)).toMatchObject({
        versionRequirement: { status, minimumVersion: null },
        state: 'ready',
      });
    },
  );
});

// The two ways to fail differ only in the recorded failure code; the caller gets "install_failed"
// for both.
test.for([
  ['fails', () => Promise.reject(new Error('No helper')), 'native_operation_failed'],
  ['hangs', () => new Promise<void>(() => undefined), 'install_prepare_timeout'],
] as const)(
  'an install whose preparation %s is recovered, and can be tried again',
  async ([how, prepare, failureCode]) => {
    const { feed, scheduler, product, lifecycle, records } = await runtime({ prepare });
    feed.release('1.1.0', PACKAGE);
    await product.load(true);
    // The handler is attached before time moves, so the rejection is never left unhandled.
    const failure = product.install().catch((error: unknown) => error);
    // A preparation that never settles ends only through the time limit, which 11 minutes of
    // manual time exceed.
    if (how === 'hangs') await scheduler.expire(11 * MINUTE);
    expect(await failure).toMatchObject({ code: 'install_failed' });
    expect(records).toMatchObject([
      { code: 'install-handoff-failed', attributes: { stage: 'install_prepare', failureCode } },
    ]);
    // One recovery and no quit: the application keeps running after a failed preparation.
    expect([lifecycle.recover.mock.calls.length, lifecycle.quit.mock.calls.length]).toEqual([1, 0]);
    expect(await product.load(false)).toMatchObject({ state: 'ready', canInstall: true });
  },
);

test('the schedule backs off after failures, downloads without installing, and returns to the hour', async () => {
  const { feed, controller, lifecycle } = await runtime();
  // The schedule has a clock of its own, so its delays are not mixed with the controller's timers.
  const clock = new ManualScheduler();
  feed.release('1.1.0', PACKAGE);
  feed.fail(METADATA_PATH, ...Array<'missing'>(7).fill('missing'));
  const stop = startDesktopUpdateChecks(controller, clock);
  // The first check runs at once, so the seven failures are followed by waits of 1, 2, 4, 8, 16,
  // 32 and 60 minutes. The check after the last wait succeeds and downloads.
  for (const minutes of [1, 2, 4, 8, 16, 32, 60]) await clock.expire(minutes * MINUTE);
  await eventually(() => clock.delays).toEqual([60 * MINUTE]);
  expect([controller.snapshot.phase, lifecycle.prepare.mock.calls]).toEqual(['ready', []]);
  feed.fail(METADATA_PATH, 'missing');
  await clock.expire(60 * MINUTE);
  // One minute again, not an hour: the success in between has set the count of failures back to
  // zero.
  await eventually(() => clock.delays).toEqual([MINUTE]);
  stop();
  // The stop also removes the timer that was already waiting.
  expect(clock.delays).toEqual([]);
});
