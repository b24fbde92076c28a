/*
 * Joins the system's media query and an attribute on the root element into one object with the
 * shape of a media query.
 */
import { REDUCED_MOTION_EVENT } from '../theme/appearance.tsx';

/** Whether the system or the member's own setting asks for reduced motion. */
export function reducedMotionQuery() {
  const system = matchMedia('(prefers-reduced-motion: reduce)');
  return {
    get matches(): boolean {
      // Read anew on each access, so an object that is kept follows later changes.
      return system.matches || document.documentElement.hasAttribute('data-reduced-motion');
    },
    addEventListener(type: 'change', listener: () => void): void {
      system.addEventListener(type, listener);
      // Setting an attribute fires no media query event, so the member's setting needs this second
      // source.
      document.addEventListener(REDUCED_MOTION_EVENT, listener);
    },
    removeEventListener(type: 'change', listener: () => void): void {
      system.removeEventListener(type, listener);
      document.removeEventListener(REDUCED_MOTION_EVENT, listener);
    },
  };
}
