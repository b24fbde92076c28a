/*
 * Shows one plan with its state, its progress and the button for its next step. `planState`
 * reduces the plan to a single state, `NEXT_STEPS` gives the action for it, and `act` sends that
 * action. The reply only says whether the request was refused; the new state arrives later through
 * the `plan` prop and changes text and button. Since buttons come and go with the state, the row
 * also looks after the keyboard focus.
 */
import { Check } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import type { Texts } from '../../i18n/texts.ts';
import { Button } from '../../parts/button.tsx';
import { Confirmation, Refusal } from '../../parts/dialog.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { ProgressTrack } from '../../parts/progress-track.tsx';
import { Pill } from '../../parts/status.tsx';
import { NEXT_STEPS, planFailure, planState, type PlanState } from './plan-state.ts';
import { usePlanRequest, type Plan } from './plan-view.ts';
import css from './plans.module.css';
import { SignInGuide } from './sign-in-guide.tsx';

/**
 * Leaves out the null of states without a step, and adds the second way to sign in, which has a
 * button of its own beside the main one.
 */
type Action = NonNullable<(typeof NEXT_STEPS)[PlanState]> | 'sign-in-device';

interface PlanRowProps {
  readonly plan: Plan;
  readonly removable?: boolean;
  /** The plan is all that the member came for, so its next step stands out. */
  readonly alone?: boolean;
}

/** One plan, from the download to the sign-out. Its main button stays through every step, and so keeps the focus. */
export function PlanRow({ plan, removable, alone }: PlanRowProps) {
  const texts = useTexts();
  const { t } = texts;
  const request = usePlanRequest();
  const nameId = useId();
  // Takes the focus when the state offers no main button, which its `tabIndex` of -1 makes
  // possible.
  const row = useRef<HTMLDivElement>(null);
  const mainButton = useRef<HTMLButtonElement>(null);
  // Holds the action rather than a flag, so that the main button shows as working only for its own
  // step.
  const [working, setWorking] = useState<Action | null>(null);
  const [refused, setRefused] = useState(false);
  const [removing, setRemoving] = useState(false);
  const { id, tool, auth } = plan;
  const state = planState(plan);
  // Goes before a refused request where both would be shown, as there is one line for the two.
  const failure = planFailure(plan);
  const step = NEXT_STEPS[state];
  const name = t(`plans.names.${id}`);
  // Waits a frame and looks the target up through a function, because the render in between may
  // add or remove the main button.
  const keepFocus = () => requestAnimationFrame(() => focusSoon(() => mainButton.current ?? row.current));

  const act = async (action: Action) => {
    // Takes the message of the previous attempt away before the new one starts.
    setRefused(false);
    setWorking(action);
    setRefused(!(await request({ action, id })));
    // Clears only its own mark. If a download still awaits its reply when the member cancels it,
    // the late reply must not end the working state of the cancellation.
    setWorking((current) => (current === action ? null : current));
  };
  // Resolves to the text of the refusal, or to null when the plan was removed. Unlike `act`, it
  // hands a refusal to the confirmation and leaves `refused` alone.
  const remove = async () => {
    if (!(await request({ action: 'remove', id }))) return t('plans.removal.inUse');
    // The remove button can vanish along with the files, so the focus moves to something that
    // stays.
    keepFocus();
    return null;
  };
  // Partial downloads count too, but not while they run. With 40 of 100 MB loaded, a paused plan
  // has the step 'download' and can be removed, whereas a running one has 'cancel-download' and
  // cannot.
  const isOnDisk = tool.state === 'ready' || (tool.downloadedBytes > 0 && step !== 'cancel-download');
  return (
    <div ref={row} role="group" aria-labelledby={nameId} tabIndex={-1} className={css.plan}>
      <div className={css.head}>
        <div className={css.words}>
          <span className={css.name}>
            <span id={nameId}>{name}</span>
            {state === 'signedIn' && (
              <Pill tone="success" icon={Check}>
                {auth.plan ?? t('plans.ready')}
              </Pill>
            )}
          </span>
          <span role="status" className={css.state}>
            {stateText(texts, plan, state)}
          </span>
        </div>
        <div className={css.buttons}>
          {removable && isOnDisk && (
            <Button small look="quiet" onClick={() => setRemoving(true)}>
              {t('plans.removal.action')}
            </Button>
          )}
          {state === 'signedOut' && id === 'codex' && (
            <Button small onClick={() => void act('sign-in-device').then(keepFocus)}>
              {t('plans.actions.sign-in-device')}
            </Button>
          )}
          {step && (
            <Button
              ref={mainButton}
              small
              look={alone && (step === 'download' || step === 'sign-in') ? 'filled' : 'outlined'}
              working={working === step}
              onClick={() => void act(step)}
            >
              {t(state === 'paused' ? 'plans.actions.resume' : `plans.actions.${step}`)}
            </Button>
          )}
        </div>
      </div>
      {(state === 'downloading' || state === 'paused') && (
        <ProgressTrack label={t('plans.progress')} percent={(100 * tool.downloadedBytes) / tool.totalBytes} />
      )}
      {state === 'signingIn' && <SignInGuide plan={plan} onFocusLost={keepFocus} />}
      <Refusal
        text={failure ? t(`plans.failures.${failure}`) : refused ? t('plans.failures.refused') : null}
      />
      {removing && (
        <Confirmation
          title={t('plans.removal.title', { name })}
          text={t('plans.removal.text')}
          action={t('plans.removal.action')}
          critical
          onConfirm={remove}
          onClose={() => setRemoving(false)}
        />
      )}
    </div>
  );
}

/**
 * Words for the status line. A signed-in plan is told apart by how the member signed in, the
 * others by their state.
 */
function stateText({ t, locale }: Texts, { tool, auth }: Plan, state: PlanState): string {
  if (state === 'signedIn')
    return t(auth.method === 'api-key' ? 'plans.states.apiKey' : 'plans.states.signedIn');
  // Rounded up to whole units of 1024² bytes, so a small tool never reads as 0: 52,953,088 bytes
  // are 50.5 units and show as 51 megabytes, written the way of the locale.
  const size = Math.ceil(tool.totalBytes / 1024 ** 2).toLocaleString(locale, {
    style: 'unit',
    unit: 'megabyte',
  });
  // Only a missing tool names its size, which tells the member what the download will take.
  return state === 'missing' ? t('plans.states.missing', { size }) : t(`plans.states.${state}`);
}
