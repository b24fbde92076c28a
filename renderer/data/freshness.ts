import { useEffect } from 'react';

/** Reads again what changes without a word: from time to time, and when the member returns to the window. */
export function useFreshness(reload: () => void, milliseconds: number): void {
  useEffect(() => {
    const timer = setInterval(() => document.hidden || reload(), milliseconds);
    addEventListener('focus', reload);
    return () => {
      clearInterval(timer);
      removeEventListener('focus', reload);
    };
  }, [reload, milliseconds]);
}
