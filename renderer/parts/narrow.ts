import { useSyncExternalStore } from 'react';

const narrowWindow = () => matchMedia('(width < 700px)');

/** Whether a list and its detail are two steps, since only one of them fits. */
export function useNarrow(): boolean {
  return useSyncExternalStore(
    (listener) => {
      const query = narrowWindow();
      query.addEventListener('change', listener);
      return () => query.removeEventListener('change', listener);
    },
    () => narrowWindow().matches,
  );
}
