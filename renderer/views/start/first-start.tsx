/*
 * Draws the screen shown while the desktop starts, with one number behind it: the share of the way
 * covered. That share places the disc in the sky picture, fills the progress bar and is read out
 * by its ARIA value, so the three cannot disagree. It comes from the startup phase, which a
 * subscription and a one-time request both feed. The words below depend on the phase and on a
 * timer.
 */
import { useEffect, useState } from 'react';
import { STARTUP_PHASES, type StartupPhase } from '../../../main/contracts/desktop/startup.ts';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { useAppearance } from '../../theme/appearance.tsx';
import { Landscape } from '../../theme/landscape.tsx';
import css from './first-start.module.css';

const SLOW_AFTER_MS = 10_000;

interface FirstStartProps {
  /** It is known who works here, and only their settings are missing. */
  readonly isNearlyThere?: boolean;
}

/** Until the window can open: the horizon shows how far the desktop has come. */
export function FirstStart({ isNearlyThere = false }: FirstStartProps) {
  const { t } = useTexts();
  const { palette } = useAppearance();
  const phase = useStartupPhase();
  const slow = useAfter(SLOW_AFTER_MS);
  const failed = phase === 'failed';
  // The last part of the way is the answer to who is signed in.
  const share = isNearlyThere ? 0.95 : Math.min(0.9, 0.25 + STARTUP_PHASES.indexOf(phase) * 0.15);
  // Index 0 in STARTUP_PHASES gives 0.25, index 4 gives 0.85, and from index 5 the cap of 0.9
  // holds, which leaves 0.95 for isNearlyThere. The disc follows an arc: a share of 0.5 puts it at
  // x 800, y 380, while 0.95 puts it at x 1520 and almost back down at y 560.
  const x = 1600 * share;
  return (
    <main className={css.screen}>
      <Landscape
        palette={palette}
        crop="sky"
        className={css.picture}
        disc={{ x, y: 560 - 180 * Math.sin(Math.PI * share) ** 3 }}
      />
      <div>
        <div
          className={css.track}
          role="progressbar"
          aria-label={t('start.title')}
          aria-valuenow={Math.round(share * 100)}
          aria-valuemin={0}
          aria-valuemax={100}
        >
          <div className={css.done} style={{ width: `${share * 100}%` }} />
          <span className={css.sun} style={{ left: `${share * 100}%` }} />
        </div>
        <div className={css.words} role="status">
          <h1>{t(failed ? 'start.failed' : 'start.title')}</h1>
          <p>{t(failed ? 'start.failedText' : slow ? 'start.slow' : 'start.text')}</p>
        </div>
      </div>
    </main>
  );
}

function useStartupPhase(): StartupPhase {
  const { desktop } = useRuntime();
  const [phase, setPhase] = useState<StartupPhase>('booting');
  useEffect(() => {
    // Subscribing comes before asking, so a change that happens while the request is under way is
    // still heard. If the request fails, the phase stays as it was and later changes still arrive.
    const end = desktop.onStartupChanged((snapshot) => setPhase(snapshot.phase));
    desktop.getBootstrap().then(
      (answer) => {
        if (answer.ok) setPhase(answer.value.startup.phase);
      },
      () => undefined,
    );
    return end;
  }, [desktop]);
  return phase;
}

function useAfter(milliseconds: number): boolean {
  const [passed, setPassed] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setPassed(true), milliseconds);
    return () => clearTimeout(timer);
  }, [milliseconds]);
  return passed;
}
