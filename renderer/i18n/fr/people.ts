/*
 * Holds the French text for managing who belongs to a project, which role they have and who takes
 * over their work when they go. The strings follow that course: finding and adding people,
 * describing roles, then confirming a removal or departure and naming a successor. Some entries
 * are fragments that the caller must combine with another label or a name, so they cannot be
 * judged as complete sentences on their own.
 */
import type { people as source } from '../en/people.ts';
import type { Translation } from '../message.ts';

/**
 * The groups roles and may share the same four keys, so a role's name and its explanation are
 * found with one value; a role added to one needs an entry in the other. The question entry turns
 * an action label into a confirmation: inserting the text of leave gives "Quitter le projet ?", so
 * labels used there must not end in punctuation. Both forms of everythingTo end on the preposition
 * à and need a person to follow them. The text in makeViewer spells out lecteur, which has to stay
 * in step with roles.viewer. Credit messages come in two versions, one with {name} and one
 * addressing the user.
 */
export const people: Translation<typeof source> = {
  title: 'Collaborateurs',
  add: 'Ajouter des personnes',
  as: 'Avec le rôle',
  search: 'Rechercher par nom',
  moreFound: {
    one: '{count} autre personne ; saisissez un nom.',
    other: '{count} autres personnes ; saisissez un nom.',
  },
  more: 'Il y a d’autres personnes ; saisissez un nom.',
  nobodyFound: 'Personne d’autre n’a été trouvé.',
  onlyMembers:
    'Seuls les membres de l’organisation {organization} apparaissent. Un administrateur invite les autres dans l’application web d’Ostrel.',
  searchFailed: 'La recherche de personnes n’a pas abouti. Vérifiez votre connexion.',
  added: '{name} fait maintenant partie du projet.',
  name: 'Nom',
  role: 'Rôle',
  roleOf: 'Rôle : {name}',
  roles: { manager: 'Gestionnaire', editor: 'Éditeur', collaborator: 'Collaborateur', viewer: 'Lecteur' },
  may: {
    manager: 'Peut tout faire, y compris changer les personnes et les réglages.',
    editor: 'Peut modifier toutes les tâches et les confier à d’autres.',
    collaborator: 'Peut ajouter des tâches et travailler sur les siennes.',
    viewer: 'Peut tout voir et ne rien modifier.',
  },
  you: 'vous',
  folder: 'Dossier',
  linked: 'Lié le {day}',
  notLinked: 'Non lié',
  remove: 'Retirer',
  removeOne: 'Retirer {name}',
  makeViewer: 'Passer {name} en lecteur',
  leave: 'Quitter le projet',
  leaveNow: 'Quitter',
  question: '{action} ?',
  private: 'Il n’y a que vous ici',
  privateText: 'Ce projet est privé. Choisissez-en un autre pour voir qui y travaille.',
  nothingToHandOver: 'Dans ce projet, {name} n’a aucune tâche, évaluation ou automatisation à transmettre.',
  nothingOfYours:
    'Aucune tâche, évaluation ou automatisation ne dépend de vous. Un membre du projet peut vous ajouter à nouveau.',
  noSuccessor:
    'Personne d’autre ne peut encore reprendre le travail. Ajoutez d’abord quelqu’un qui peut travailler sur des tâches.',
  everythingTo: {
    one: '{count} élément est à reprendre. Il sera confié à',
    other: '{count} éléments sont à reprendre. Ils seront confiés à',
  },
  counts: 'En cours : {open}. Terminé : {finished}.',
  creditPasses: 'Sur le travail terminé, le nom du nouveau responsable remplacera alors {name}.',
  yourCreditPasses: 'Sur le travail terminé, le nom du nouveau responsable remplacera alors le vôtre.',
  successor: 'Qui prend la suite',
  successorFor: 'Qui prend la suite pour « {title} »',
  automation: 'Automatisation',
};
