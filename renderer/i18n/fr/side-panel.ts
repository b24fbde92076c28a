/*
 * Gives the French labels for resizing, closing and going back in a panel.
 */
import type { sidePanel as source } from '../en/side-panel.ts';
import type { Translation } from '../message.ts';

/**
 * Keep `{name}` spelled as in English, since writeMessage looks the value up by that name.
 */
export const sidePanel: Translation<typeof source> = {
  enlarge: 'Agrandir',
  shrink: 'Réduire',
  close: 'Fermer le panneau',
  backTo: 'Retour à {name}',
};
