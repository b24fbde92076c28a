/*
 * Carries the French wording of a built-in web browser that the user and the agent share. It
 * covers tabs and navigation, who is in control of a tab, downloads awaiting permission, site
 * sign-in and failures. The driving texts describe who has control and the control texts label the
 * ways to change it, so the two groups have to stay consistent.
 */
import type { browser as source } from '../en/browser.ts';
import type { Translation } from '../message.ts';

/**
 * French uses the singular for 0 as well as 1, so the one forms must also read well with zero, as
 * in "0 onglet". In signIn.domain the doubled backslash is needed: it prints DOMAINE\nom, whereas
 * a single one before the n would turn into a line break. The status keys are written with
 * underscores where needed, as in awaiting_approval, and are lookup values, so they stay
 * untranslated. In faults, {address} opens the refused sentence but sits inside the load one, so
 * it must read well in both places.
 */
export const browser: Translation<typeof source> = {
  title: 'Navigateur',
  open: 'Ouvrir le navigateur',
  tabsCount: {
    one: '{count} onglet',
    other: '{count} onglets',
  },
  tabs: 'Onglets',
  page: 'Page web',
  newTab: 'Nouvel onglet',
  closeTab: 'Fermer l’onglet',
  asleep: 'En veille ; se recharge à l’affichage',
  back: 'Page précédente',
  forward: 'Page suivante',
  reload: 'Actualiser',
  address: 'Adresse',
  addressHint: 'Saisissez une adresse web',
  clear: 'Effacer les données des sites…',
  empty: {
    title: 'Aucune page ouverte',
    text: 'Saisissez une adresse ou demandez à Ostrel d’ouvrir un site.',
  },
  driving: {
    here: 'Ostrel utilise cet onglet',
    elsewhere: 'Ostrel utilise le navigateur',
    human: 'Vous avez la main ; Ostrel attend',
    stopped: 'Arrêté : Ostrel ne peut plus utiliser le navigateur pour cette réponse',
  },
  control: {
    take: 'Prendre la main',
    continue: 'Rendre la main',
    block: 'Le laisser redemander',
    stop: 'Arrêter',
    stopLabel: 'Arrêter l’accès au navigateur',
  },
  downloads: {
    title: 'Téléchargements',
    none: 'Rien n’a été téléchargé dans cette discussion.',
    waiting: {
      one: '{count} téléchargement attend votre autorisation',
      other: '{count} téléchargements attendent votre autorisation',
    },
    answer: 'Répondre dans la discussion',
    status: {
      awaiting_approval: 'Attend votre autorisation dans la discussion',
      downloading: 'Téléchargement en cours',
      completed: 'Enregistré dans cette discussion',
      failed: 'Enregistrement impossible',
      cancelled: 'Annulé',
    },
  },
  signIn: {
    title: 'Se connecter à {host}',
    text: 'Ce site demande des identifiants. Ils ne vont qu’au site ; l’agent ne les voit jamais.',
    insecure: 'La connexion n’est pas chiffrée : d’autres sur le réseau pourraient lire votre mot de passe.',
    rejected: 'Le site n’a pas accepté ces identifiants. Réessayez.',
    username: 'Nom d’utilisateur',
    domain: 'Le domaine peut être requis, comme dans DOMAINE\\nom.',
    password: 'Mot de passe',
    submit: 'Se connecter',
  },
  faults: {
    noAddress: 'Ce n’est pas une adresse web. Saisissez par exemple example.com.',
    load: 'Impossible d’ouvrir {address}. Vérifiez l’adresse et votre connexion.',
    refused:
      '{address} ne peut pas s’ouvrir ici : ce navigateur n’affiche que des sites web, rien de cet ordinateur.',
    crashed: 'Cette page a cessé de fonctionner',
    unreachable: 'Cette page n’a pas pu être chargée',
    tabLimit: 'Trop d’onglets sont ouverts. Fermez-en un d’abord.',
    unavailable:
      'Le navigateur n’est pas encore prêt. Envoyez un message dans cette discussion, puis réessayez.',
    runEnded: 'Ostrel n’attend plus. Envoyez-lui un message pour continuer.',
    show: 'Cet onglet n’a pas pu s’afficher. Fermez un onglet et réessayez.',
    general: 'Le navigateur n’a pas pu le faire. Réessayez.',
  },
};
