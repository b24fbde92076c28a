/*
 * Runs the version gate and the update button against a scripted updater, inside the real
 * providers. `open` mounts the tree and hands back a log of requests, a finder for buttons and a
 * way to push a new view as the runtime would. The tests then compare the order of requests with
 * what the member sees. One root is shared through a module variable, so each test has to call
 * `open` before the cleanup unmounts it.
 */
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DesktopApi } from '../../bridge/desktop-api.ts';
import type { UpdaterView } from '../../main/contracts/product-api/system/updater.ts';
import { RuntimeProvider } from '../data/context.tsx';
import { TextsProvider } from '../i18n/context.tsx';
import { en } from '../i18n/en/index.ts';
import { createTexts } from '../i18n/texts.ts';
import { ToastProvider } from '../parts/toasts.tsx';
import { useUpdateSteps } from './update-steps.ts';
import { UpdatesProvider } from './updates.tsx';
import { VersionGate } from './version-gate.tsx';

// React warns about `act` unless this global flag says that the environment supports it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const IDLE: UpdaterView = {
  state: 'idle',
  currentVersion: '1.0.0',
  availableVersion: null,
  progressPercent: null,
  message: null,
  canInstall: false,
};
const required = { status: 'required', minimumVersion: '2.0.0' } as const;

let root: Root;
// Unmounting within `act` lets the effects' cleanups finish before the next test mounts its own
// tree.
afterEach(() => act(async () => root.unmount()));

/** The window of a runtime whose updater answers from a script. */
async function open(
  script: { readonly now: UpdaterView; readonly fetched: UpdaterView },
  shown = <VersionGate />,
) {
  // Requests in the order they were made: 'load' only reads the state, 'fetch' also prepares the
  // update.
  const asked: string[] = [];
  // Does nothing until `UpdatesProvider` subscribes on mount and puts its listener here.
  let tell: (view: UpdaterView) => void = () => undefined;
  // The value lies in two envelopes, and the provider gets to see only what the inner one holds.
  const answer = (value: unknown) => Promise.resolve({ ok: true, value: { ok: true, value } });
  // The runtime's own load never settles, so no answer of it can cause a render in the middle of a
  // test.
  const product = {
    'system.loadRuntime': () => new Promise(() => undefined),
    'system.loadUpdater': ({ prepareUpdate }: { readonly prepareUpdate: boolean }) => {
      asked.push(prepareUpdate ? 'fetch' : 'load');
      return answer(prepareUpdate ? script.fetched : script.now);
    },
    'system.installUpdate': () => {
      asked.push('install');
      return answer(null);
    },
  };
  const desktop = {
    product,
    onRuntimeChanged: () => () => undefined,
    onUpdaterChanged: (listener: typeof tell) => {
      tell = listener;
      return () => undefined;
    },
  } as unknown as DesktopApi;
  const container = document.body.appendChild(document.createElement('div'));
  onTestFinished(() => container.remove());
  root = createRoot(container);
  // Awaiting `act` also plays out the effects and the answers that are ready, so a look that the
  // gate starts by itself is in `asked` when `open` returns.
  await act(async () =>
    root.render(
      <TextsProvider initial={createTexts('en', en)} onChoose={() => undefined}>
        <RuntimeProvider desktop={desktop}>
          <UpdatesProvider>{shown}</UpdatesProvider>
        </RuntimeProvider>
      </TextsProvider>,
    ),
  );
  // Searches the whole document, since a dialog may be rendered outside the container, and tries
  // again for up to 20 seconds until the label appears.
  const button = (label: string) =>
    vi.waitFor(() => {
      const buttons = Array.from(document.querySelectorAll('button'));
      const found = buttons.find(({ textContent }) => textContent === label);
      if (!found) throw new Error(`There is no button "${label}".`);
      return found;
    }, 20_000);
  return { asked, button, tell: (view: UpdaterView) => act(async () => tell(view)) };
}

test('a version that is no longer admitted fetches the next one and offers to install it', async () => {
  const ready: UpdaterView = {
    ...IDLE,
    versionRequirement: required,
    state: 'ready',
    progressPercent: 100,
    canInstall: true,
  };
  const page = await open({ now: { ...IDLE, versionRequirement: required }, fetched: ready });
  // The second request comes from the gate itself; nobody has clicked yet.
  expect(page.asked).toEqual(['load', 'fetch']);
  const install = await page.button('Install and restart');
  await act(async () => install.click());
  expect(page.asked).toContain('install');
  // `canInstall` is false by now, so the busy button shows that the state 'installing' is looked
  // at first.
  await page.tell({ ...ready, state: 'installing', canInstall: false });
  expect(install.getAttribute('aria-busy')).toBe('true');
});

test('without a newer version at hand there is another way to it', async () => {
  const failed: UpdaterView = { ...IDLE, versionRequirement: required, state: 'error' };
  const page = await open({ now: { ...IDLE, versionRequirement: required }, fetched: failed });
  await page.button('Download in your browser');
  const again = await page.button('Try again');
  await act(async () => again.click());
  // The failed fetch leads back to the same step without another automatic one; the third request
  // is the click.
  expect(page.asked).toEqual(['load', 'fetch', 'fetch']);
  await page.tell({ ...failed, state: 'downloading' });
  // Compares the element, not the label: a button that was mounted anew would have lost the focus.
  expect(await page.button('Install and restart'), 'the button with the focus stays').toBe(again);
});

test('a version that is admitted goes on, and closes when it is no longer', async () => {
  const supported = { status: 'supported', minimumVersion: null } as const;
  const outdated: UpdaterView = { ...IDLE, versionRequirement: required };
  const page = await open({ now: { ...IDLE, versionRequirement: supported }, fetched: outdated });
  expect(document.querySelector('[role=dialog]')).toBeNull();
  // The gate's content is not mounted for a supported version, so nothing is fetched.
  expect(page.asked).toEqual(['load']);
  // Now the gate mounts and fetches, gets the same idle view back and is stuck, which is when 'Try
  // again' shows.
  await page.tell(outdated);
  await page.button('Try again');
});

/**
 * The step is null until the first view arrives, so the button starts without label and action.
 */
function MenuEntry() {
  const step = useUpdateSteps();
  return <button onClick={step?.run}>{step?.label}</button>;
}

test.each([
  [null, 'Ostrel could not check for updates.'],
  ['2.0.0', 'The newer version could not be downloaded.'],
])(
  'a failure with the available version %s is told once, until a download runs',
  async (availableVersion, text) => {
    // The state is 'error' in both rows; the available version alone decides whether the look or
    // the download is blamed.
    const failed: UpdaterView = { ...IDLE, state: 'error', availableVersion };
    const page = await open(
      { now: IDLE, fetched: failed },
      <ToastProvider>
        <MenuEntry />
      </ToastProvider>,
    );
    const notices = () =>
      Array.from(document.querySelectorAll('[aria-label=Notices] p'), (p) => p.textContent);
    const look = await page.button('Check for updates');
    await act(async () => look.click());
    // The second look aborts the first warning before it shows its own, hence one notice and not
    // two.
    await act(async () => look.click());
    expect(notices()).toEqual([text]);
    await page.tell({ ...failed, state: 'downloading' });
    expect([notices(), look.textContent]).toEqual([[], 'Downloading the update…']);
  },
);
