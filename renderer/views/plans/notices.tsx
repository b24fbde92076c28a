import { lazy, Suspense, useEffect, useRef } from 'react';
import { useRuntime } from '../../data/context.tsx';
import { isUsable, usePlanView } from './plan-view.ts';

const Prompts = lazy(() => import('./prompts.tsx'));

/** Keeps the model pickers in step with the member's plans, and speaks up for a plan that needs them. */
export function PlanNotices() {
  const { readings, health } = useRuntime();
  // Asking earlier would load the agents ahead of the first screen.
  const { view } = usePlanView(Boolean(health?.harnessGeneration));
  const usable = view?.providers.map((plan) => (isUsable(plan) ? plan.id : '')).join('') ?? '';
  const listed = useRef(usable);
  useEffect(() => {
    if (listed.current === usable) return;
    listed.current = usable;
    void readings.reloadAll('chat.catalog');
    void readings.reloadAll('tasks.agentResources');
  }, [readings, usable]);
  if (!view?.reconnect && !view?.limit) return null;
  return (
    <Suspense>
      <Prompts view={view} />
    </Suspense>
  );
}
