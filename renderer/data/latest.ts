import { useLayoutEffect, useRef, type RefObject } from 'react';

/** For what goes on after a wait, such as one for a dialog of the system: the value as it is by then. */
export function useLatest<Value>(value: Value): RefObject<Value> {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}
