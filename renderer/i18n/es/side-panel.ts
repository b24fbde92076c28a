/*
 * Spanish labels for resizing, closing and going back from a side panel.
 */
import type { sidePanel as source } from '../en/side-panel.ts';
import type { Translation } from '../message.ts';

export const sidePanel: Translation<typeof source> = {
  enlarge: 'Ampliar',
  shrink: 'Reducir',
  close: 'Cerrar el panel',
  backTo: 'Volver a {name}',
};
