import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { isScrollOwnedByContainer } from '../../../rules/scrolling.ts';

const NEAR_END_PX = 24;
/** On a busy computer the list takes a while to follow. */
const UNFOLDING_MS = 1000;

/** Keeps a scrolling element at its end while its content grows, until the member scrolls away from there. */
export function useStickToEnd() {
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const stuck = useRef(true);
  const [atEnd, setAtEnd] = useState(true);
  const stick = useCallback((value: boolean) => {
    stuck.current = value;
    setAtEnd(value);
  }, []);

  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element || !content.current) return undefined;
    let last = { top: 0, range: 0 };
    let unfoldedAt = -UNFOLDING_MS;
    const measure = () => ({ top: element.scrollTop, range: element.scrollHeight - element.clientHeight });
    const follow = () => {
      const { top, range } = measure();
      // Nothing is pulled from under the pointer that selects it or has just unfolded it.
      const isHeld = holdsSelection(element) || performance.now() - unfoldedAt < UNFOLDING_MS;
      if (stuck.current && isHeld) stick(range - top < NEAR_END_PX);
      else if (stuck.current) element.scrollTop = element.scrollHeight;
      last = measure();
    };
    const onScroll = () => {
      const now = measure();
      const below = now.range - now.top;
      if (below < (stuck.current || now.top > last.top ? NEAR_END_PX : 1)) stick(true);
      // Content that shrinks, or room that grows, moves the position up too.
      else if (now.top < last.top && now.range >= last.range) stick(false);
      last = now;
    };
    // A touchpad moves a few pixels at a time, which the next piece of a streamed answer would undo.
    const onWheel = ({ deltaX, deltaY, target }: WheelEvent) => {
      const isUpward = -deltaY > Math.abs(deltaX) && element.scrollTop > 0;
      if (isUpward && stuck.current && isScrollOwnedByContainer(target, element)) stick(false);
    };
    const onClick = ({ target }: MouseEvent) => {
      if ((target as Element).closest('[aria-expanded="false"]')) unfoldedAt = performance.now();
    };
    const viewport = new ResizeObserver(follow);
    viewport.observe(element);
    // The list sets its height while the browser reports sizes, too late for a second report in the same frame.
    const growth = new MutationObserver(follow);
    growth.observe(element, { subtree: true, attributeFilter: ['style'] });
    growth.observe(content.current, { childList: true });
    element.addEventListener('scroll', onScroll, { passive: true });
    element.addEventListener('wheel', onWheel, { passive: true });
    // Before the click unfolds it.
    element.addEventListener('click', onClick, { capture: true });
    return () => {
      viewport.disconnect();
      growth.disconnect();
      element.removeEventListener('scroll', onScroll);
      element.removeEventListener('wheel', onWheel);
      element.removeEventListener('click', onClick, { capture: true });
    };
  }, [stick]);

  const jumpToEnd = useCallback(() => {
    stick(true);
    if (!scroller.current) return;
    if (holdsSelection(scroller.current)) getSelection()?.removeAllRanges();
    scroller.current.scrollTo({ top: scroller.current.scrollHeight });
  }, [stick]);
  const release = useCallback(() => {
    stuck.current = false;
  }, []);
  return { scroller, content, atEnd, jumpToEnd, release };
}

function holdsSelection(element: Element): boolean {
  const selection = getSelection();
  return selection?.isCollapsed === false && element.contains(selection.anchorNode);
}
