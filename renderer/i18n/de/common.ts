/*
 * Gives the German words shared across the interface: everyday buttons, relative days, date and
 * time hints, and general fault messages.
 */
import type { common as source } from '../en/common.ts';
import type { Translation } from '../message.ts';

/**
 * pair keeps the punctuation between a label and its value translatable, giving for example
 * "Heute: 3". pasteCut takes its limit from {count}, so 500 reads "Dieses Feld fasst 500 Zeichen".
 * The keys under faults are code names and stay as they are; unknown holds the general wording
 * that names no cause.
 */
export const common: Translation<typeof source> = {
  cancel: 'Abbrechen',
  close: 'Schließen',
  back: 'Zurück',
  retry: 'Erneut versuchen',
  save: 'Speichern',
  delete: 'Löschen',
  copy: 'Kopieren',
  copied: 'Kopiert',
  loading: 'Wird geladen',
  today: 'Heute',
  yesterday: 'Gestern',
  tomorrow: 'Morgen',
  more: 'Weitere Aktionen',
  search: 'Suchen',
  dismiss: 'Ausblenden',
  nobody: 'Niemand',
  pair: '{label}: {value}',
  timeUnread: 'Geben Sie eine Uhrzeit ein, etwa 14:30.',
  previousMonth: 'Voriger Monat',
  panelWidth: 'Breite der Seitenspalte',
  nextMonth: 'Nächster Monat',
  createdBefore: '„{title}“ gibt es bereits. Prüfen Sie, ob Ihre letzten Änderungen enthalten sind.',
  notKept: 'Ihre Eingabe geht bei einem Neustart von Ostrel verloren.',
  pasteCut: 'Ihr Text wurde gekürzt: Dieses Feld fasst {count} Zeichen.',
  faults: {
    offline: 'Der Dienst von Ostrel hat nicht geantwortet. Sie können es bedenkenlos erneut versuchen.',
    auth_expired:
      'Ihre Anmeldung ist abgelaufen. Melden Sie sich wieder an und versuchen Sie es noch einmal.',
    invalid_argument: 'Eine Ihrer Angaben ist ungültig. Prüfen Sie sie und versuchen Sie es erneut.',
    storage_full:
      'Auf der Festplatte ist kein Platz mehr. Geben Sie Speicherplatz frei und versuchen Sie es erneut.',
    update_required: 'Aktualisieren Sie Ostrel, um fortzufahren.',
    unknown: 'Das hat nicht geklappt. Versuchen Sie es erneut.',
  },
};
