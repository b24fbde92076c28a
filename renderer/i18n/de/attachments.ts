/*
 * Gives the German texts for adding, viewing and saving attached files, including the messages for
 * failures.
 */
import type { attachments as source } from '../en/attachments.ts';
import type { Translation } from '../message.ts';

/**
 * The limits of 50 MB and 20 files are written into the sentences, so a changed limit needs new
 * wording here. Messages quote {name}; short action labels leave it bare.
 */
export const attachments: Translation<typeof source> = {
  attach: 'Dateien anhängen',
  remove: '{name} entfernen',
  adding: '{name} wird hinzugefügt',
  save: '{name} speichern',
  saving: '{name} wird gespeichert',
  saved: '„{name}“ wurde gespeichert.',
  open: '{name} ansehen',
  loading: 'Das Bild wird geladen',
  tooLarge: '„{name}“ ist größer als 50 MB und kann nicht angehängt werden.',
  tooMany: 'Ein Kommentar fasst bis zu 20 Dateien.',
  addFailed: 'Die Dateien konnten nicht hinzugefügt werden. Versuchen Sie es erneut.',
  saveFailed: '„{name}“ konnte nicht gespeichert werden. Versuchen Sie es erneut.',
  showFailed: 'Das Bild konnte nicht geladen werden. Versuchen Sie es erneut.',
  changed:
    'Eine Datei hat sich geändert, seit Sie sie ausgewählt haben, oder ist nicht mehr lesbar. Entfernen Sie sie und wählen Sie sie neu aus.',
};
