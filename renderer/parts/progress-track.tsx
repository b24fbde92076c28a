/*
 * Shows a percentage as a bar: the fill takes the unrounded number as its width, while assistive
 * technology gets it rounded.
 */
import css from './progress-track.module.css';

/** The horizon as a progress bar. */
export function ProgressTrack({ label, percent }: { readonly label: string; readonly percent: number }) {
  return (
    <div
      className={css.track}
      role="progressbar"
      aria-label={label}
      aria-valuenow={Math.round(percent)}
      aria-valuemin={0}
      aria-valuemax={100}
    >
      <div style={{ width: `${percent}%` }} />
    </div>
  );
}
