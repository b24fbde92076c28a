import type { KeyboardEvent } from 'react';

const STEPS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };

/** Up and down move between the rows of a short list. */
export function moveWithArrows(event: KeyboardEvent<HTMLElement>): void {
  const step = STEPS[event.key];
  const rows = Array.from(event.currentTarget.querySelectorAll<HTMLElement>('[data-row]'));
  const current = rows.findIndex((row) => row.parentElement?.contains(document.activeElement));
  if (step === undefined || current < 0) return;
  event.preventDefault();
  rows[current + step]?.focus();
}
