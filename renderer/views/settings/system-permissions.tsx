/*
 * Shows the state of each system permission with a button that asks for it or opens the matching
 * system page. The state is read on mount and whenever the window regains the focus, and each
 * operation also returns a fresh state that replaces the old one. Everything on display comes from
 * that one state, which is either not read yet, failed, or the full set of permissions.
 */
import { Check, CircleHelp, TriangleAlert, type LucideIcon } from 'lucide-react';
import { useCallback, useEffect, useState, type ComponentProps } from 'react';
import type { DevicePermissions } from '../../../main/contracts/ipc/device-permissions.ts';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { Pill } from '../../parts/status.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { resultOf } from '../chats/state/relay.ts';
import { Row } from './rows.tsx';
import css from './settings.module.css';

/**
 * A permission that is not needed gets no row, so the rows have no look or text for that state.
 */
type State = Exclude<DevicePermissions['accessibility' | 'systemAudio'], 'not-needed'>;

/** Each permission with the operation that asks for it or opens the system's page for it. */
const PERMISSIONS = [
  ['accessibility', 'openAccessibilitySettings'],
  ['screenRecording', 'openScreenRecordingSettings'],
  ['microphone', 'openMicrophoneSettings'],
  ['systemAudio', 'openSystemAudioSettings'],
] as const;

/**
 * Denied and restricted look the same; only their text differs.
 */
const REFUSED = { tone: 'warning', icon: TriangleAlert } as const;
/**
 * States left out here, such as not-determined, keep the question mark and the pill's default
 * tone, because the look is spread over those defaults.
 */
const LOOKS: Partial<Record<State, Pick<ComponentProps<typeof Pill>, 'tone'> & { icon: LucideIcon }>> = {
  granted: { tone: 'success', icon: Check },
  denied: REFUSED,
  restricted: REFUSED,
};

/** What the system allows Ostrel. It is changed in the system's settings, so it is read again on every return. */
export function SystemPermissions() {
  const { t } = useTexts();
  const { permissions } = useRuntime().desktop;
  const toast = useToast();
  // Null means that nothing has been read yet and shows the skeleton.
  const [states, setStates] = useState<DevicePermissions | 'failed' | null>(null);
  // Reports whether the reading worked, which retry needs. A failed reading also replaces states
  // shown before, so the rows give way to the failure.
  const read = useCallback(async () => {
    const got = await resultOf(permissions.get());
    setStates(got.ok ? got.value : 'failed');
    return got.ok;
  }, [permissions]);
  // The member comes back from the system's settings by focusing this window, which is when a
  // change there can be picked up.
  useEffect(() => {
    const refresh = () => void read();
    refresh();
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, [read]);
  // A successful retry removes the failure along with the button that had the focus. The focus
  // goes to the first permission's button, and it goes there soon rather than at once because the
  // rows have yet to be rendered. After another failure it is left alone.
  const retry = async () => {
    if (await read()) focusSoon(() => document.querySelector<HTMLElement>('[data-permission]'));
  };

  if (states === null) return <SkeletonRows count={PERMISSIONS.length} />;
  if (states === 'failed')
    return <Failure title={t('settings.system.failed')} onRetry={() => void retry()} />;

  // Runs the operation and takes over the states it returns. On failure the rows stay as they are
  // and a toast tells of it, unlike a failed reading.
  const change = async (operation: (typeof PERMISSIONS)[number][1] | 'requestMicrophone') => {
    const changed = await resultOf(permissions[operation]());
    if (changed.ok) setStates(changed.value);
    else toast({ tone: 'warning', text: t('settings.system.notOpened') });
  };
  return (
    <>
      {PERMISSIONS.map(([permission, operation]) => {
        const state = states[permission];
        if (state === 'not-needed') return null;
        const name = t(`settings.system.${permission}`);
        // Only on macOS, and only while the microphone is undecided, does the button ask directly.
        // With "not-determined" on darwin it calls requestMicrophone; once the state is "denied"
        // it calls openMicrophoneSettings like the other rows open theirs.
        const asks =
          permission === 'microphone' && state === 'not-determined' && states.platform === 'darwin';
        const action = t(asks ? 'settings.system.ask' : 'settings.system.open');
        return (
          <Row key={permission} name={name} text={t(`settings.system.${permission}Text`)}>
            <Pill icon={CircleHelp} {...LOOKS[state]}>
              {t(`settings.system.states.${state}`)}
            </Pill>
            <Button
              small
              data-permission={permission}
              aria-label={t('common.pair', { label: action, value: name })}
              off={state === 'unsupported'}
              onClick={() => void change(asks ? 'requestMicrophone' : operation)}
            >
              {action}
            </Button>
          </Row>
        );
      })}
      {states.platform === 'darwin' && <p className={css.remark}>{t('settings.system.restart')}</p>}
    </>
  );
}
