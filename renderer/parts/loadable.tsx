import { createElement, useEffect, useReducer, useState, type ComponentType, type ReactNode } from 'react';

type Read<Props> = () => Promise<{ readonly default: ComponentType<Props> }>;

/**
 * A component whose code is read when it is first needed, or before. It shows as soon as it is there, while React's own
 * `lazy` keeps the fallback of a `Suspense` for at least 300 ms.
 */
export class Loadable<Props extends object = object> {
  readonly #read: Read<Props>;
  #component: ComponentType<Props> | null = null;
  #loading: Promise<void> | null = null;

  constructor(read: Read<Props>) {
    this.#read = read;
  }

  /** Null until it has been loaded. */
  get component(): ComponentType<Props> | null {
    return this.#component;
  }

  load(): Promise<void> {
    this.#loading ??= this.#read().then(
      (module) => {
        this.#component = module.default;
      },
      (error: unknown) => {
        this.#loading = null;
        throw error;
      },
    );
    return this.#loading;
  }
}

/** The element once it has been loaded, which this sees to, and null until then. A failure reaches the next boundary. */
export function useLoadable<Props extends object>(loadable: Loadable<Props>, props: Props): ReactNode {
  const [failure, setFailure] = useState<{ readonly error: unknown } | null>(null);
  const [, renderAgain] = useReducer((count: number) => count + 1, 0);
  const { component } = loadable;
  useEffect(() => {
    if (!component) loadable.load().then(renderAgain, (error: unknown) => setFailure({ error }));
  }, [loadable, component]);
  if (failure) throw failure.error;
  return component && createElement(component, props);
}

/** In place of `lazy`: shows nothing until it has been loaded, and needs no `Suspense`. */
export function loadable<Props extends object>(read: Read<Props>): (props: Props) => ReactNode {
  const loaded = new Loadable(read);
  return function Loaded(props) {
    return useLoadable(loaded, props);
  };
}
