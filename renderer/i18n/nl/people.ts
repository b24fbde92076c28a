/*
 * Provides the Dutch texts for a project's participants: finding and adding them, their roles,
 * whether their folder is linked, and removing them or leaving oneself. Much of it concerns
 * handing over work, since tasks, reviews and automations that depend on a departing person need
 * someone else. Several texts come in pairs, one that names another person and one that addresses
 * the reader, such as creditPasses and yourCreditPasses.
 */
import type { people as source } from '../en/people.ts';
import type { Translation } from '../message.ts';

/**
 * The four keys of roles and may must match, because a role's name and its description are paired
 * by key. The question text only adds a question mark, so an action must be a phrase without
 * closing punctuation: 'Project verlaten' becomes 'Project verlaten?'. In everythingTo the number
 * changes noun, verb and pronoun: 1 gives 'Voor 1 onderdeel' with 'Het gaat naar', 3 gives 'Voor 3
 * onderdelen' with 'Ze gaan naar'. Both forms end without a period, because the name of the
 * successor completes the sentence.
 */
export const people: Translation<typeof source> = {
  title: 'Deelnemers',
  add: 'Mensen toevoegen',
  as: 'Ze doen mee als',
  search: 'Zoeken op naam',
  moreFound: {
    one: 'Nog {count} persoon; typ een naam.',
    other: 'Nog {count} personen; typ een naam.',
  },
  nobodyFound: 'Verder is niemand gevonden.',
  onlyMembers:
    'Je vindt hier alleen leden van {organization}. Anderen nodigt een beheerder uit in de webapplicatie van Ostrel.',
  searchFailed: 'Er kon niet naar mensen worden gezocht. Controleer je verbinding.',
  added: '{name} doet nu mee.',
  name: 'Naam',
  role: 'Rol',
  roleOf: 'Rol van {name}',
  roles: { manager: 'Projectbeheerder', editor: 'Bewerker', collaborator: 'Bijdrager', viewer: 'Kijker' },
  may: {
    manager: 'Mag alles, ook de mensen en de instellingen wijzigen.',
    editor: 'Mag alle taken wijzigen en aan anderen geven.',
    collaborator: 'Mag taken toevoegen en aan de eigen taken werken.',
    viewer: 'Mag alles bekijken en niets wijzigen.',
  },
  you: 'jij',
  folder: 'Map',
  linked: 'Gekoppeld op {day}',
  notLinked: 'Niet gekoppeld',
  remove: 'Verwijderen',
  removeOne: '{name} verwijderen',
  makeViewer: '{name} alleen laten meekijken',
  leave: 'Project verlaten',
  leaveNow: 'Verlaten',
  question: '{action}?',
  private: 'Alleen jij bent hier',
  privateText: 'Dit project is privé. Kies een ander project om te zien wie eraan werkt.',
  nothingToHandOver: 'Geen taak, beoordeling of automatisering van dit project hangt af van {name}.',
  nothingOfYours:
    'Geen taak, beoordeling of automatisering hangt van jou af. Iemand in het project kan je weer toevoegen.',
  noSuccessor: 'Nog niemand anders kan het werk overnemen. Voeg eerst iemand toe die aan taken mag werken.',
  everythingTo: {
    one: 'Voor {count} onderdeel is iemand anders nodig. Het gaat naar',
    other: 'Voor {count} onderdelen is iemand anders nodig. Ze gaan naar',
  },
  counts: 'Open: {open}. Afgerond: {finished}.',
  creditPasses: 'Bij afgerond werk staat daarna de nieuwe eigenaar, niet {name}.',
  yourCreditPasses: 'Bij afgerond werk staat daarna de nieuwe eigenaar, niet jij.',
  successor: 'Wie het overneemt',
  successorFor: 'Wie ‘{title}’ overneemt',
  automation: 'Automatisering',
};
