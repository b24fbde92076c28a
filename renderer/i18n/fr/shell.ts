/*
 * Supplies the French wording for the frame around the views: navigation, account menu,
 * organization switching, and the notices about a lost connection, stale data and unreadable
 * items. The English texts are imported as a type alone, so they cost nothing at run time and
 * merely fix which keys must exist. On loading, the French catalogue passes through
 * withFrenchSpaces, so what is shown may differ in spacing from what is typed here.
 */
import type { shell as source } from '../en/shell.ts';
import type { Translation } from '../message.ts';

/**
 * Messages with `one` and `other` are chosen by `count` under French plural rules, where 0 also
 * takes `one`: 0 gives "0 élément vous attend", 2 gives "2 éléments vous attendent". A form that
 * is not listed, such as `many` for 1,000,000 in recent locale data, falls back to `other`. The
 * `…Unknown` texts exist beside those with `{time}` because a place without a value would stay on
 * screen as the literal "{time}". The 30 seconds in `recovering` are plain text and do not follow
 * any setting.
 */
export const shell: Translation<typeof source> = {
  navigation: 'Navigation',
  openNavigation: 'Ouvrir la navigation',
  fold: 'Replier la navigation',
  unfold: 'Déplier la navigation',
  navigationWidth: 'Largeur de la navigation',
  skip: 'Aller au contenu',
  home: 'Accueil',
  pending: 'À traiter',
  tasks: 'Tâches',
  waiting: { one: '{count} élément vous attend', other: '{count} éléments vous attendent' },
  notices: 'Messages',
  memberMenu: 'Votre compte',
  settings: 'Réglages',
  organizations: 'Organisations',
  signOut: 'Se déconnecter',
  signingOut: 'Déconnexion en cours',
  openingOrganization: 'Ouverture : {name}',
  organizationFailed: 'L’organisation n’a pas pu être ouverte. Réessayez dans un instant.',
  brokenView: 'Cette vue ne fonctionne plus',
  brokenViewText: 'Tout le reste fonctionne encore. Ce qui a été enregistré est en sécurité.',
  offline: 'Hors ligne. Dernière mise à jour : {time}.',
  behind: 'La connexion est lente ou coupée. Dernière mise à jour : {time}.',
  behindUnknown: 'La connexion est lente ou coupée. Vous voyez les dernières données enregistrées.',
  arriving:
    'Ostrel récupère l’état le plus récent. En attendant, vous voyez les dernières données enregistrées.',
  offlineUnknown: 'Hors ligne. Vous voyez les dernières données enregistrées.',
  proxyRefuses:
    'Le proxy de votre réseau refuse la connexion à Ostrel. Votre support informatique peut l’autoriser ou configurer les identifiants du proxy sur cet ordinateur.',
  cut: {
    one: 'Cette liste ne peut pas afficher {count} autre élément.',
    other: 'Cette liste ne peut pas afficher {count} autres éléments.',
  },
  unreadable: {
    one: '{count} élément est illisible et manque ici. Les autres sont complets.',
    other: '{count} éléments sont illisibles et manquent ici. Les autres sont complets.',
  },
  unreadableAutomations: {
    one: '{count} de vos automatisations est illisible. Si elle attend votre approbation, rien ne la demande ici.',
    other:
      '{count} de vos automatisations sont illisibles. Si elles attendent votre approbation, rien ne la demande ici.',
  },
  refresh: 'Actualiser',
  refreshed: 'Tout est à jour.',
  refreshFailed: 'Le service d’Ostrel est injoignable. Vérifiez votre connexion.',
  recovering: 'Renouvellement de votre connexion. Votre action attend jusqu’à 30 secondes.',
  cancelRecovery: 'Annuler l’attente',
};
