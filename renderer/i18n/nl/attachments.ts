/*
 * Supplies the Dutch wording for adding, viewing and saving files on a reply, along with the
 * reasons why that fails. Most texts name the file through `{name}`, which Dutch often puts first.
 */
import type { attachments as source } from '../en/attachments.ts';
import type { Translation } from '../message.ts';

/**
 * The limits of 50 MB and 20 files are part of the sentences, so they must be kept in step by hand
 * with whatever enforces them. `addFailed` speaks of the files together and therefore takes no
 * name.
 */
export const attachments: Translation<typeof source> = {
  attach: 'Bestanden toevoegen',
  remove: '{name} verwijderen',
  adding: '{name} wordt toegevoegd',
  save: '{name} opslaan',
  saving: '{name} wordt opgeslagen',
  saved: '‘{name}’ is opgeslagen.',
  open: '{name} bekijken',
  loading: 'De afbeelding wordt geladen',
  tooLarge: '‘{name}’ is groter dan 50 MB en kan niet worden toegevoegd.',
  tooMany: 'Een reactie kan maximaal 20 bestanden bevatten.',
  addFailed: 'De bestanden konden niet worden toegevoegd. Probeer het opnieuw.',
  saveFailed: '‘{name}’ kon niet worden opgeslagen. Probeer het opnieuw.',
  showFailed: 'De afbeelding kon niet worden geladen. Probeer het opnieuw.',
  changed:
    'Een bestand is gewijzigd sinds je het koos, of kan niet meer worden gelezen. Verwijder het en kies het opnieuw.',
};
