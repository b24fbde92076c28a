import { createContext, use, useCallback, useEffect, useMemo, useState, type ReactNode } from 'react';
import type { UpdaterView } from '../../main/contracts/product-api/system/updater.ts';
import { useRuntime } from '../data/context.tsx';
import { settle } from '../data/outcome.ts';

interface Updates {
  /** Null in a build that cannot update itself. */
  readonly view: UpdaterView | null;
  /** Whether somebody waits for the answer of `look`. */
  readonly looking: boolean;
  /** Looks for a newer version and fetches it; answers what came of it, or null when nothing could be asked. */
  readonly look: () => Promise<UpdaterView | null>;
  /** Ends all running work. Returns false when the version could not be installed. */
  readonly install: () => Promise<boolean>;
  /** Lets the member fetch the whole application in the browser. */
  readonly openInstaller: () => Promise<boolean>;
}

/** How a build tells that whoever installed it also updates it; there is no other sign. */
const SWITCHED_OFF = 'Desktop updates are disabled.';

const UpdatesContext = createContext<Updates | null>(null);

export function useUpdates(): Updates {
  const updates = use(UpdatesContext);
  if (!updates) throw new Error('Nothing is known of updates here.');
  return updates;
}

export function UpdatesProvider({ children }: { readonly children: ReactNode }) {
  const { desktop } = useRuntime();
  const [view, setView] = useState<UpdaterView | null>(null);
  const [looking, setLooking] = useState(false);
  useEffect(() => {
    const end = desktop.onUpdaterChanged(setView);
    void settle(desktop.product['system.loadUpdater']({ prepareUpdate: false })).then((outcome) => {
      if (outcome.ok) setView((current) => current ?? outcome.value);
    });
    return end;
  }, [desktop]);
  const look = useCallback(async () => {
    setLooking(true);
    const outcome = await settle(desktop.product['system.loadUpdater']({ prepareUpdate: true }));
    setLooking(false);
    if (!outcome.ok) return null;
    setView(outcome.value);
    return outcome.value;
  }, [desktop]);
  const install = useCallback(
    async () => (await settle(desktop.product['system.installUpdate']({}))).ok,
    [desktop],
  );
  const openInstaller = useCallback(
    async () => (await settle(desktop.product['system.openUpdateInstaller']({}))).ok,
    [desktop],
  );
  const updates = useMemo(
    () => ({ view: view?.message === SWITCHED_OFF ? null : view, looking, look, install, openInstaller }),
    [view, looking, look, install, openInstaller],
  );
  return <UpdatesContext value={updates}>{children}</UpdatesContext>;
}
