/*
 * Gives the French text for a daily start page: a greeting, today's meetings and the tasks that
 * are due. Choosing the part of the day and the plural form is left to the caller, and the object
 * merely offers an entry for each case.
 */
import type { home as source } from '../en/home.ts';
import type { Translation } from '../message.ts';

/**
 * Bonjour serves three of the four greeting keys, yet each key stays so that a lookup by time of
 * day finds an entry. The two forms of startsIn are identical on purpose of grammar, because the
 * abbreviation min does not change: 1 gives "dans 1 min" and 5 gives "dans 5 min". In contrast,
 * tasks does inflect, from "1 tâche" to "5 tâches".
 */
export const home: Translation<typeof source> = {
  greetings: {
    night: 'Bonjour, {name}',
    morning: 'Bonjour, {name}',
    afternoon: 'Bonjour, {name}',
    evening: 'Bonsoir, {name}',
  },
  day: 'Votre journée',
  calendarFailed: 'Lecture impossible : {names}',
  noMeetings: 'Aucune réunion aujourd’hui',
  meetingsOver: 'Aucune autre réunion aujourd’hui',
  join: 'Rejoindre',
  startsIn: { one: 'dans {count} min', other: 'dans {count} min' },
  now: 'maintenant',
  moreMeetings: { one: 'encore {count} aujourd’hui', other: 'encore {count} aujourd’hui' },
  tasks: { one: '{count} tâche', other: '{count} tâches' },
  firstTasks: 'les {count} premières',
  allTasks: 'Toutes les tâches',
  nothingDue: 'Aucune échéance aujourd’hui',
};
