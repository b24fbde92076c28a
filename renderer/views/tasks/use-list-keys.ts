import {
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type FocusEvent,
  type KeyboardEvent,
} from 'react';
import { flushSync } from 'react-dom';
import type { VirtualizerHandle } from 'virtua';
import { focusSoon } from '../../parts/focus.ts';
import { isStop, type ListItem } from './list-items.ts';

const PAGE = 10;

interface ListKeysOptions {
  readonly items: readonly ListItem[];
  /** Where the keys start until somebody has used them. */
  readonly isFirst: (item: ListItem) => boolean;
  readonly onMove: (item: ListItem) => void;
}

/** One stop for the Tab key and arrow keys inside, for a list of which only the rows in sight exist. */
export function useListKeys({ items, isFirst, onMove }: ListKeysOptions) {
  const stops = useMemo(() => items.flatMap((item, index) => (isStop(item) ? index : [])), [items]);
  /** The row that the keys are at, and the one that has the focus while that row is being drawn. */
  const [chosen, setChosen] = useState<{ readonly key: string; readonly from: string | null } | null>(null);
  const virtual = useRef<VirtualizerHandle>(null);
  const list = useRef<HTMLDivElement>(null);
  /** Where the focus was last, to find the next row when that one has gone. */
  const focus = useRef<{ readonly key: string; readonly stop: number } | null>(null);

  const chosenIndex = items.findIndex(({ key }) => key === chosen?.key);
  const active = chosenIndex < 0 ? Math.max(items.findIndex(isFirst), stops[0] ?? 0) : chosenIndex;
  const from = items.findIndex(({ key }) => key === chosen?.from);

  const moveTo = useCallback(
    (stop: number): ListItem | undefined => {
      const index = stops[Math.max(0, Math.min(stop, stops.length - 1))];
      const item = index === undefined ? undefined : items[index];
      if (index === undefined || !item) return undefined;
      const { key } = item;
      // The row has to be there before it can take the focus.
      flushSync(() => setChosen({ key, from: focus.current?.key ?? null }));
      virtual.current?.scrollToIndex(index, { align: 'nearest' });
      focusSoon(() => list.current?.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"] [data-row]`));
      return item;
    },
    [items, stops],
  );

  useLayoutEffect(() => {
    const last = focus.current;
    if (!last || items.some(({ key }) => key === last.key)) return;
    focus.current = null;
    // A layout effect may not render at once.
    if (document.activeElement === document.body) queueMicrotask(() => moveTo(last.stop));
  }, [items, moveTo]);

  const onKeyDown = (event: KeyboardEvent) => {
    const current = stops.indexOf(active);
    const target = {
      ArrowDown: current + 1,
      ArrowUp: current - 1,
      PageDown: current + PAGE,
      PageUp: current - PAGE,
      Home: 0,
      End: stops.length - 1,
    }[event.key];
    if (target === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    const item = moveTo(target);
    if (item) onMove(item);
  };
  const onFocus = ({ target }: FocusEvent<HTMLElement>) => {
    const key = target.closest<HTMLElement>('[data-key]')?.dataset['key'];
    const index = items.findIndex((item) => item.key === key);
    if (key === undefined || index < 0) return;
    focus.current = { key, stop: stops.indexOf(index) };
    setChosen({ key, from: key });
  };
  const onBlur = ({ relatedTarget }: FocusEvent<HTMLElement>) => {
    if (relatedTarget && !list.current?.contains(relatedTarget)) focus.current = null;
  };

  return {
    list,
    virtual,
    active,
    /** Rows that have to exist although they are out of sight. */
    needed: from < 0 ? [active] : [active, from],
    /** Back to the row that was used last. */
    restoreFocus: () => void moveTo(stops.indexOf(active)),
    handlers: { onKeyDown, onFocus, onBlur },
  };
}
