/*
 * Supplies the German wording for the learning page and its guide, telling a lost connection
 * (unreachable) apart from a guide that was reached but gave no answer (failed).
 */
import type { learning as source } from '../en/learning.ts';
import type { Translation } from '../message.ts';

export const learning: Translation<typeof source> = {
  title: 'Lernen',
  topics: 'Themen',
  guide: 'Ratgeber',
  ask: 'Den Ratgeber fragen',
  empty: 'Der Ratgeber erklärt Ostrel. Ihre Arbeit kann er weder sehen noch ändern.',
  restart: 'Neu beginnen',
  unreachable: 'Der Ratgeber ist nicht erreichbar. Prüfen Sie Ihre Verbindung und fragen Sie noch einmal.',
  failed: 'Der Ratgeber konnte nicht antworten. Fragen Sie gleich noch einmal.',
};
