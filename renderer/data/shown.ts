import { useCallback, useEffect, useRef } from 'react';

/** Tells whether the component still shows, for an answer that may come after the member has closed it. */
export function useIsShown(): () => boolean {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  return useCallback(() => isShown.current, []);
}
