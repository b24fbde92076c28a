/*
 * Supplies the French text for using a personal AI subscription: downloading the provider's tool,
 * signing in, running work with it and removing it. Progress is described by states, the user's
 * possible steps by actions, and problems by failures during setup or run during an answer. Each
 * of these is a lookup table keyed by a code, so the caller turns a condition into a sentence by
 * reading one property. Subscription names sit in their own table and can be inserted where a
 * message has {name}. The object is constant, and its English counterpart is imported purely as a
 * type.
 */
import type { plans as source } from '../en/plans.ts';
import type { Translation } from '../message.ts';

/**
 * Keys with a hyphen, such as 'disk-space', must stay quoted to be valid property names. The
 * action 'cancel-download' is worded as a pause, which matches states.paused and the resume label,
 * so translate it as a pause and not as an abort. Two run messages quote "Abonnements IA", the
 * value of title, and must change with it. Under reconnect, needed and ready both split into chat
 * and task because the next step differs: resend the message or restart the task. The limit texts
 * build on each other: 85 gives "85 % sont utilisés.", and resets opens with Elle, referring to
 * the limit named earlier.
 */
export const plans: Translation<typeof source> = {
  title: 'Abonnements IA',
  text: 'Utilisez votre propre abonnement pour les discussions et les tâches. Ostrel télécharge l’outil du fournisseur et vous vous y connectez. Cette connexion reste sur cet ordinateur et ne sert à personne d’autre.',
  brief: 'Utilisez votre abonnement',
  briefText:
    'Les discussions et les tâches peuvent utiliser votre propre abonnement. Vous pouvez aussi le configurer plus tard dans les réglages.',
  failed: 'Vos abonnements n’ont pas pu être lus.',
  offline: 'Vous pourrez configurer les abonnements une fois de retour en ligne.',
  ready: 'Prêt',
  progress: 'Progression du téléchargement',
  names: {
    'claude-code': 'Claude',
    codex: 'ChatGPT',
  },
  states: {
    notOffered: 'Votre organisation ne propose pas cet abonnement.',
    unsupported: 'Cet abonnement n’est pas utilisable sur cet ordinateur.',
    missing: 'Nécessite un téléchargement de {size}.',
    paused: 'Le téléchargement est en pause.',
    downloading: 'Téléchargement de l’outil en cours.',
    installing: 'Vérification et installation de l’outil en cours.',
    signedOut: 'Installé. Connectez-vous pour utiliser votre abonnement.',
    signingIn: 'Terminez la connexion dans votre navigateur.',
    signedIn: 'Connecté. Choisissez ses modèles dans une discussion ou une tâche.',
    apiKey: 'Connecté avec une clé d’API : l’usage est facturé à cette clé, pas à un abonnement.',
  },
  actions: {
    download: 'Télécharger',
    resume: 'Reprendre',
    'cancel-download': 'Mettre en pause',
    'sign-in': 'Se connecter',
    'sign-in-device': 'Se connecter avec un code',
    'use-code': 'Utiliser plutôt un code',
    'open-sign-in-page': 'Ouvrir la page de connexion',
    'cancel-sign-in': 'Annuler la connexion',
    'sign-out': 'Se déconnecter',
  },
  code: {
    device: 'Saisissez ce code sur la page :',
    label: 'Code de la page de connexion',
    send: 'Terminer la connexion',
    invalid: 'Collez le code entier tel que la page l’affiche.',
  },
  removal: {
    action: 'Supprimer',
    title: 'Supprimer l’outil pour {name} ?',
    text: 'Les discussions et les tâches de cet abonnement ne fonctionneront sur cet ordinateur qu’après un nouveau téléchargement. Vos discussions et votre connexion sont conservées.',
    inUse: 'L’outil n’a pas pu être supprimé. Si une discussion ou une tâche l’utilise, réessayez ensuite.',
  },
  failures: {
    download:
      'Le téléchargement s’est interrompu. Vérifiez votre connexion et relancez-le ; il reprendra où il s’est arrêté.',
    integrity: 'Le fichier n’est pas celui attendu et n’est pas utilisé. Téléchargez-le de nouveau.',
    signature:
      'La signature du fournisseur n’a pas pu être confirmée ; l’outil a donc été supprimé. Téléchargez-le de nouveau.',
    'disk-space': 'L’espace libre est insuffisant. Libérez de la place et relancez le téléchargement.',
    timeout: 'La connexion n’a pas été terminée à temps. Reconnectez-vous.',
    failed: 'La connexion a échoué. Réessayez.',
    'shell-missing': 'Cet abonnement nécessite Git pour Windows. Installez-le et reconnectez-vous.',
    network: 'Le fournisseur est injoignable. Vérifiez votre connexion et reconnectez-vous.',
    'cpu-unsupported': 'L’outil ne fonctionne pas sur le processeur de cet ordinateur.',
    'port-busy': 'Un autre programme bloque la connexion. Fermez-le ou connectez-vous avec un code.',
    browser: 'Votre navigateur n’a pas pu être ouvert. Réessayez.',
    refused: 'Cela n’a pas fonctionné. Réessayez.',
  },
  reconnect: {
    title: 'Connecter votre abonnement {name}',
    needed: {
      chat: 'Une discussion utilise cet abonnement, qui n’est pas prêt sur cet ordinateur.',
      task: 'Une tâche utilise cet abonnement, qui n’est pas prêt sur cet ordinateur.',
    },
    ready: {
      chat: 'L’abonnement est prêt. Renvoyez votre message.',
      task: 'L’abonnement est prêt. Relancez la tâche.',
    },
    notNow: 'Pas maintenant',
    withdrawn: 'Votre organisation ne propose plus l’abonnement {name}. Utilisez un autre modèle.',
  },
  run: {
    limit: 'La limite d’utilisation de votre abonnement est atteinte. Réessayez après sa réinitialisation.',
    signedOut: 'Reconnectez-vous à votre abonnement dans Réglages › Abonnements IA.',
    toolMissing: 'Téléchargez de nouveau l’outil de votre abonnement dans Réglages › Abonnements IA.',
    shellMissing: 'Cet abonnement nécessite Git pour Windows. Installez-le, puis réessayez.',
    unavailable: 'Le fournisseur de votre abonnement est momentanément indisponible. Réessayez.',
    stalled: 'L’outil de votre abonnement ne répondait plus ; cette réponse a donc été arrêtée. Réessayez.',
    stopped: 'L’outil de votre abonnement s’est arrêté de façon inattendue. Réessayez.',
    conversationMissing: 'L’outil de votre abonnement n’a pas trouvé cette discussion. Réessayez.',
    toolsNotReady:
      'Les outils d’Ostrel n’étaient pas prêts ; cette exécution sans surveillance n’a donc pas démarré. Réessayez dans un instant.',
    notSaved:
      'Cette réponse n’a pas pu être enregistrée sur cet ordinateur. Vérifiez l’espace libre, puis réessayez.',
  },
  limit: {
    'five-hour': 'Votre abonnement {name} approche de sa limite de cinq heures.',
    weekly: 'Votre abonnement {name} approche de sa limite hebdomadaire.',
    general: 'Votre abonnement {name} approche de sa limite.',
    used: '{percent} % sont utilisés.',
    resets: 'Elle sera réinitialisée le {day} à {time}.',
  },
};
