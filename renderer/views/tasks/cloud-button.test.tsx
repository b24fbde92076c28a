import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import { RuntimeProvider } from '../../data/context.tsx';
import { CloudButton } from './cloud-button.tsx';

// React warns about updates wrapped in act unless this flag is set.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('keeps the keyboard focus when the connection is lost and when it returns', async () => {
  let tell: (health: { cloud: string }) => void = () => undefined;
  // This promise never settles, so the health comes from `tell` alone.
  const desktop = {
    product: { 'system.loadRuntime': () => new Promise(() => undefined) },
    onRuntimeChanged: (listener: typeof tell) => {
      tell = listener;
      return () => undefined;
    },
  } as unknown as DesktopApi;
  const page = document.createElement('div');
  document.body.append(page);
  const root = createRoot(page);
  onTestFinished(async () => {
    await act(async () => root.unmount());
    page.remove();
  });
  const onClick = vi.fn();
  await act(async () =>
    root.render(
      <RuntimeProvider desktop={desktop}>
        <CloudButton onClick={onClick}>Save</CloudButton>
      </RuntimeProvider>,
    ),
  );
  const button = page.querySelector('button')!;
  await act(async () => button.focus());
  // The clicks are a running total: the one made offline leaves it at 0, the one made online
  // brings it to 1.
  for (const [cloud, isOff, clicks] of [
    ['offline', 'true', 0],
    ['online', null, 1],
  ] as const) {
    await act(async () => tell({ cloud }));
    // Holds only while the same element stays in the page; a replaced button would lose the focus.
    expect(document.activeElement).toBe(button);
    expect(button.getAttribute('aria-disabled')).toBe(isOff);
    await act(async () => button.click());
    expect(onClick).toHaveBeenCalledTimes(clicks);
  }
});
