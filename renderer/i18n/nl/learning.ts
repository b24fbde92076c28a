/*
 * Gives the Dutch texts for the guide that explains the app and, in its own words, cannot see or
 * change the user's work.
 */
import type { learning as source } from '../en/learning.ts';
import type { Translation } from '../message.ts';

/**
 * Keep unreachable and failed apart: the first sends the user to check the connection, the second
 * only asks for another try shortly.
 */
export const learning: Translation<typeof source> = {
  title: 'Leren',
  topics: 'Onderwerpen',
  guide: 'Gids',
  ask: 'Vraag het aan de gids',
  empty: 'De gids legt Ostrel uit. Hij kan je werk niet zien of wijzigen.',
  restart: 'Opnieuw beginnen',
  unreachable: 'De gids is niet bereikbaar. Controleer je verbinding en vraag het opnieuw.',
  failed: 'De gids kon niet antwoorden. Vraag het zo opnieuw.',
};
