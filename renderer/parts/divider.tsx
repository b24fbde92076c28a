/*
 * A bar between two columns that reports a new width for one of them. It keeps no width itself, so
 * the parent has to pass the reported one back in.
 */
import { useRef, type KeyboardEvent, type PointerEvent } from 'react';
import { classes } from './classes.ts';
import css from './frame.module.css';

interface DividerProps {
  readonly label: string;
  /** Which of its neighbours has this width. */
  readonly column: 'left' | 'right';
  readonly width: number;
  readonly least: number;
  readonly most: number;
  readonly onChange: (width: number) => void;
  readonly className?: string | undefined;
}

const STEP = 16;

/** Between two columns; dragged, or moved with the arrow keys. */
export function Divider({ label, column, width, least, most, onChange, className }: DividerProps) {
  // Moving to the right widens a left column and narrows a right one: from 300, ArrowRight asks
  // for 316 or for 284.
  const growth = column === 'left' ? 1 : -1;
  const grip = useRef<{ readonly x: number; readonly width: number } | null>(null);
  // Should the limits cross, `least` wins.
  const change = (next: number) => onChange(Math.round(Math.max(least, Math.min(most, next))));
  const onPointerDown = (event: PointerEvent) => {
    // Keeps the moves coming while the pointer is off the bar. Losing the capture ends the drag,
    // also when it is cancelled.
    event.currentTarget.setPointerCapture(event.pointerId);
    grip.current = { x: event.clientX, width };
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -STEP, ArrowRight: STEP }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    change(width + step * growth);
  };
  return (
    <div
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={label}
      aria-valuemin={least}
      aria-valuemax={most}
      aria-valuenow={width}
      className={classes(css.divider, className)}
      onPointerDown={onPointerDown}
      onPointerMove={(event) => {
        // Measured from where the drag began, so a pointer that has gone past a limit must come
        // back to it before the width changes again.
        if (grip.current) change(grip.current.width + (event.clientX - grip.current.x) * growth);
      }}
      onLostPointerCapture={() => {
        grip.current = null;
      }}
      onKeyDown={onKeyDown}
    />
  );
}
