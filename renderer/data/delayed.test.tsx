/*
 * Renders useLasting with a limit of 1000 ms under fake timers and reads its answer as page text,
 * one step for each condition and the time it holds.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { useLasting } from './delayed.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
afterEach(() => vi.useRealTimers());

function Probe({ holds }: { readonly holds: boolean }) {
  return String(useLasting(holds, 1000));
}

test('a condition counts only after it has held without a break, each time anew', () => {
  vi.useFakeTimers();
  const page = document.createElement('div');
  const root = createRoot(page);
  const after = (holds: boolean, milliseconds: number) => {
    act(() => root.render(<Probe holds={holds} />));
    act(() => void vi.advanceTimersByTime(milliseconds));
    return page.textContent;
  };
  expect([after(true, 900), after(false, 10), after(true, 900)]).toEqual(['false', 'false', 'false']);
  // The 900 ms from the last step still count, so 100 more reach 1000. The break clears them, and
  // the next 900 fall short again.
  expect([after(true, 100), after(false, 10), after(true, 900)]).toEqual(['true', 'false', 'false']);
  act(() => root.unmount());
});
