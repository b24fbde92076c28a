/*
 * Supplies the German wording for the people in a project: finding and adding them, their roles,
 * and removing somebody or leaving. Because work may depend on the person who goes, the later
 * texts cover handing it to a successor. Variants that address the user directly stand beside
 * those that use {name}.
 */
import type { people as source } from '../en/people.ts';
import type { Translation } from '../message.ts';

/**
 * roles and may share four keys, so a role's label and its explanation must change together.
 * question adds a question mark to an action label: "Projekt verlassen" becomes "Projekt
 * verlassen?", which reads well because the label is an infinitive. everythingTo ends in "Übergabe
 * an" without a full stop, as the successor is meant to follow it. Its verb changes too: 1 takes
 * "braucht", 2 takes "brauchen".
 */
export const people: Translation<typeof source> = {
  title: 'Beteiligte',
  add: 'Personen hinzufügen',
  as: 'Hinzufügen als',
  search: 'Nach Namen suchen',
  moreFound: {
    one: '{count} weitere Person; tippen Sie einen Namen.',
    other: '{count} weitere Personen; tippen Sie einen Namen.',
  },
  more: 'Es gibt weitere Personen; tippen Sie einen Namen.',
  nobodyFound: 'Sonst wurde niemand gefunden.',
  onlyMembers:
    'Gefunden werden nur Mitglieder von {organization}. Andere lädt die Administration in der Webanwendung von Ostrel ein.',
  searchFailed: 'Personen konnten nicht gesucht werden. Prüfen Sie Ihre Verbindung.',
  added: '{name} ist jetzt dabei.',
  name: 'Name',
  role: 'Rolle',
  roleOf: 'Rolle von {name}',
  roles: { manager: 'Leitung', editor: 'Bearbeitung', collaborator: 'Mitarbeit', viewer: 'Nur ansehen' },
  may: {
    manager: 'Darf alles, auch Personen und Einstellungen ändern.',
    editor: 'Darf alle Aufgaben ändern und an andere geben.',
    collaborator: 'Darf Aufgaben hinzufügen und die eigenen bearbeiten.',
    viewer: 'Darf alles ansehen und nichts ändern.',
  },
  you: 'Sie',
  folder: 'Ordner',
  linked: 'Verknüpft am {day}',
  notLinked: 'Nicht verknüpft',
  remove: 'Entfernen',
  removeOne: '{name} entfernen',
  makeViewer: '{name} nur noch das Ansehen erlauben',
  leave: 'Projekt verlassen',
  leaveNow: 'Verlassen',
  question: '{action}?',
  private: 'Hier sind nur Sie',
  privateText: 'Dieses Projekt ist privat. Wählen Sie ein anderes, um zu sehen, wer daran arbeitet.',
  nothingToHandOver: 'Keine Aufgabe, Prüfung oder Automation dieses Projekts hängt von {name} ab.',
  nothingOfYours:
    'Keine Aufgabe, Prüfung oder Automation hängt von Ihnen ab. Wer im Projekt ist, kann Sie wieder hinzufügen.',
  noSuccessor:
    'Noch kann niemand die Arbeit übernehmen. Fügen Sie erst jemanden hinzu, der an Aufgaben arbeiten darf.',
  everythingTo: {
    one: '{count} Sache braucht jemand Neues. Übergabe an',
    other: '{count} Sachen brauchen jemand Neues. Übergabe an',
  },
  counts: 'Offen: {open}. Abgeschlossen: {finished}.',
  creditPasses: 'Bei abgeschlossener Arbeit steht danach die neue Person, nicht {name}.',
  yourCreditPasses: 'Bei abgeschlossener Arbeit steht danach die neue Person, nicht Sie.',
  successor: 'Wer übernimmt',
  successorFor: 'Wer „{title}“ übernimmt',
  automation: 'Automation',
};
