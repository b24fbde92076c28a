/*
 * Provides the French text for a step-by-step introduction and for the notices on moved or newly
 * private projects. Most topics come as a pair, a heading under one key and its explanation under
 * the same key with Text added. The scene group holds short sample phrases of project work,
 * separate from the explanations.
 */
import type { brief as source } from '../en/brief.ts';
import type { Translation } from '../message.ts';

/**
 * With step 2 of 5, the step template reads "Étape 2 sur 5". In unshared the names follow a colon,
 * so the sentence stays correct whether {people} holds one name or a list. The dayText message
 * names yellow as the mark for waiting work, so it must follow a change of that colour.
 */
export const brief: Translation<typeof source> = {
  news: 'Nouveautés',
  step: 'Étape {step} sur {steps}',
  skip: 'Passer',
  next: 'Suivant',
  start: 'Commencer à travailler',
  preview: 'Aperçu',
  welcome: 'Bienvenue',
  hello: 'Bienvenue dans Ostrel',
  helloText: 'Planifiez le travail avec vos collègues et confiez-en des parties à des agents.',
  look: 'À votre goût',
  lookText: 'Chaque palette a son propre paysage. Vous pourrez tout changer plus tard dans les réglages.',
  day: 'Votre journée en un coup d’œil',
  dayText: 'L’accueil montre vos réunions et vos échéances. Ce qui vous attend est marqué en jaune.',
  map: 'La carte d’un projet',
  mapText: 'Voyez chaque workflow d’un projet étape par étape, et ce qui l’alimente.',
  monitor: 'Tout sur un tableau',
  monitorText: 'Le suivi montre où en est chaque élément, qui s’en occupe et lequel a besoin de vous.',
  itemChat: 'Une discussion par élément',
  itemChatText:
    'Ouvrez un élément et parlez-en. L’agent connaît ses tâches et vous prévient quand l’une a besoin de vous.',
  roles: 'Chacun a un rôle',
  rolesText:
    'Le rôle dans un projet décide qui modifie tout, qui travaille sur les tâches et qui ne fait que consulter.',
  runners: 'Vous décidez de ce qui tourne ici',
  runnersText: 'Une automatisation qu’un collègue crée pour votre ordinateur attend votre approbation.',
  first: 'Rédiger mon point du jour',
  moved: 'Où se trouve votre travail',
  movedText: 'Votre travail précédent a été réparti dans ces projets.',
  unshared: '« {name} » est désormais privé. N’y sont plus : {people}.',
  scene: {
    offer: 'Vérifier l’offre',
    invitation: 'Écrire l’invitation',
    room: 'Réserver la salle',
    draft: 'Brouillon',
    review: 'Relecture',
    ready: 'Prêt',
    question: 'Quelle date vous convient ?',
    request: 'Invite nos clients',
  },
};
