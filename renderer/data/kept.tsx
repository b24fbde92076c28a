import { createContext, use, useCallback, useEffect, useState, type ReactNode } from 'react';

const KeptContext = createContext<Map<string, unknown>>(new Map());

/** Outlives the views and ends with the account: nothing that a member typed may show to the next one. */
export function KeptProvider({ children }: { readonly children: ReactNode }) {
  const [kept] = useState(() => new Map<string, unknown>());
  // What still tries to reach the cloud would do so in the name of the next member.
  useEffect(
    () => () => {
      for (const object of kept.values()) (object as Partial<Disposable> | null)?.[Symbol.dispose]?.();
    },
    [kept],
  );
  return <KeptContext value={kept}>{children}</KeptContext>;
}

/** The object of a key, such as a text that was typed and not yet sent; it is made when it is first asked for. */
export function useKept<Value>(key: string, create: () => Value): Value {
  const kept = use(KeptContext);
  if (!kept.has(key)) kept.set(key, create());
  return kept.get(key) as Value;
}

/** A state that is there again when the component comes back. */
export function useKeptState<Value>(key: string, create: () => Value) {
  const kept = use(KeptContext);
  const [value, setValue] = useState(() => (kept.has(key) ? (kept.get(key) as Value) : create()));
  const keep = useCallback(
    (next: Value) => {
      kept.set(key, next);
      setValue(next);
    },
    [kept, key],
  );
  return [value, keep] as const;
}
