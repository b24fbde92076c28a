/*
 * Supplies the Spanish texts of an introduction that is walked through in steps. Most pages pair a
 * title with a sentence under the same key plus "Text", so the two should be changed together. The
 * closing entries tell users where earlier work has gone and which items became private.
 */
import type { brief as source } from '../en/brief.ts';
import type { Translation } from '../message.ts';

/**
 * "Te damos la bienvenida" avoids a greeting that would have to agree with the reader's gender.
 * "first" is worded as a request in the user's own voice, unlike the texts around it. "dayText"
 * names yellow as the colour of waiting things, so it depends on how the window marks them.
 */
export const brief: Translation<typeof source> = {
  news: 'Novedades',
  step: 'Paso {step} de {steps}',
  skip: 'Omitir',
  next: 'Siguiente',
  start: 'Empezar a trabajar',
  preview: 'Vista previa',
  welcome: 'Bienvenida',
  hello: 'Te damos la bienvenida a Ostrel',
  helloText: 'Planifica el trabajo con tus compañeros y deja partes en manos de agentes.',
  look: 'Hazlo tuyo',
  lookText: 'Cada paleta trae su propio lugar. Puedes cambiarlo todo más tarde en los ajustes.',
  day: 'Tu día de un vistazo',
  dayText: 'Inicio muestra tus reuniones y lo que vence. Lo que te espera está marcado en amarillo.',
  map: 'El mapa de un proyecto',
  mapText: 'Mira cada flujo de trabajo de un proyecto fase a fase, y lo que lo alimenta.',
  monitor: 'Todo en un tablero',
  monitorText: 'El monitor muestra dónde está cada elemento, quién lo tiene y cuál te necesita.',
  itemChat: 'Un chat para cada elemento',
  itemChatText:
    'Abre un elemento y habla de él. El agente conoce sus tareas y te avisa cuando una te necesita.',
  roles: 'Cada persona tiene un rol',
  rolesText: 'El rol en un proyecto decide quién lo cambia todo, quién trabaja en tareas y quién solo mira.',
  runners: 'Tú decides qué se ejecuta aquí',
  runnersText: 'Una automatización que alguien configura para tu ordenador espera a que la apruebes.',
  first: 'Escribe mi resumen del día',
  moved: 'Dónde está ahora tu trabajo',
  movedText: 'Lo que tenías antes de los proyectos se ha repartido en estos.',
  unshared: '«{name}» ahora es privado. Ya no participan: {people}.',
};
