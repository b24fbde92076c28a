/*
 * Shows a dialog that cannot be dismissed while the updater's view says that a newer version is
 * required. The view and the running look are reduced to one step, and that step decides the text,
 * the picture and what the buttons do. On mount the gate looks for the version by itself if
 * nothing is under way; after that the member retries, installs or opens the installer. Results
 * come back through the shared view, and only failed actions are kept here.
 */
import { Dialog, DialogDescription, DialogHeading } from '@ariakit/react/dialog';
import { useEffect, useRef, useState } from 'react';
import type { UpdaterView } from '../../main/contracts/product-api/system/updater.ts';
import { useTexts } from '../i18n/context.tsx';
import { Button } from '../parts/button.tsx';
import { ProgressTrack } from '../parts/progress-track.tsx';
import { useAppearance } from '../theme/appearance.tsx';
import { Landscape } from '../theme/landscape.tsx';
import { useUpdates } from './updates.tsx';
import css from './version-gate.module.css';

type Step = 'looking' | 'fetching' | 'ready' | 'installing' | 'stuck';

/** How far the required version has come. */
function gateStep({ state, canInstall }: UpdaterView, looking: boolean): Step {
  // The order matters: a view that is installing and still has `canInstall` set must not offer the
  // installation again.
  if (state === 'installing') return 'installing';
  if (canInstall) return 'ready';
  if (state === 'downloading') return 'fetching';
  // An idle updater counts as stuck, because the required version is not here and nobody is
  // fetching it.
  return looking || state === 'checking' ? 'looking' : 'stuck';
}

/** Covers the window while the organization no longer admits this version. */
export function VersionGate() {
  const { view } = useUpdates();
  return view?.versionRequirement?.status === 'required' ? <Gate view={view} /> : null;
}

function Gate({ view }: { readonly view: UpdaterView }) {
  const { t } = useTexts();
  const { palette } = useAppearance();
  const { looking, look, install, openInstaller } = useUpdates();
  const [fault, setFault] = useState<'install' | 'installer' | null>(null);
  const step = gateStep(view, looking);
  // Set by the first effect whatever the step is. Without it, each failed look would return to
  // 'stuck' and start the next one, without end.
  const asked = useRef(false);
  useEffect(() => {
    if (asked.current) return;
    asked.current = true;
    // The member can do nothing else, so nobody has to ask for it.
    if (step === 'stuck') void look();
  }, [step, look]);
  // Drives both track and disc. At 50 the disc stands at x 780 and y 390, at 100 at x 1080 and y
  // 240; an unknown progress counts as 0.
  const percent = step === 'ready' || step === 'installing' ? 100 : (view.progressPercent ?? 0);
  const tryTo = async (what: 'install' | 'installer') => {
    // Clears the old fault first, so that the text of the current step shows while the attempt
    // runs.
    setFault(null);
    if (!(await (what === 'install' ? install() : openInstaller()))) setFault(what);
  };
  // Being stuck turns the main button into a retry and adds the way through the browser.
  const isStuck = step === 'stuck';
  const retry = () => {
    setFault(null);
    return look();
  };
  return (
    <Dialog
      open
      hideOnEscape={false}
      hideOnInteractOutside={false}
      backdrop={false}
      className={css.gate}
      data-step={step}
    >
      <Landscape
        palette={palette}
        crop="sky"
        className={css.picture}
        // Rises while the new version comes in.
        disc={{ x: 480 + 6 * percent, y: 540 - 3 * percent }}
      />
      <ProgressTrack label={t('updates.progress')} percent={percent} />
      {/* Nothing leaves the gate, so no hidden button may offer to. */}
      <div className={css.words} data-dialog-dismiss>
        <DialogHeading className={css.title}>{t('updates.required')}</DialogHeading>
        <DialogDescription role="status">
          {t(fault ? `updates.faults.${fault}` : `updates.steps.${step}`)}
        </DialogDescription>
        <div className={css.actions}>
          {isStuck && <Button onClick={() => void tryTo('installer')}>{t('updates.fetchYourself')}</Button>}
          {/* One button through all steps, so that it keeps the focus. */}
          <Button
            look="filled"
            off={!isStuck && step !== 'ready'}
            working={step === 'installing'}
            onClick={() => void (isStuck ? retry() : tryTo('install'))}
          >
            {t(isStuck ? 'common.retry' : 'updates.install')}
          </Button>
        </div>
      </div>
    </Dialog>
  );
}
