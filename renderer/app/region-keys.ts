import { useEffect } from 'react';

/** F6 jumps between the navigation, the top bar, the content and the panel, as in other desktop tools. */
export function useRegionKeys(): void {
  useEffect(() => {
    const jump = (event: KeyboardEvent) => {
      if (event.key !== 'F6') return;
      event.preventDefault();
      const regions = Array.from(document.querySelectorAll<HTMLElement>('[data-region]')).filter(
        (region) => region.offsetParent !== null,
      );
      if (regions.length === 0) return;
      const current = regions.findLastIndex((region) => region.contains(document.activeElement));
      const step = event.shiftKey ? -1 : 1;
      const next = regions[(current + step + regions.length) % regions.length];
      const controls = next?.matches('[tabindex]') ? [next] : next?.querySelectorAll<HTMLElement>(FOCUSABLE);
      // The top bar begins with a button that only a narrow window shows.
      [...(controls ?? [])].find((control) => control.offsetParent !== null)?.focus();
    };
    document.addEventListener('keydown', jump);
    return () => document.removeEventListener('keydown', jump);
  }, []);
}

const FOCUSABLE = 'button, a[href], input, select, textarea, [tabindex]';
