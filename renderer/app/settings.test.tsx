import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DesktopApi } from '../../bridge/desktop-api.ts';
import { RuntimeProvider } from '../data/context.tsx';
import { useAppearance } from '../theme/appearance.tsx';
import { useNavigationWidth } from './navigation-width.ts';
import { SettingsProvider } from './settings.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
});

const saved = { theme: 'dark', density: 'compact', reducedMotion: false, sidebarWidth: 240 };

/** What the window shows of settings that take their time, and what it saves. */
async function open() {
  const reading = Promise.withResolvers<void>();
  const palettes: string[] = [];
  const widths: number[] = [];
  let resize: (width: number) => void = () => undefined;
  const answer = (value: unknown) => ({ ok: true, value: { ok: true, value } });
  const desktop = {
    product: {
      'system.loadRuntime': () => new Promise(() => undefined),
      'settings.load': () => reading.promise.then(() => answer(saved)),
      'settings.save': async ({ settings }: { readonly settings: typeof saved }) => {
        widths.push(settings.sidebarWidth);
        return answer(settings);
      },
    },
    onRuntimeChanged: () => () => undefined,
    setWindowChromeAppearance: async () => undefined,
  } as unknown as DesktopApi;
  const Window = () => {
    const { palette } = useAppearance();
    if (palettes.at(-1) !== palette) palettes.push(palette);
    resize = useNavigationWidth()[1];
    return null;
  };
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(async () => root.unmount()));
  await act(async () =>
    root.render(
      <RuntimeProvider desktop={desktop}>
        <SettingsProvider>
          <Window />
        </SettingsProvider>
      </RuntimeProvider>,
    ),
  );
  await act(async () => reading.resolve());
  return { palettes, widths, drag: (width: number) => act(async () => resize(width)) };
}

test('the window never shows in another palette than that of its member', async () => {
  expect((await open()).palettes).toEqual(['dark']);
});

test('a drag of the navigation is saved once, when it has come to rest', async () => {
  const { widths, drag } = await open();
  for (const width of [250, 270, 262]) await drag(width);
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(widths).toEqual([262]);
});
