import { useSyncExternalStore } from 'react';

/** Whether a list and its detail are two steps, since only one of them fits. */
export function useNarrow(below = 700): boolean {
  const narrowWindow = () => matchMedia(`(width < ${below}px)`);
  return useSyncExternalStore(
    (listener) => {
      const query = narrowWindow();
      query.addEventListener('change', listener);
      return () => query.removeEventListener('change', listener);
    },
    () => narrowWindow().matches,
  );
}
