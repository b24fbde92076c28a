import { useEffect, useRef, useState, type PointerEvent as ReactPointerEvent, type RefObject } from 'react';
import type { Position } from './layout.ts';

/** A task, or a line from one of its ways out, held by the pointer. Positions are those of the drawing. */
export interface Drag {
  readonly id: string;
  readonly way: number | null;
  readonly start: Position;
  readonly point: Position;
}

interface DragOptions {
  readonly area: RefObject<HTMLElement | null>;
  /** The element whose corner is the drawing's origin. */
  readonly origin: RefObject<HTMLElement | null>;
  readonly zoom: number;
}

/** Less is a click with an unsteady hand. */
const THRESHOLD = 5;
const SCROLL_EDGE = 32;
const SCROLL_STEP = 10;

/** Escape cancels a drag, and the area scrolls while the pointer is at its edge. */
export function useDrag({ area, origin, zoom }: DragOptions) {
  const [drag, setDrag] = useState<Drag | null>(null);
  const running = useRef<AbortController>(null);
  useEffect(() => () => running.current?.abort(), []);

  const begin = (down: ReactPointerEvent, onDrop: (drag: Drag) => void) => {
    const target = down.target as HTMLElement;
    const id = target.closest<HTMLElement>('[data-node]')?.dataset['node'];
    if (id === undefined || down.button !== 0) return;
    const port = target.dataset['port'];
    const toDrawing = ({ clientX, clientY }: Pick<PointerEvent, 'clientX' | 'clientY'>): Position => {
      const { left = 0, top = 0 } = origin.current?.getBoundingClientRect() ?? {};
      return { x: (clientX - left) / zoom, y: (clientY - top) / zoom };
    };
    const held = { id, way: port === undefined ? null : Number(port), start: toDrawing(down) };
    running.current?.abort();
    const controller = new AbortController();
    running.current = controller;
    const options = { signal: controller.signal, capture: true };
    let pointer: PointerEvent | null = null;
    let cancelled = false;
    const end = () => {
      controller.abort();
      setDrag(null);
    };
    const scroll = () => {
      if (controller.signal.aborted || cancelled || !pointer) return;
      if (area.current && scrollTowards(area.current, pointer))
        setDrag({ ...held, point: toDrawing(pointer) });
      requestAnimationFrame(scroll);
    };
    const onMove = (event: PointerEvent) => {
      const distance = Math.hypot(event.clientX - down.clientX, event.clientY - down.clientY);
      if (cancelled || (!pointer && distance < THRESHOLD)) return;
      if (!pointer) {
        // The click that ends a drag then goes to the area, and opens no task.
        area.current?.setPointerCapture(event.pointerId);
        requestAnimationFrame(scroll);
      }
      pointer = event;
      setDrag({ ...held, point: toDrawing(event) });
    };
    const onUp = (event: PointerEvent) => {
      end();
      if (pointer && !cancelled) onDrop({ ...held, point: toDrawing(event) });
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || !pointer) return;
      event.stopPropagation();
      cancelled = true;
      setDrag(null);
    };
    addEventListener('pointermove', onMove, options);
    addEventListener('pointerup', onUp, options);
    addEventListener('pointercancel', end, options);
    addEventListener('keydown', onKeyDown, options);
  };
  return { drag, begin };
}

/** Returns whether the area moved. */
function scrollTowards(area: HTMLElement, { clientX, clientY }: PointerEvent): boolean {
  const { left, right, top, bottom } = area.getBoundingClientRect();
  const step = (at: number, low: number, high: number) =>
    SCROLL_STEP * (Number(at > high - SCROLL_EDGE) - Number(at < low + SCROLL_EDGE));
  const { scrollLeft, scrollTop } = area;
  area.scrollBy(step(clientX, left, right), step(clientY, top, bottom));
  return area.scrollLeft !== scrollLeft || area.scrollTop !== scrollTop;
}
