/*
 * Keeps the latest BrowserState of one session, taken from a subscription and from one request for
 * the starting state. It subscribes before it asks, so no change is missed in between.
 */
import { useEffect, useState } from 'react';
import type { browserApi } from '../../../bridge/browser.ts';
import type { BrowserState } from '../../../main/contracts/ipc/browser.ts';

declare global {
  const ostrelBrowser: ReturnType<typeof browserApi>;
}

export type BrowserTab = BrowserState['tabs'][number];
export type BrowserDownload = NonNullable<BrowserState['downloads']>[number];

/** Null until the runtime has told. */
export function useBrowserState(sessionId: string): BrowserState | null {
  const [state, setState] = useState<BrowserState | null>(null);
  useEffect(() => {
    let isWanted = true;
    const unsubscribe = ostrelBrowser.subscribe((next) => {
      if (next.sessionId !== sessionId) return;
      // A pushed state is newer than an answer still under way, which must no longer overwrite it.
      isWanted = false;
      setState(next);
    });
    void ostrelBrowser
      .request({ kind: 'state', sessionId })
      // An archived chat has no browser.
      .catch((): BrowserState => ({ sessionId, mode: 'idle', tabs: [] }))
      .then((first) => isWanted && setState(first));
    return () => {
      isWanted = false;
      unsubscribe();
    };
  }, [sessionId]);
  // After a change of session the old state is held until the new one arrives; this hides it.
  return state?.sessionId === sessionId ? state : null;
}
