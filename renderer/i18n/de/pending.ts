/*
 * Supplies the German wording for the list of things waiting for the user, with group headings
 * that say why an entry is there, and texts for an empty list.
 */
import type { pending as source } from '../en/pending.ts';
import type { Translation } from '../message.ts';

export const pending: Translation<typeof source> = {
  title: 'Wartet auf Sie',
  groups: {
    questions: 'Fragen und Freigaben',
    reviews: 'Prüfungen',
    failures: 'Fehlgeschlagen',
    turns: 'Sie sind dran',
    declined: 'Von anderen abgelehnt',
    shares: 'Mit Ihnen geteilt',
  },
  empty: 'Nichts wartet auf Sie',
  emptyText: 'Fragen, Prüfungen und Freigaben erscheinen hier.',
  allTasks: 'Alle Aufgaben ansehen',
  showEach: 'Einzeln zeigen',
};
