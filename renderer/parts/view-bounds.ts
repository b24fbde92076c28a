import { useLayoutEffect, useState } from 'react';

interface ViewBounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** Where the runtime is to draw an embedded page: the element's place in whole pixels, or null while it has none. */
export function useViewBounds(element: HTMLElement | null): ViewBounds | null {
  const [bounds, setBounds] = useState<ViewBounds | null>(null);
  useLayoutEffect(() => {
    if (element === null) return undefined;
    const measure = () => {
      const { left, top, right, bottom } = element.getBoundingClientRect();
      const [x, y] = [Math.round(left), Math.round(top)];
      const next = { x, y, width: Math.round(right) - x, height: Math.round(bottom) - y };
      if (next.width <= 0 || next.height <= 0) setBounds(null);
      else setBounds((current) => (JSON.stringify(current) === JSON.stringify(next) ? current : next));
    };
    const observer = new ResizeObserver(measure);
    // A panel of fixed width moves with the window's edge without changing its size.
    for (const observed of [element, document.documentElement]) observer.observe(observed);
    return () => observer.disconnect();
  }, [element]);
  return element && bounds;
}
