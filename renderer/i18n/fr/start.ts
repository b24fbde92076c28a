/*
 * Provides the French texts for the time while the app opens, for a slow opening and for a failed
 * start.
 */
import type { start as source } from '../en/start.ts';
import type { Translation } from '../message.ts';

/**
 * None of these has a place to fill, so they can be shown before any project data or number is
 * known.
 */
export const start: Translation<typeof source> = {
  title: 'Tout se prépare',
  text: 'Vos projets et vos discussions s’ouvrent.',
  slow: 'Vos projets et vos discussions sont encore en cours d’ouverture. La première fois, cela prend un peu plus de temps.',
  failed: 'Ostrel n’a pas pu démarrer',
  failedText:
    'Quittez Ostrel depuis son icône près de l’horloge, puis rouvrez-le. Votre travail est en sécurité sur cet ordinateur.',
};
