import type { shell as source } from '../en/shell.ts';
import type { Translation } from '../message.ts';

export const shell: Translation<typeof source> = {
  navigation: 'Navigation',
  openNavigation: 'Ouvrir la navigation',
  fold: 'Replier la navigation',
  unfold: 'Déplier la navigation',
  skip: 'Aller au contenu',
  home: 'Accueil',
  pending: 'À traiter',
  tasks: 'Tâches',
  waiting: { one: '{count} élément vous attend', other: '{count} éléments vous attendent' },
  notices: 'Avis',
  memberMenu: 'Votre compte',
  settings: 'Réglages',
  organizations: 'Organisations',
  signOut: 'Se déconnecter',
  signOutFailed: 'Vous êtes déconnecté ici, mais le cloud n’a pas pu être prévenu.',
  organizationFailed: 'L’organisation n’a pas pu être ouverte. Réessayez dans un instant.',
  agentsNotSetUp: 'Les agents ne sont pas encore configurés. Tout le reste est prêt.',
  brokenView: 'Cette vue ne fonctionne plus',
  brokenViewText: 'Tout le reste continue. Le texte enregistré est conservé.',
  offline: 'Hors ligne. Vous voyez ce qui a été enregistré à {time}.',
  behind: 'La connexion est lente ou coupée. Vous voyez ce qui a été enregistré à {time}.',
  offlineUnknown: 'Hors ligne. Vous voyez ce qui a été enregistré en dernier.',
};
