/*
 * Gives the Dutch texts for input that an agent places in a conversation, with a fallback for
 * content this version cannot show.
 */
import type { inline as source } from '../en/inline.ts';
import type { Translation } from '../message.ts';

/**
 * The requiredLabel text wraps a field's own label, so 'Naam' becomes 'Naam (verplicht)'.
 */
export const inline: Translation<typeof source> = {
  send: 'Versturen',
  sent: 'Als bericht verstuurd',
  required: 'Vul dit in.',
  requiredLabel: '{label} (verplicht)',
  yes: 'Ja',
  no: 'Nee',
  unreadable: 'Deze versie van Ostrel kan niet tonen wat de agent hier heeft geplaatst.',
};
