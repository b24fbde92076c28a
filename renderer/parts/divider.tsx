import { useRef, type KeyboardEvent, type PointerEvent } from 'react';
import { useTexts } from '../i18n/context.tsx';
import css from './frame.module.css';

interface DividerProps {
  /** Of the column to its right. */
  readonly width: number;
  readonly least: number;
  readonly most: number;
  readonly onChange: (width: number) => void;
}

const STEP = 16;

/** Between content and detail; dragged, or moved with the arrow keys. */
export function Divider({ width, least, most, onChange }: DividerProps) {
  const { t } = useTexts();
  const grip = useRef<{ readonly x: number; readonly width: number } | null>(null);
  const change = (next: number) => onChange(Math.round(Math.max(least, Math.min(most, next))));
  const onPointerDown = (event: PointerEvent) => {
    event.currentTarget.setPointerCapture(event.pointerId);
    grip.current = { x: event.clientX, width };
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowLeft: STEP, ArrowRight: -STEP }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    change(width + step);
  };
  return (
    <div
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={t('common.panelWidth')}
      aria-valuemin={least}
      aria-valuemax={most}
      aria-valuenow={width}
      className={css.divider}
      onPointerDown={onPointerDown}
      onPointerMove={(event) => {
        if (grip.current) change(grip.current.width + grip.current.x - event.clientX);
      }}
      onLostPointerCapture={() => {
        grip.current = null;
      }}
      onKeyDown={onKeyDown}
    />
  );
}
