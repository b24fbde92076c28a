import { useCallback, useEffect, useState } from 'react';
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import type { PlanProvidersView } from '../../../main/contracts/ipc/plan-view.ts';
import { useRuntime } from '../../data/context.tsx';
import { resultOf } from '../chats/state/relay.ts';

export type Plan = PlanProvidersView['providers'][number];
type PlanRequest = Parameters<DesktopApi['plans']['request']>[0];

export function isUsable({ permitted, tool, auth }: Plan): boolean {
  return permitted && tool.state === 'ready' && auth.state === 'signed-in';
}

/** Resolves to false when the runtime refused. What comes of a request is pushed, like every other change. */
export function usePlanRequest(): (request: PlanRequest) => Promise<boolean> {
  const { desktop } = useRuntime();
  return useCallback(async (request) => (await resultOf(desktop.plans.request(request))).ok, [desktop]);
}

/** Follows the member's plans, and reads them anew once `isWanted`. The view is null until one is known. */
export function usePlanView(isWanted = true) {
  const { desktop } = useRuntime();
  const [view, setView] = useState<PlanProvidersView | null>(null);
  const [load, setLoad] = useState<'waiting' | 'done' | 'failed'>('waiting');
  const reload = useCallback(() => {
    setLoad('waiting');
    void resultOf(desktop.plans.request({ action: 'load' })).then((result) => {
      if (result.ok) setView(result.value);
      setLoad(result.ok ? 'done' : 'failed');
    });
  }, [desktop]);
  useEffect(() => desktop.plans.onChanged(setView), [desktop]);
  useEffect(() => {
    if (isWanted) reload();
  }, [isWanted, reload]);
  return { view, load, reload };
}
