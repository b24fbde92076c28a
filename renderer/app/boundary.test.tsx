/*
 * Renders a child that throws inside a titled boundary, and checks that the frame around the
 * failure still offers the hidden navigation.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { HiddenNavigationContext } from '../parts/frame.tsx';
import { Boundary } from './boundary.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('a broken view keeps the way to the others, also where the navigation is hidden', async () => {
  // React logs an error even when a boundary catches it, which would clutter the test output.
  vi.spyOn(console, 'error').mockReturnValue();
  const Broken = () => {
    throw new Error('broken');
  };
  const open = vi.fn();
  const page = document.body.appendChild(document.createElement('div'));
  const root = createRoot(page);
  onTestFinished(async () => {
    await act(async () => root.unmount());
    page.remove();
    vi.restoreAllMocks();
  });
  await act(async () =>
    root.render(
      <HiddenNavigationContext value={{ waiting: 0, open }}>
        <Boundary title="Library">
          <Broken />
        </Boundary>
      </HiddenNavigationContext>,
    ),
  );
  expect(page.querySelector('h1')?.textContent).toBe('Library');
  // A missing button is passed over by `?.`, and then the count of calls below fails the test.
  await act(async () => page.querySelector<HTMLElement>('[aria-label="Open the navigation"]')?.click());
  expect(open).toHaveBeenCalledOnce();
});
