/*
 * Gives the Dutch texts for a view of the user's day: a greeting by part of the day, the meetings
 * and the tasks due.
 */
import type { home as source } from '../en/home.ts';
import type { Translation } from '../message.ts';

/**
 * The two forms of startsIn and of moreMeetings are equal on purpose, as this Dutch wording does
 * not change with the number: 1 gives 'over 1 min' and 5 gives 'over 5 min'. An empty day reads
 * noMeetings, whereas meetingsOver adds 'meer' for a day whose meetings have passed.
 */
export const home: Translation<typeof source> = {
  greetings: {
    night: 'Hallo, {name}',
    morning: 'Goedemorgen, {name}',
    afternoon: 'Goedemiddag, {name}',
    evening: 'Goedenavond, {name}',
  },
  day: 'Je dag',
  calendarFailed: 'Niet getoond omdat het niet kon worden gelezen: {names}',
  noMeetings: 'Vandaag geen afspraken',
  meetingsOver: 'Vandaag geen afspraken meer',
  join: 'Deelnemen',
  startsIn: { one: 'over {count} min', other: 'over {count} min' },
  now: 'nu',
  moreMeetings: { one: 'vandaag nog {count}', other: 'vandaag nog {count}' },
  tasks: { one: '{count} taak', other: '{count} taken' },
  firstTasks: 'de eerste {count}',
  allTasks: 'Alle taken',
  nothingDue: 'Vandaag hoeft er niets af',
};
