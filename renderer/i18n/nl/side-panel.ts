/*
 * Gives the Dutch labels for resizing and closing the side panel and for going back.
 */
import type { sidePanel as source } from '../en/side-panel.ts';
import type { Translation } from '../message.ts';

export const sidePanel: Translation<typeof source> = {
  enlarge: 'Vergroten',
  shrink: 'Verkleinen',
  close: 'Paneel sluiten',
  backTo: 'Terug naar {name}',
};
