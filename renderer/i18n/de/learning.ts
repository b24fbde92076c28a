import type { learning as source } from '../en/learning.ts';
import type { Translation } from '../message.ts';

export const learning: Translation<typeof source> = {
  title: 'Lernen',
  topics: 'Themen',
  guide: 'Guide',
  ask: 'Den Guide fragen',
  empty: 'Der Guide erklärt Ostrel. Ihre Arbeit kann er weder sehen noch ändern.',
  restart: 'Neu beginnen',
  unreachable: 'Der Guide ist nicht erreichbar. Prüfen Sie Ihre Verbindung und fragen Sie noch einmal.',
  failed: 'Der Guide konnte nicht antworten. Fragen Sie gleich noch einmal.',
};
