import { useCallback, useRef, useState, type FocusEvent } from 'react';
import { flushSync } from 'react-dom';
import type { VirtualizerHandle } from 'virtua';
import { focusSoon } from './focus.ts';

/**
 * One stop for the Tab key in a list of which only the rows in sight exist. Each row stands in an element with its id as
 * `data-key`, and what takes the focus in it has `data-row`.
 */
export function useVirtualFocus(ids: readonly string[]) {
  const list = useRef<HTMLDivElement>(null);
  const virtual = useRef<VirtualizerHandle>(null);
  const [chosen, setChosen] = useState<string | null>(null);
  const active = Math.max(0, chosen === null ? 0 : ids.indexOf(chosen));
  /** The row at a place, or the nearest one; false for an empty list. */
  const focusAt = useCallback(
    (place: number): boolean => {
      const index = Math.max(0, Math.min(place, ids.length - 1));
      const id = ids[index];
      if (id === undefined) return false;
      // The row has to be there before it can take the focus.
      flushSync(() => setChosen(id));
      virtual.current?.scrollToIndex(index, { align: 'nearest' });
      focusSoon(() => list.current?.querySelector<HTMLElement>(`[data-key="${CSS.escape(id)}"] [data-row]`));
      return true;
    },
    [ids],
  );
  const onFocus = useCallback(({ target }: FocusEvent<HTMLElement>) => {
    setChosen(target.closest<HTMLElement>('[data-key]')?.dataset['key'] ?? null);
  }, []);
  return { list, virtual, active, focusAt, onFocus };
}
