import {
  createContext,
  use,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from 'react';
import type { DesktopApi } from '../../bridge/desktop-api.ts';
import type { ProductPayload } from '../../main/contracts/product-api/requests.ts';
import type { RuntimeHealth } from '../../main/contracts/product-api/system/runtime-health.ts';
import { useCell } from './cell.ts';
import { CloudLink } from './cloud-link.ts';
import type { ReadingName } from './live.ts';
import { missingCopy, withoutCopy, type MissingCopy } from './missing-copy.ts';
import { settle } from './outcome.ts';
import { Readings, type Reading, type ValueOf } from './readings.ts';

const RETRY_INTERVAL_MS = 5_000;

interface Runtime {
  readonly desktop: DesktopApi;
  readonly readings: Readings;
  readonly cloud: CloudLink;
  /** Null until the runtime has told for the first time. */
  readonly health: RuntimeHealth | null;
  /** When the saved data was last known to be what the cloud has. */
  readonly freshAt: string | null;
  readonly missingCopy: MissingCopy | null;
}

const RuntimeContext = createContext<Runtime | null>(null);

export function useRuntime(): Runtime {
  const runtime = use(RuntimeContext);
  if (!runtime) throw new Error('The window has no connection to the runtime.');
  return runtime;
}

export function RuntimeProvider({
  desktop: bridge,
  children,
}: {
  readonly desktop: DesktopApi;
  readonly children: ReactNode;
}) {
  const cloud = useMemo(() => new CloudLink(bridge.product), [bridge]);
  const desktop = useMemo(() => ({ ...bridge, product: cloud.methods }), [bridge, cloud]);
  const readings = useMemo(() => new Readings(desktop.product), [desktop]);
  const [health, setHealth] = useState<RuntimeHealth | null>(null);
  const [freshAt, setFreshAt] = useState<string | null>(null);
  const [missing, setMissing] = useState<MissingCopy | null>(null);
  useEffect(() => {
    let isTold = false;
    const end = desktop.onRuntimeChanged((next) => {
      isTold = true;
      setHealth(next);
      setMissing((before) => missingCopy(before, next));
      if (next.cache === 'fresh') setFreshAt(next.cacheUpdatedAt);
      readings.follow(next);
      cloud.follow(next);
    });
    void settle(desktop.product['system.loadRuntime']({})).then((outcome) => {
      if (!outcome.ok || isTold) return;
      setHealth(outcome.value);
      setMissing((before) => missingCopy(before, outcome.value));
      cloud.follow(outcome.value);
    });
    return end;
  }, [desktop, readings, cloud]);
  const hasCopy = typeof health?.cacheGenerationId === 'string';
  // The first copy of an organization comes without a list of changes, and a saved one may open after the window.
  // Before the page is drawn, so that no list shows for a moment that it could not be read.
  useLayoutEffect(() => readings.retryFailed(), [readings, freshAt, hasCopy]);
  useEffect(() => {
    if (missing !== 'loading') return;
    // Until there is a copy, the cloud answers much of what is read, and nothing tells when it can again.
    const timer = setInterval(() => readings.retryFailed((fault) => fault === 'offline'), RETRY_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [readings, missing]);
  useEffect(() => cloud.unreachable.set(false), [cloud, freshAt]);
  const runtime = useMemo(
    () => ({ desktop, readings, cloud, health, freshAt, missingCopy: missing }),
    [desktop, readings, cloud, health, freshAt, missing],
  );
  return <RuntimeContext value={runtime}>{children}</RuntimeContext>;
}

/** Reads an operation and follows it for as long as the component shows. */
export function useReading<Name extends ReadingName>(
  name: Name,
  payload: ProductPayload<Name>,
): Reading<ValueOf<Name>> & { readonly reload: () => void } {
  const { readings, missingCopy: missing } = useRuntime();
  const key = JSON.stringify(payload);
  // The same payload, built anew with each picture, is the same reading.
  const stable = useMemo(() => JSON.parse(key) as ProductPayload<Name>, [key]);
  const reading = useSyncExternalStore(
    useCallback((listener) => readings.watch(name, stable, listener), [readings, name, stable]),
    () => readings.get(name, stable),
  );
  const reload = useReload(useCallback(() => void readings.reload(name, stable), [readings, name, stable]));
  return useMemo(() => ({ ...withoutCopy(reading, missing), reload }), [reading, missing, reload]);
}

/** For "Try again": without a copy to read from, only the cloud can help. */
export function useReload(reload: () => void): () => void {
  const { cloud, missingCopy: missing } = useRuntime();
  const isWaiting = missing !== null && missing !== 'loading';
  return useCallback(() => {
    if (isWaiting) void cloud.refresh();
    else reload();
  }, [cloud, isWaiting, reload]);
}

/** Also true for an outage that the page has met and the runtime has not noticed yet. */
export function useIsCloudUnreachable(): boolean {
  const unreachable = useCell(useRuntime().cloud.unreachable);
  return useIsOffline() || unreachable;
}

export function useIsOffline(): boolean {
  return useRuntime().health?.cloud === 'offline';
}
