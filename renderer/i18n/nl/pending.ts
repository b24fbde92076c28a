/*
 * Gives the Dutch texts for the list of things that wait for the user, with a heading for each
 * group and a message for an empty list.
 */
import type { pending as source } from '../en/pending.ts';
import type { Translation } from '../message.ts';

/**
 * The title is worded the same as pending in the Dutch shell texts but is a separate string, so
 * change both to keep the navigation and this heading alike.
 */
export const pending: Translation<typeof source> = {
  title: 'Wacht op jou',
  groups: {
    questions: 'Vragen en goedkeuringen',
    reviews: 'Beoordelingen',
    failures: 'Mislukt',
    turns: 'Jouw beurt',
    declined: 'Door anderen afgewezen',
    shares: 'Met jou gedeeld',
  },
  empty: 'Er wacht niets op je',
  emptyText: 'Vragen, beoordelingen en goedkeuringen komen hier te staan.',
  allTasks: 'Alle taken bekijken',
  showEach: 'Alle tonen',
};
