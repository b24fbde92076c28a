/*
 * Holds the French text for a help guide that answers questions about the app, from its headings
 * to the two ways an answer can fail to arrive.
 */
import type { learning as source } from '../en/learning.ts';
import type { Translation } from '../message.ts';

/**
 * The two failures call for different actions, so they should not be swapped: unreachable tells
 * the user to check the connection, while failed asks them to wait a moment and repeat the
 * question.
 */
export const learning: Translation<typeof source> = {
  title: 'Apprendre',
  topics: 'Sujets',
  guide: 'Guide',
  ask: 'Demander au guide',
  empty: 'Le guide explique Ostrel. Il ne peut ni voir ni modifier votre travail.',
  restart: 'Recommencer',
  unreachable: 'Le guide est injoignable. Vérifiez votre connexion et reposez la question.',
  failed: 'Le guide n’a pas pu répondre. Reposez la question dans un instant.',
};
