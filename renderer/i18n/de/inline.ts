/*
 * Supplies the German wording for forms an agent places in a chat, including the fallback for
 * content this version cannot display.
 */
import type { inline as source } from '../en/inline.ts';
import type { Translation } from '../message.ts';

export const inline: Translation<typeof source> = {
  send: 'Senden',
  sent: 'Als Nachricht gesendet',
  required: 'Bitte ausfüllen.',
  requiredLabel: '{label} (Pflichtfeld)',
  yes: 'Ja',
  no: 'Nein',
  unreadable: 'Diese Version von Ostrel kann nicht anzeigen, was der Agent hier eingefügt hat.',
};
