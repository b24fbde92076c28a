/*
 * Mounts the settings provider over a desktop made of stubs and watches it through a small probe
 * component. The probe records each change of palette and hands the width setter and the readings
 * out to the tests. Timers are faked, so the wait for settings and the delay before saving pass
 * only when a test advances them.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DesktopApi } from '../../bridge/desktop-api.ts';
import { RuntimeProvider, useRuntime } from '../data/context.tsx';
import type { Readings } from '../data/readings.ts';
import { useAppearance } from '../theme/appearance.tsx';
import { useNavigationWidth } from './navigation-width.ts';
import { SettingsProvider } from './settings.tsx';

// React expects this flag wherever act() is used, and warns without it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

beforeEach(() => {
  // The document outlives each test, so a theme left on it could reach the next.
  delete document.documentElement.dataset['theme'];
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
});

const saved = { theme: 'dark', density: 'compact', reducedMotion: false, sidebarWidth: 240 };
/**
 * Two layers: the outer one says the call went through, the inner one how the product answered. A
 * refusal is therefore a call that succeeded with an inner failure.
 */
const answer = (value: unknown) => ({ ok: true, value: { ok: true, value } });
const refusal = { ok: true, value: { ok: false, issue: 'unavailable', message: '', retryable: true } };
const never = () => new Promise(() => undefined);

/** What the window shows of settings that take their time, and what it saves. */
async function open(load?: () => Promise<unknown>) {
  // Holds the settings back until the first render is done, so that the waiting state really
  // occurs.
  const reading = Promise.withResolvers<void>();
  const palettes: string[] = [];
  const widths: number[] = [];
  let resize: (width: number) => void = () => undefined;
  let readings: Readings | undefined;
  const desktop = {
    product: {
      'system.loadRuntime': never,
      'settings.load': load ?? (() => reading.promise.then(() => answer(saved))),
      'settings.save': async ({ settings }: { readonly settings: typeof saved }) => {
        widths.push(settings.sidebarWidth);
        return answer(settings);
      },
    },
    onRuntimeChanged: () => () => undefined,
    setWindowChromeAppearance: async () => undefined,
    savePalettePreference: async () => undefined,
  } as unknown as DesktopApi;
  const Window = () => {
    const { palette } = useAppearance();
    // Repeated renders with the same palette add nothing; a flash of another would add an entry.
    if (palettes.at(-1) !== palette) palettes.push(palette);
    resize = useNavigationWidth()[1];
    ({ readings } = useRuntime());
    return 'Open';
  };
  const page = document.createElement('div');
  const root = createRoot(page);
  onTestFinished(() => act(async () => root.unmount()));
  await act(async () =>
    root.render(
      <RuntimeProvider desktop={desktop}>
        <SettingsProvider meanwhile="Wait">
          <Window />
        </SettingsProvider>
      </RuntimeProvider>,
    ),
  );
  await act(async () => reading.resolve());
  return {
    page,
    palettes,
    widths,
    drag: (width: number) => act(async () => resize(width)),
    retry: () => act(async () => readings?.retryFailed()),
  };
}

test('the window never shows in another palette than that of its member', async () => {
  expect((await open()).palettes).toEqual(['dark']);
});

test.each([
  ['do not come', never, 2_000],
  ['cannot be read', async () => refusal, 0],
])('a window whose settings %s opens all the same, and stays open', async (_case, load, patience) => {
  // Only the first load follows the case. Later ones never settle, so the retry leaves the reading
  // pending.
  const { page, retry } = await open(vi.fn(never).mockImplementationOnce(load));
  // A refusal opens the window at once; silence shows "Wait" until the provider's one second has
  // passed, well within 2,000 ms.
  expect(page.textContent).toBe(patience > 0 ? 'Wait' : 'Open');
  await act(() => vi.advanceTimersByTimeAsync(patience));
  expect(page.textContent).toBe('Open');
  await retry();
  expect(page.textContent).toBe('Open');
});

test('a drag of the navigation is saved once, when it has come to rest', async () => {
  const { widths, drag } = await open();
  // Three widths in a row, 250, 270 and 262, must lead to one save, of 262.
  for (const width of [250, 270, 262]) await drag(width);
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(widths).toEqual([262]);
});
