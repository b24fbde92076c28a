// An installed copy updates itself from the local feed, with real keys and no switch that members' builds lack.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, cpSync, globSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { expect, onTestFinished, test } from 'vitest';
import { testFolder } from '../main/support/testing/folder.ts';
import { writeBundle, writeTestHelper, zipBundle } from '../main/tools/update-helper/testing/bundles.ts';
import { Desk } from '../platform/testing/desk.ts';
import { startDisplay } from '../platform/testing/display.ts';
import { type FeedFault, UpdateFeedServer } from '../standins/update-feed/feed.ts';
import { DOMAIN, startCompanyNetwork } from './testing/company-network.ts';
import { buildPacked, RESOURCES } from '../tooling/build.ts';
import { memberEnvironment } from '../tooling/packed-run.ts';

/** A stall is noticed after a minute. */
const FAULTS: readonly FeedFault[] = process.env['OSTREL_TRIALS'] === 'full' ? ['cut', 'stall'] : ['cut'];
/**
 * The shell writes its own pid and then exec puts the app in its place under the same pid, so the
 * file names the app itself. A copy started later from such a script overwrites it.
 */
const OPEN = `cd "$(dirname "$0")"; echo $$ > "$HOME/pid"; exec ./MacOS/Ostrel Resources/app/out/main/entry.js`;
const eventually = (read: () => unknown) => expect.poll(read, { timeout: 150_000, interval: 500 });

/** Only the helper's system tools are stand-ins: this machine cannot verify a code signature. */
function packedBundle(folder: string, version: string, feedUrl: string): string {
  // The version is written into the bundle here and into the packed package.json below; both have
  // to name the same one.
  const bundle = writeBundle(folder, { version, open: OPEN });
  const resources = path.join(bundle, 'Contents', 'Resources');
  cpSync(RESOURCES, resources, { recursive: true });
  // The Node binary that runs this test serves as the app's executable, and the open script hands
  // it the entry file.
  copyFileSync(process.execPath, path.join(bundle, 'Contents', 'MacOS', 'Ostrel'));
  writeTestHelper(path.join(resources, 'update-helper'));
  // Merges at the top level only: the given values win and the file's other keys stay.
  const change = (name: string, values: object) => {
    const file = path.join(resources, 'app', name);
    writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...values }));
  };
  change('package.json', { version });
  change('public-configuration.json', { OSTREL_UPDATER_ENABLED: '1', OSTREL_UPDATE_FEED_BASE_URL: feedUrl });
  return bundle;
}

test(
  'below the minimum version the gate fetches the update, and the member installs it',
  { timeout: 400_000 },
  async () => {
    // Has to come first, since both bundles copy the built resources.
    await buildPacked();
    const home = testFolder();
    const display = (await startDisplay())!;
    const feed = await UpdateFeedServer.start('1.0.0');
    const { origin, pathname } = new URL(feed.url);
    // The feed stands behind a company's proxy, as the one way out.
    const network = await startCompanyNetwork(path.join(home, 'company.pem'), { updates: origin });
    // The app knows the feed only by a name in the company's domain, which the network maps to the
    // real origin. The path is kept, as it belongs to the feed.
    const feedUrl = `https://updates.${DOMAIN}${pathname}`;
    const applications = path.join(home, 'Applications');
    const bundle = packedBundle(applications, '1.0.0', feedUrl);
    // The newer bundle is built outside Applications, as it serves only to be zipped and released.
    const address = feed.release('1.1.0', readFileSync(zipBundle(packedBundle(home, '1.1.0', feedUrl))));
    feed.requireVersion('1.1.0');
    feed.fail(address, ...FAULTS);

    // Its parent is handed to the app as XDG_CONFIG_HOME, which is how these reads find the app's
    // files.
    const data = path.join(home, 'data', 'Ostrel Runtime');
    // Takes the first file that matches. Without a match the pattern itself is used as a name, so
    // the read throws and a surrounding poll tries again.
    const read = (pattern: string) =>
      readFileSync(path.join(data, globSync(pattern, { cwd: data })[0] ?? pattern), 'utf8');
    const log = () => read('logs/diagnostics.jsonl');
    const inSession = (name: string) => read(`update-install/*/*/${name}`);
    const runningPid = () => Number(readFileSync(path.join(home, 'pid'), 'utf8'));
    // The state letter follows the bracketed command name in Linux's stat file. Z marks a zombie
    // and counts as ended; for a pid that is gone, /dev/null gives an empty text, which does not
    // match either.
    const isRunning = () =>
      /\) [^Z] /.test(readFileSync(globSync(`/proc/${runningPid()}/stat`)[0] ?? '/dev/null', 'latin1'));
    const old = spawn('sh', [path.join(bundle, 'Contents', 'open.sh')], {
      stdio: 'ignore',
      env: {
        ...memberEnvironment(),
        HOME: home,
        XDG_CONFIG_HOME: path.dirname(data),
        DISPLAY: display.name,
        ...network.settings,
      },
    });
    // Listens from the start, so the exit cannot pass unnoticed while the steps below wait for the
    // log.
    const ended = once(old, 'exit');
    onTestFinished(async () => {
      // After the update this is a different process from the one spawned above, so the pid is
      // read anew. The display, the network and the feed close only once it has ended.
      if (isRunning()) process.kill(runningPid(), 'SIGTERM');
      await eventually(isRunning).toBe(false);
      display.stop();
      network.close();
      await feed.close();
    });

    await eventually(log).toContain('background-prepare-completed');
    // Each fault costs one further request with a byte range: one for a cut alone, two when a
    // stall is added. A download begun again from the start would not be counted.
    expect(feed.requests.filter((request) => request.startsWith(`${address} bytes=`))).toHaveLength(
      FAULTS.length,
    );
    expect(log()).not.toContain('install-started');

    // The gate has one button.
    const desk = new Desk(display.name);
    // Each look presses the keys again before it reads the log, so a press that came before the
    // window was ready does no harm.
    await eventually(async () => (await desk.press('Tab', 'Return'), log())).toContain('install-started');
    // Exit code 0 and no signal: the old copy left by itself and was not killed.
    expect(await ended).toEqual([0, null]);
    // The pid is the spawned shell's, which the app kept through exec.
    expect(JSON.parse(inSession('native-install.json'))).toEqual({
      archive: path.join(data, 'updater', 'pending', 'Ostrel-1.1.0.zip'),
      executable: path.join(bundle, 'Contents', 'MacOS', 'Ostrel'),
      version: '1.1.0',
      pid: old.pid,
      prepared: expect.stringMatching(/update-install\/[0-9a-f]{64}\/prepared$/),
    });

    await eventually(() => inSession('phase')).toBe('complete');
    await eventually(log).toContain('installed-update-copy-removed');
    // Only the app may be left, with no second bundle or leftover beside it.
    await eventually(() => readdirSync(applications)).toEqual(['Ostrel.app']);
    expect(log()).not.toContain('shutdown-task-failed');
  },
);
