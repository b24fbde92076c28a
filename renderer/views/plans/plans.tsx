/*
 * Lists the member's plans, either alone or below a remark for the settings. `usePlanView`
 * supplies the plans and the state of their loading, and that state picks one of three: a failure
 * with a retry, a skeleton, or the rows.
 */
import { useRef } from 'react';
import { useIsCloudUnreachable } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import settings from '../settings/settings.module.css';
import { PlanRow } from './plan-row.tsx';
import { usePlanView } from './plan-view.ts';
import css from './plans.module.css';

export function PlanSettings() {
  const { t } = useTexts();
  return (
    <>
      <p className={settings.remark}>{t('plans.text')}</p>
      <PlanList removable />
    </>
  );
}

/**
 * Removal is off unless the caller asks for it, as the settings do.
 */
export function PlanList({ removable = false }: { readonly removable?: boolean }) {
  const { t } = useTexts();
  // Only chooses the wording of the failure; the plans are requested either way.
  const isOffline = useIsCloudUnreachable();
  const { view, load, reload } = usePlanView();
  const list = useRef<HTMLDivElement>(null);
  const retry = () => {
    // The button goes away while the plans are read.
    list.current?.focus();
    // Must follow the focus call, since it sets `load` back to 'waiting' and so swaps the failure
    // for the skeleton.
    reload();
  };
  return (
    <div ref={list} tabIndex={-1} className={css.list}>
      {load === 'failed' && (
        <Failure title={t(isOffline ? 'plans.offline' : 'plans.failed')} onRetry={retry} />
      )}
      {load === 'waiting' && <SkeletonRows count={2} />}
      {/* Before that, a push may still say that nothing is offered. */}
      {load === 'done' &&
        view?.providers.map((plan) => <PlanRow key={plan.id} plan={plan} removable={removable} />)}
    </div>
  );
}
