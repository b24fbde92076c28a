/*
 * German labels for resizing, closing and leaving a side panel, with {name} filled in by the
 * caller.
 */
import type { sidePanel as source } from '../en/side-panel.ts';
import type { Translation } from '../message.ts';

export const sidePanel: Translation<typeof source> = {
  enlarge: 'Vergrößern',
  shrink: 'Verkleinern',
  close: 'Seitenspalte schließen',
  backTo: 'Zurück zu {name}',
};
