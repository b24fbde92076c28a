/*
 * Supplies the Spanish texts of the day view, with its greetings, meetings and due tasks.
 */
import type { home as source } from '../en/home.ts';
import type { Translation } from '../message.ts';

/**
 * Evening shares "Hola" with night, although English greets them differently. In "firstTasks" the
 * number moves inside the phrase: 5 gives "las 5 primeras", feminine to agree with "tareas".
 */
export const home: Translation<typeof source> = {
  greetings: {
    night: 'Hola, {name}',
    morning: 'Buenos días, {name}',
    afternoon: 'Buenas tardes, {name}',
    evening: 'Hola, {name}',
  },
  day: 'Tu día',
  calendarFailed: 'No se muestra porque no se pudo leer: {names}',
  noMeetings: 'Hoy no hay reuniones',
  meetingsOver: 'Hoy no hay más reuniones',
  join: 'Unirse',
  startsIn: { one: 'en {count} min', other: 'en {count} min' },
  now: 'ahora',
  moreMeetings: { one: '{count} más hoy', other: '{count} más hoy' },
  tasks: { one: '{count} tarea', other: '{count} tareas' },
  firstTasks: 'las {count} primeras',
  allTasks: 'Todas las tareas',
  nothingDue: 'Hoy no vence nada',
};
