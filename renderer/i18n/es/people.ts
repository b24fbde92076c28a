/*
 * Supplies the Spanish texts for managing who belongs to a project and in which role. They also
 * cover removing someone or leaving, where open tasks, reviews and automations must first pass to
 * a successor. Separate sentences address the user and speak about another person.
 */
import type { people as source } from '../en/people.ts';
import type { Translation } from '../message.ts';

/**
 * "roles" and "may" use the same four keys, so a new role needs a name and an explanation.
 * "question" wraps an action label in question marks: "Salir del proyecto" becomes "¿Salir del
 * proyecto?", so such labels must read well both ways. "everythingTo" ends on "a" because the
 * successor follows it; 1 gives "1 cosa necesita otro responsable. Pasa a".
 */
export const people: Translation<typeof source> = {
  title: 'Colaboradores',
  add: 'Añadir personas',
  as: 'Se unen como',
  search: 'Buscar por nombre',
  moreFound: {
    one: '{count} persona más; escribe un nombre.',
    other: '{count} personas más; escribe un nombre.',
  },
  nobodyFound: 'No se ha encontrado a nadie más.',
  onlyMembers:
    'Solo aparecen miembros de {organization}. A los demás los invita un administrador en la aplicación web de Ostrel.',
  searchFailed: 'No se pudo buscar a nadie. Comprueba tu conexión.',
  added: '{name} ya forma parte del proyecto.',
  name: 'Nombre',
  role: 'Rol',
  roleOf: 'Rol de {name}',
  roles: { manager: 'Gestor', editor: 'Editor', collaborator: 'Colaborador', viewer: 'Lector' },
  may: {
    manager: 'Puede hacerlo todo, también cambiar las personas y los ajustes.',
    editor: 'Puede cambiar todas las tareas y asignarlas a otros.',
    collaborator: 'Puede añadir tareas y trabajar en las suyas.',
    viewer: 'Puede verlo todo y no cambiar nada.',
  },
  you: 'tú',
  folder: 'Carpeta',
  linked: 'Vinculada el {day}',
  notLinked: 'Sin vincular',
  remove: 'Quitar',
  removeOne: 'Quitar a {name}',
  makeViewer: 'Dejar a {name} como lector',
  leave: 'Salir del proyecto',
  leaveNow: 'Salir',
  question: '¿{action}?',
  private: 'Aquí solo estás tú',
  privateText: 'Este proyecto es privado. Elige otro para ver quién trabaja en él.',
  nothingToHandOver: 'Ninguna tarea, revisión o automatización de este proyecto depende de {name}.',
  nothingOfYours:
    'Ninguna tarea, revisión o automatización depende de ti. Alguien del proyecto puede volver a añadirte.',
  noSuccessor: 'Nadie más puede hacerse cargo todavía. Añade antes a alguien que pueda trabajar en tareas.',
  everythingTo: {
    one: '{count} cosa necesita otro responsable. Pasa a',
    other: '{count} cosas necesitan otro responsable. Pasan a',
  },
  counts: 'Por hacer: {open}. Terminado: {finished}.',
  creditPasses: 'El trabajo terminado nombrará entonces a su nuevo responsable, no a {name}.',
  yourCreditPasses: 'El trabajo terminado nombrará entonces a su nuevo responsable, no a ti.',
  successor: 'Quién se hace cargo',
  successorFor: 'Quién se hace cargo de «{title}»',
  automation: 'Automatización',
};
