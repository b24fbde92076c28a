/*
 * Gives the French headings for a list of things waiting on the user, sorted into groups by the
 * reason they need attention, along with the text for when nothing is waiting.
 */
import type { pending as source } from '../en/pending.ts';
import type { Translation } from '../message.ts';

/**
 * The keys under groups identify the reason and the values are just headings, so a heading can be
 * reworded without touching the grouping. The two links differ in scope: allTasks speaks of tasks
 * alone, while showEach names no kind.
 */
export const pending: Translation<typeof source> = {
  title: 'À traiter',
  groups: {
    questions: 'Questions et approbations',
    reviews: 'Évaluations',
    failures: 'Échecs',
    turns: 'À votre tour',
    declined: 'Refusées par d’autres',
    shares: 'Partagé avec vous',
  },
  empty: 'Rien à traiter',
  emptyText: 'Les questions, évaluations et approbations arrivent ici.',
  allTasks: 'Voir toutes les tâches',
  showEach: 'Tout afficher',
};
