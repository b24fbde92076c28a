/*
 * Checks the tray from its wording to its clicks without a real tray. The first two tests call the
 * presentation functions directly; the next two drive the controller through setUp, whose fake
 * item keeps the last menu, tooltip, title and icon and counts balloons. The last one tests the
 * login item with a real marker file in a temporary folder, where each new controller stands for
 * another run of the program.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { HostSystem, LoginEntry, TrayEntry, TrayItem } from '../../../platform/ports.ts';
import { RuntimeTrayController } from './controller.ts';
import { FileLoginItemEnrollmentStore, RuntimeLoginItemController } from './login-item.ts';
import {
  createRuntimeTrayRecordingPresentation,
  DEFAULT_TRAY_RECORDING_TEXT,
  formatRecordingElapsed,
  formatRecordingLevel,
} from './recording.ts';
import { createRuntimeTrayUpdatePresentation, type PresentedUpdate } from './updates.ts';

/**
 * The sequence stays 1 unless given. The controller ignores a repeated one, so a test with several
 * snapshots must number them.
 */
const snapshot = (more: Partial<PresentedUpdate>): PresentedUpdate => ({
  sequence: 1,
  phase: 'idle',
  progressPercent: null,
  availableVersion: null,
  ...more,
});

// Each row gives the updater's state, the menu label, whether it can be clicked and the status bar
// title. A progress of 42.9 shows as 42, cut and not rounded. A failed check just offers the check
// again, while a failed download is named and offers a retry.
test.each<[Partial<PresentedUpdate>, string, boolean, string]>([
  [{}, 'Check for updates', true, ''],
  [{ phase: 'downloading', progressPercent: 42.9 }, 'Downloading update… 42%', false, '↓ 42%'],
  [{ phase: 'downloading' }, 'Downloading update…', false, '↓'],
  [
    { phase: 'ready', availableVersion: '2.4.1' },
    'Update 2.4.1 ready — restart Ostrel',
    true,
    '✓ Update ready',
  ],
  [{ phase: 'error', errorCode: 'check_failed' }, 'Check for updates', true, ''],
  [{ phase: 'error', errorCode: 'download_failed' }, 'Retry update', true, '! Update failed'],
  [{ phase: 'stopped' }, 'Updates unavailable', false, ''],
])('an updater that says %j shows "%s"', (more, label, enabled, title) => {
  expect(createRuntimeTrayUpdatePresentation(true, snapshot(more))).toMatchObject({
    actionLabel: label,
    actionEnabled: enabled,
    statusBarTitle: title,
  });
});

test('a recording shows its title, time and levels, and text from a title is never filled in', () => {
  // The title has 47 characters, seven up to the space and 40 more, of which 39 and an ellipsis
  // remain. Its own %time% must survive although the text around it has a time to fill in.
  const state = {
    kind: 'paused',
    title: `%time% ${'x'.repeat(40)}`,
    elapsedSeconds: 3_600,
    levels: { you: 0.5, meeting: Number.NaN },
  } as const;
  expect(createRuntimeTrayRecordingPresentation(state)).toEqual({
    paused: true,
    statusLabel: `Paused %time% ${'x'.repeat(32)}… · 1:00:00`,
    levelsLabel: 'You ▮▮▮▯▯ · Meeting ▯▯▯▯▯',
    pauseLabel: 'Resume recording',
    stopLabel: 'Stop recording',
    statusBarTitle: '❚❚ 1:00:00',
  });
  // Minus 3 seconds count as none, and a level of 7 counts as 1, which is all five steps.
  expect([formatRecordingElapsed(59), formatRecordingElapsed(-3), formatRecordingLevel(7)]).toEqual([
    '00:59',
    '00:00',
    '▮▮▮▮▮',
  ]);
});

/**
 * Builds a controller on fakes with two failures built in: setEnabled throws and openDiagnostics
 * rejects, one error of each kind for the controller to catch.
 */
function setUp(platform: HostSystem = 'darwin') {
  const shown = { menu: [] as readonly TrayEntry[], tooltip: '', title: '', balloons: 0, icon: '' };
  const item: TrayItem = {
    alive: true,
    setIcon: ({ file }) => void (shown.icon = path.basename(file)),
    setMenu: (entries) => void (shown.menu = entries),
    setTooltip: (text) => void (shown.tooltip = text),
    setTitle: (text) => void (shown.title = text),
    announce: () => void (shown.balloons += 1),
    openMenuOnClick: () => undefined,
    destroy: () => undefined,
  };
  const loginItem = {
    initialize: async () => ({ available: true, enabled: false, requiresApproval: true }),
    setEnabled: vi.fn(() => {
      throw new Error('refused');
    }),
  };
  const codes: string[] = [];
  const pause = vi.fn(async () => undefined);
  let dark = false;
  // Replaced once the controller follows the theme. It does so on Windows only, so on macOS darken
  // changes nothing shown.
  let themeChanged = () => undefined as void;
  const tray = new RuntimeTrayController({
    platform,
    packaged: true,
    applicationPath: '/app',
    resourcesPath: '/resources',
    tray: { create: (icon) => (item.setIcon(icon), item) },
    theme: { trayIsDark: () => dark, onChanged: (listener) => ((themeChanged = listener), () => undefined) },
    updatesAvailable: true,
    checkForUpdates: async () => undefined,
    openWebApp: async () => undefined,
    openDiagnostics: () => Promise.reject(new Error('no window')),
    requestQuit: () => undefined,
    loginItem,
    meetings: { pause, resume: pause, stop: pause, text: () => DEFAULT_TRAY_RECORDING_TEXT },
    diagnostics: { record: (code) => void codes.push(code) },
  });
  // Found by the start of the label, as some labels carry an addition, such as the one about
  // approval.
  const find = (label: string) => {
    const entry = shown.menu.find((one) => one.kind !== 'separator' && one.label.startsWith(label));
    if (!entry || entry.kind === 'separator') throw new Error(`There is no entry "${label}".`);
    return entry;
  };
  // A checkbox gets the opposite of what it shows, which is what a click asks for; a plain entry
  // may have no handler at all.
  const click = (label: string) => {
    const entry = find(label);
    if (entry.kind === 'checkbox') entry.click(!entry.checked);
    else entry.click?.();
  };
  const darken = () => {
    dark = true;
    themeChanged();
  };
  return { tray, shown, codes, find, click, pause, darken };
}

test('the menu follows the runtime, and what fails is recorded and leaves it usable', async () => {
  const { tray, shown, codes, find, click, pause } = setUp();
  await tray.start();
  tray.setStatus('ready');
  expect(find('Launch at login').label).toBe('Launch at login (approval required)');
  // Asks for true, and setEnabled throws. The checkbox read below must therefore still be
  // unticked, as initialize reported it.
  click('Launch at login');
  click('Debug Runtime…');
  expect(find('Launch at login')).toMatchObject({ checked: false });
  const levels = { you: 0, meeting: 0 };
  // The download is under way before the recording starts, yet tooltip and title then speak of the
  // recording alone.
  tray.setUpdaterSnapshot(snapshot({ phase: 'downloading', progressPercent: 5 }));
  tray.setRecordingState({ kind: 'recording', title: 'Plan', elapsedSeconds: 1, levels });
  expect([shown.tooltip, shown.title]).toEqual([
    'Ostrel Runtime is ready — Recording Plan · 00:01',
    '● 00:01',
  ]);
  click('Pause recording');
  expect(pause).toHaveBeenCalledOnce();
  // No new snapshot comes here: the update that the controller kept shows again once the recording
  // is gone.
  tray.setRecordingState({ kind: 'idle' });
  expect(shown.tooltip).toBe('Ostrel Runtime is ready — Downloading the Ostrel update… 5%');
  // The login item's failure is recorded during the click, the rejected promise only later, hence
  // the poll. The exact list also shows that the pause recorded no failure.
  await expect.poll(() => codes).toEqual(['login-item-update-failed', 'diagnostics-console-open-failed']);
});

test('Windows gets one balloon for a download and the icon that its taskbar needs', async () => {
  const { tray, shown, darken } = setUp('win32');
  await tray.start();
  expect(shown.icon).toBe('ostrel-tray.ico');
  darken();
  expect(shown.icon).toBe('ostrel-tray-dark.ico');
  // New sequence numbers make the controller take all three snapshots; the second and third find
  // the announcement unchanged.
  for (const sequence of [1, 2, 3]) {
    tray.setUpdaterSnapshot(snapshot({ sequence, phase: 'downloading', progressPercent: sequence }));
  }
  // The title is set on macOS only, so here it keeps the value it started with.
  expect([shown.balloons, shown.title]).toEqual([1, '']);
});

test('the runtime opens at login by default once, and never again after the member said no', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'login-item-'));
  // The private folder does not exist yet; the store has to create it along with the marker.
  const marker = path.join(folder, 'private', 'login-item-default-v1');
  // Plays the system's own login setting, which outlives each controller just as the marker file
  // does.
  let enabled = false;
  let entry: LoginEntry | undefined;
  const start = (packaged = true) =>
    new RuntimeLoginItemController({
      loginItem: {
        // The status counts on macOS only, so this fixed answer has no effect on Windows.
        read: () => ({ openAtLogin: enabled, status: 'enabled' }),
        write: (value, written) => {
          enabled = value;
          entry = written;
        },
      },
      packaged,
      platform: 'win32',
      applicationId: 'app.ostrel.runtime',
      executablePath: 'ostrel.exe',
      enrollmentStore: new FileLoginItemEnrollmentStore(marker),
    });
  // An unpackaged build must neither write the entry nor leave the marker; with a marker there,
  // the packaged start after it would not switch the entry on.
  expect(await start(false).initialize()).toMatchObject({ available: false });
  expect(enabled).toBe(false);
  expect(await start().initialize()).toMatchObject({ available: true, enabled: true });
  // Windows gets a full entry with name, program and argument; for other systems the controller
  // passes undefined.
  expect(entry).toEqual({ name: 'app.ostrel.runtime', program: 'ostrel.exe', arguments: ['--background'] });
  expect(await readFile(marker, 'utf8')).toBe('1\n');
  // Switched off in one run; the next finds the marker and leaves the setting alone instead of
  // applying the default again.
  start().setEnabled(false);
  expect(await start().initialize()).toMatchObject({ enabled: false });
  await rm(folder, { recursive: true });
});
