/*
 * Shows the recording that is under way, with its time, the level of each source and the buttons
 * that control it. The buttons only send commands to the desktop side; what the bar displays
 * changes when the state from `useRecording` does, not when a button is pressed. The only state of
 * its own marks a stop that is still being carried out.
 */
import { CircleDot, Mic, Pause, PictureInPicture2, Play, Square, Volume2 } from 'lucide-react';
import { useState } from 'react';
import { MEETING_SOURCES } from '../../../main/contracts/meetings/records.ts';
import { useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { viewFocusTarget } from '../../parts/focus.ts';
import { Pill } from '../../parts/status.tsx';
import { useToast } from '../../parts/toasts.tsx';
import css from './meetings.module.css';
import { useRecording } from './use-meetings.ts';

/**
 * Indexed with each entry of `MEETING_SOURCES`, so a new source needs an icon here as well.
 */
const SOURCE_ICONS = { you: Mic, meeting: Volume2 };

export default function RecordingBar() {
  const { t } = useTexts();
  const { meetings } = useRuntime().desktop;
  const toast = useToast();
  const recording = useRecording();
  const [isStopping, setStopping] = useState(false);
  // Has to stay below the hooks, since React needs the same hooks to run on each render.
  if (recording.kind === 'idle') return null;
  const { elapsedSeconds, levels, missing, title, waiting } = recording;
  const isPaused = recording.kind === 'paused';
  const ToggleIcon = isPaused ? Play : Pause;

  // A failed command ends in a toast and not in an exception, so callers need no error handling of
  // their own.
  const run = async (method: 'pause' | 'resume' | 'stop' | 'showRecording') => {
    if (!(await settle(meetings.invoke(method))).ok)
      toast({ tone: 'warning', text: t('meetings.actionFailed') });
  };
  const stop = async () => {
    setStopping(true);
    // The bar is about to go, and the focus with it.
    viewFocusTarget()?.focus();
    await run('stop');
    // Reached after a failed stop too, so that the buttons can be used again if the bar is still
    // there.
    setStopping(false);
  };
  return (
    <section className={css.bar} aria-label={t('meetings.bar')} data-region>
      <span role="status">
        <Pill tone="warning" icon={isPaused ? Pause : CircleDot}>
          {t(`meetings.status.${recording.kind}`)}
        </Pill>
      </span>
      <b title={title}>{title}</b>
      <span role="timer" className={css.time}>
        {elapsedText(elapsedSeconds)}
      </span>
      {MEETING_SOURCES.map((source) => {
        const Icon = SOURCE_ICONS[source];
        // A missing source is told before a waiting one, and a level is drawn only if it is
        // neither. A level of 0.5 gives the scale "0.5 1", which is half the width at full height.
        if (missing.includes(source)) return <small key={source}>{t(`meetings.missing.${source}`)}</small>;
        if (waiting.includes(source)) return <small key={source}>{t(`meetings.waiting.${source}`)}</small>;
        return (
          <span key={source} className={css.level} aria-hidden="true">
            <Icon size={14} strokeWidth={1.75} />
            <span>
              <i style={{ scale: `${levels[source]} 1` }} />
            </span>
          </span>
        );
      })}
      <div className={css.actions}>
        <IconButton
          small
          icon={PictureInPicture2}
          label={t('meetings.showCard')}
          onClick={() => void run('showRecording')}
        />
        <Button small off={isStopping} onClick={() => void run(isPaused ? 'resume' : 'pause')}>
          <ToggleIcon size={14} strokeWidth={1.75} aria-hidden="true" />
          {t(isPaused ? 'meetings.resume' : 'meetings.pause')}
        </Button>
        <Button small working={isStopping} onClick={() => void stop()}>
          {!isStopping && <Square size={14} strokeWidth={1.75} aria-hidden="true" />}
          {t('meetings.stop')}
        </Button>
      </div>
    </section>
  );
}

/** "4:05", and "1:04:05" from an hour on. */
function elapsedText(seconds: number): string {
  // Takes the clock part of a UTC date and strips its leading zeros. 245 seconds give "00:04:05"
  // and then "4:05"; 754 give "12:34"; 3845 give "01:04:05" and then "1:04:05"; 5 give "0:05", as
  // the minutes keep one digit.
  return new Date(seconds * 1000)
    .toISOString()
    .slice(11, 19)
    .replace(/^0(0:0?)?/, '');
}
