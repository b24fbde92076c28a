/*
 * Brings two notices of the plan view before the member: a usage limit and a request to reconnect.
 * A limit or a withdrawn plan becomes a toast, by way of a component that draws nothing itself; a
 * needed sign-in becomes a dialog around the plan's own row. A toast has its notice dismissed as
 * soon as it is raised, the dialog when it is closed. The notices carry a sequence, used as the
 * key, so that a new one mounts afresh and raises another toast.
 */
import { useEffect, useEffectEvent } from 'react';
import type { PlanProvidersView } from '../../../main/contracts/ipc/plan-view.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogText } from '../../parts/dialog.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { PlanRow } from './plan-row.tsx';
import { isUsable, usePlanRequest } from './plan-view.ts';

type Limit = NonNullable<PlanProvidersView['limit']>;

export default function Prompts({ view }: { readonly view: PlanProvidersView }) {
  const { t } = useTexts();
  const request = usePlanRequest();
  const { reconnect, limit } = view;
  // Without a reconnect the id sought is undefined and no plan matches, so neither the toast nor
  // the dialog below appears. The same holds for a provider missing from the list.
  const plan = view.providers.find(({ id }) => id === reconnect?.id);
  const close = () => void request({ action: 'dismiss-reconnect' });
  const name = plan ? t(`plans.names.${plan.id}`) : '';
  const owner = reconnect?.taskId ? 'task' : 'chat';
  return (
    <>
      {limit && <LimitWarning key={limit.sequence} limit={limit} />}
      {plan && reconnect?.reason === 'unavailable' && (
        <Warning key={reconnect.sequence} text={t('plans.reconnect.withdrawn', { name })} onShown={close} />
      )}
      {plan && reconnect?.reason === 'sign-in' && (
        <Dialog title={t('plans.reconnect.title', { name })} width={560} short persistent onClose={close}>
          <div role="status">
            <DialogText>{t(`plans.reconnect.${isUsable(plan) ? 'ready' : 'needed'}.${owner}`)}</DialogText>
          </div>
          <PlanRow plan={plan} alone />
          <DialogActions>
            <Button look={isUsable(plan) ? 'filled' : 'quiet'} onClick={close}>
              {t(isUsable(plan) ? 'common.close' : 'plans.reconnect.notNow')}
            </Button>
          </DialogActions>
        </Dialog>
      )}
    </>
  );
}

function LimitWarning({ limit: { id, window, usedPercent, resetsAt } }: { readonly limit: Limit }) {
  const { t, date } = useTexts();
  const request = usePlanRequest();
  const reset = resetsAt === null ? null : new Date(resetsAt);
  // Parts that are not known become false or null and are filtered out before joining. The
  // percentage is compared with null, so that 0 still gets its sentence.
  const sentences = [
    t(`plans.limit.${window === 'other' ? 'general' : window}`, { name: t(`plans.names.${id}`) }),
    usedPercent !== null && t('plans.limit.used', { percent: usedPercent }),
    reset && t('plans.limit.resets', { day: date(reset, 'weekday'), time: date(reset, 'time') }),
  ];
  return (
    <Warning
      text={sentences.filter(Boolean).join(' ')}
      onShown={() => void request({ action: 'dismiss-limit' })}
    />
  );
}

/** Becomes one toast, which stays until the member closes it. */
function Warning({ text, onShown }: { readonly text: string; readonly onShown: () => void }) {
  const toast = useToast();
  // As an effect event it sees the current text and callback without being a dependency, so a
  // render with a new onShown does not raise the toast again.
  const show = useEffectEvent(() => {
    toast({ tone: 'warning', text });
    onShown();
  });
  useEffect(() => show(), []);
  return null;
}
