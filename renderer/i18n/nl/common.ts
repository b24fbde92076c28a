/*
 * Holds general Dutch wording: button labels, day names and one text per fault code. Both imports
 * are type-only, so they vanish at compile time and this module does not load the English texts
 * when it runs.
 */
import type { common as source } from '../en/common.ts';
import type { Translation } from '../message.ts';

/**
 * The keys under faults are codes such as auth_expired, in snake case unlike the labels around
 * them, so a renamed key no longer matches its code; unknown holds the general text. The offline
 * text promises that a retry does nothing twice, which is true only while repeated requests have
 * no second effect.
 */
export const common: Translation<typeof source> = {
  cancel: 'Annuleren',
  close: 'Sluiten',
  back: 'Terug',
  retry: 'Opnieuw proberen',
  save: 'Opslaan',
  delete: 'Verwijderen',
  copy: 'Kopiëren',
  copied: 'Gekopieerd',
  loading: 'Laden',
  today: 'Vandaag',
  yesterday: 'Gisteren',
  tomorrow: 'Morgen',
  more: 'Meer acties',
  search: 'Zoeken',
  dismiss: 'Verbergen',
  nobody: 'Niemand',
  timeUnread: 'Schrijf een tijd, zoals 14:30.',
  previousMonth: 'Vorige maand',
  panelWidth: 'Breedte van het paneel',
  nextMonth: 'Volgende maand',
  notKept: 'Wat je hebt getypt, gaat verloren als Ostrel opnieuw start.',
  faults: {
    offline: 'De dienst van Ostrel heeft niet geantwoord. Probeer het opnieuw: er gebeurt niets dubbel.',
    auth_expired: 'Je sessie is verlopen. Log weer in en probeer het nog eens.',
    invalid_argument: 'Iets wat je hebt ingevuld, is niet geldig. Controleer het en probeer het opnieuw.',
    storage_full: 'Er is geen ruimte meer op de schijf. Maak ruimte vrij en probeer het opnieuw.',
    update_required: 'Werk Ostrel bij om verder te gaan.',
    unknown: 'Dit is niet gelukt. Probeer het opnieuw.',
  },
};
