/*
 * Supplies the German wording for the start page: a greeting, today's meetings and the tasks due.
 */
import type { home as source } from '../en/home.ts';
import type { Translation } from '../message.ts';

/**
 * The night greeting is "Hallo" because "Gute Nacht" is a farewell. "weiterer" and "weitere" agree
 * with the masculine Termin, while "Min." stays the same for 1 and 5.
 */
export const home: Translation<typeof source> = {
  greetings: {
    night: 'Hallo, {name}',
    morning: 'Guten Morgen, {name}',
    afternoon: 'Guten Tag, {name}',
    evening: 'Guten Abend, {name}',
  },
  day: 'Ihr Tag',
  calendarFailed: 'Nicht gezeigt, weil nicht lesbar: {names}',
  noMeetings: 'Heute keine Termine',
  meetingsOver: 'Heute keine weiteren Termine',
  join: 'Teilnehmen',
  startsIn: { one: 'in {count} Min.', other: 'in {count} Min.' },
  now: 'jetzt',
  moreMeetings: { one: 'heute noch {count} weiterer', other: 'heute noch {count} weitere' },
  tasks: { one: '{count} Aufgabe', other: '{count} Aufgaben' },
  firstTasks: 'die ersten {count}',
  allTasks: 'Alle Aufgaben',
  nothingDue: 'Heute ist nichts fällig',
};
