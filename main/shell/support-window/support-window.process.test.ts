// The whole way: the page, its bridge script and the main process, in the real browser.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { RuntimeDiagnosticsAction } from '../../contracts/diagnostics/runtime-diagnostics.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { bundlePageScript } from '../../../platform/page-scripts.ts';
import { driveWindow } from '../../../platform/testing/driver.ts';
import { openTestView } from '../../../platform/testing/window.ts';
import { DiagnosticRecorder } from '../diagnostics/recorder.ts';
import { DesktopStartupCoordinator } from '../startup/phases.ts';
import { RuntimeDiagnosticsConsole } from './console.ts';
import { createRuntimeDiagnosticsSnapshot } from './snapshot.ts';

/**
 * Page and main process answer each other asynchronously, so what follows from a message is polled
 * until it holds; a plain expect could read too early.
 */
const eventually = (read: () => unknown) => expect.poll(read);
const folder = mkdtempSync(path.join(tmpdir(), 'support-window-'));
const bridgeScriptPath = path.join(folder, 'bridge.js');
// Bundled from the bridge source on each run and written before the first window opens, because
// the console takes the script as a path.
writeFileSync(
  bridgeScriptPath,
  await bundlePageScript(path.resolve(import.meta.dirname, '../../../bridge/runtime-diagnostics.ts')),
);
const here = openTestView({ '/index.html': '<h1>Product</h1>' });
/**
 * Room for more than the 251 events recorded below, so the 200 rows counted later are not this
 * capacity at work.
 */
const recorder = new DiagnosticRecorder({ capacity: 300 });
const changed = new ListenerSet<void>();
const refused: string[] = [];
const actions: RuntimeDiagnosticsAction[] = [];
const startup = new DesktopStartupCoordinator();

/**
 * A function, so each read takes the startup phase and the events of that moment. The null for
 * cloud is what the page words as a session not created yet, and the two false actions are the
 * buttons found disabled.
 */
const snapshot = () =>
  createRuntimeDiagnosticsSnapshot({
    application: { version: '1.2.3', platform: 'darwin', architecture: 'arm64', packaged: true },
    startup: startup.snapshot,
    harness: null,
    cloud: null,
    localData: null,
    bridge: null,
    updater: null,
    actions: { reloadInterface: true, retryRuntime: false, restartOpenCode: false },
    recentEvents: recorder.snapshot(),
    history: {
      ...recorder.supportHistory(),
      persistence: { timelineWritable: true, failuresWritable: true },
    },
    previousRunFailures: [],
    diagnosticUpload: null,
    launcherRecords: [],
    interfaceHealth: { phase: 'responsive', crashDumpsEnabled: true, samples: [], lastCrash: null },
    interfaceRecovery: null,
  });

const support = new RuntimeDiagnosticsConsole({
  platform: here.view.ports,
  packaged: true,
  bridgeScriptPath,
  diagnostics: { record: (code) => void refused.push(code) },
  source: {
    snapshot,
    // The size of this set later shows whether the console let go of its listener.
    subscribe: (listener) => changed.add(listener),
    // Both answers carry the same code and only ok differs: the page must word a success itself
    // and show the code just for a failure.
    runAction: async (action) => {
      actions.push(action);
      return { ok: action === 'reload-interface', code: 'log-folder-open-failed' };
    },
  },
});

// The console goes first, then the view, then the folder with the bridge script. Faults are
// checked last, so those from closing count too.
afterAll(async () => {
  support.dispose();
  await here.close();
  rmSync(folder, { recursive: true });
  expect(here.faults).toEqual([]);
});

test('support sees the live state, and the window does nothing else', async () => {
  for (let index = 0; index < 250; index += 1) {
    recorder.record({ level: 'info', component: 'sync', code: `page-${index}` });
  }
  // Recorded last, so it must stand in the first row. Its attributes carry markup and a token: one
  // has to appear as plain text, the other has to be hidden.
  recorder.record({
    level: 'error',
    component: 'cloud',
    code: 'failed',
    attributes: { stage: '<b>bold</b>', accessToken: 'abc' },
  });
  await support.open();
  const [window] = here.view.ports.windows.all();
  if (!window) throw new Error('The window did not open.');
  const driver = driveWindow(window);
  const text = (id: string) => driver.evaluate(`document.getElementById('${id}').textContent`);

  await eventually(() => text('application')).toBe('Ostrel 1.2.3');
  expect(await text('cloud-detail')).toBe('The desktop session has not been created yet.');
  expect(await driver.evaluate("document.querySelectorAll('#events > .row').length")).toBe(200);
  // Had the tags been parsed, textContent would read bold without them. The token's value is
  // replaced and its name comes out in lower case.
  expect(await driver.evaluate("document.querySelector('#events > .row').lastChild.textContent")).toBe(
    'failed {"stage":"<b>bold</b>","accesstoken":"[redacted]"}',
  );
  expect(
    await driver.evaluate("[...document.querySelectorAll('button:disabled')].map(({ id }) => id).join()"),
  ).toBe('retry-runtime,restart-opencode');

  // The console hears of changes through the listener set alone, so the notify after this is what
  // brings the new phase to the open page, without a reload.
  startup.markShellReady();
  changed.notify();
  await eventually(() => text('startup')).toBe('shell-ready');

  await driver.click('button', 'Reload interface');
  await eventually(() => text('notice')).toBe('Interface reloaded.');
  await driver.click('button', 'Open log folder');
  await eventually(() => text('notice')).toBe('Action failed: log-folder-open-failed');
  expect(actions).toEqual(['reload-interface', 'open-log-folder']);

  // The void keeps the result of open out of the evaluation; what counts is that exactly one
  // refusal is recorded.
  await driver.evaluate("void open('https://example.com/')");
  await eventually(() => refused).toEqual(['diagnostics-console-window-open-denied']);

  // Another window with the same bridge gets nothing.
  const stranger = here.open(
    // Before the document is there, it takes no title.
    `addEventListener('DOMContentLoaded', () => bridge.ask('runtime-diagnostics:load').then(
      () => { document.title = 'answered' }, (error) => { document.title = error.message }));`,
  );
  // This window can ask on the same channel, so the refusal has to rest on who is asking. The page
  // writes the outcome into its title, where the driver can read it.
  await stranger.window.page.load('ostrel-app://renderer/index.html');
  await eventually(() => stranger.driver.evaluate('document.title')).toBe(
    'Untrusted Runtime diagnostics sender.',
  );

  // Destroyed without dispose: the console must drop its subscription by itself, and a later open
  // must make a new window. The two windows left are that one and the stranger's.
  window.destroy();
  await eventually(() => changed.size).toBe(0);
  await support.open();
  expect(here.view.ports.windows.all().filter(({ destroyed }) => !destroyed)).toHaveLength(2);
});
