/*
 * European Portuguese texts for a day at a glance: a greeting by time of day, meetings and tasks
 * that are due.
 */
import type { home as source } from '../en/home.ts';
import type { Translation } from '../message.ts';

/**
 * Both forms of `startsIn` are equal because 'min' does not change: 1 gives 'daqui a 1 min' and 5
 * gives 'daqui a 5 min'.
 */
export const home: Translation<typeof source> = {
  greetings: {
    night: 'Olá, {name}',
    morning: 'Bom dia, {name}',
    afternoon: 'Boa tarde, {name}',
    evening: 'Boa noite, {name}',
  },
  day: 'O seu dia',
  calendarFailed: 'Não se mostra porque não pôde ser lido: {names}',
  noMeetings: 'Hoje não há reuniões',
  meetingsOver: 'Hoje não há mais reuniões',
  join: 'Participar',
  startsIn: { one: 'daqui a {count} min', other: 'daqui a {count} min' },
  now: 'agora',
  moreMeetings: { one: 'mais {count} hoje', other: 'mais {count} hoje' },
  tasks: { one: '{count} tarefa', other: '{count} tarefas' },
  firstTasks: 'as primeiras {count}',
  allTasks: 'Todas as tarefas',
  nothingDue: 'Hoje não há prazos',
};
