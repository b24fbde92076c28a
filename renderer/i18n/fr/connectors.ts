/*
 * Supplies the French wording for listing connectors, signing in to them and deciding what their
 * tools may do. It is plain data: one constant object whose nested groups follow the stages a user
 * passes through, from connection state to sign-in, stored credentials and tool permissions. The
 * English module is imported for its type alone, so the import is erased at run time and serves to
 * check this object's shape. Values such as {name} stay in the strings as literal text, and
 * whoever displays a string has to fill them in.
 */
import type { connectors as source } from '../en/connectors.ts';
import type { Translation } from '../message.ts';

/**
 * The domain hint needs its doubled backslash: 'DOMAINE\\nom' displays as DOMAINE\nom, while a
 * single one would turn \n into a line break and leave "om" on the next line. Apostrophes in the
 * text are the typographic ’, because a straight one would end the single-quoted string. The
 * actsUnasked sentence quotes « Demander », the label held in ask, so change both together. Under
 * login, local and cloud make opposite statements about where credentials are kept, so the one
 * displayed must match the actual storage place. The authorizing key has a short label in status
 * and a full instruction in remarks.
 */
export const connectors: Translation<typeof source> = {
  title: 'Connecteurs',
  text: 'Les agents accèdent aux autres systèmes de votre organisation par des connecteurs, avec votre propre compte.',
  brief: 'Connectez vos outils',
  briefText:
    'Les agents peuvent travailler avec ce que vous connectez. Vous pouvez aussi le faire plus tard dans les réglages.',
  none: 'Aucun connecteur pour l’instant',
  noneText: 'Un administrateur décide des connecteurs que vous pouvez utiliser.',
  failed: 'Impossible de charger les connecteurs',
  offline: 'Les connecteurs ont besoin d’une connexion au service d’Ostrel.',
  connect: 'Connecter',
  reconnect: 'Se reconnecter',
  changeLogin: 'Modifier les identifiants',
  openAgain: 'Rouvrir la page',
  disconnect: 'Déconnecter',
  disconnectTitle: 'Déconnecter {name} ?',
  disconnectText:
    'Les agents et les automatisations ne pourront plus utiliser votre compte tant que vous ne l’aurez pas reconnecté. Rien n’est supprimé dans ce service.',
  status: {
    available: 'Non connecté',
    authorizing: 'Connexion en cours',
    connected: 'Connecté',
    saved: 'Identifiants enregistrés',
    error: 'Connexion requise',
    unavailable: 'Indisponible',
  },
  remarks: {
    ambiguous: 'Vous avez plusieurs connexions en conflit. Demandez à un administrateur d’en retirer une.',
    pendingDisconnect: 'La connexion prendra fin quand votre organisation publiera ses modifications.',
    authorizing: 'Terminez la connexion dans votre navigateur.',
    shared: 'Utilise un compte partagé de votre organisation.',
    local: 'S’exécute sur cet ordinateur.',
    needsAdministrator: 'Un administrateur doit terminer sa configuration.',
  },
  faults: {
    forbidden: 'Votre organisation ne l’autorise plus.',
    conflict: 'Cela a changé entre-temps. Vérifiez et réessayez.',
    unknown: 'Cela n’a pas fonctionné. Réessayez.',
  },
  tools: {
    open: 'Outils',
    title: 'Outils : {name}',
    text: 'Choisissez ce que les agents peuvent faire sur cet ordinateur sans vous demander.',
    allow: 'Autoriser',
    ask: 'Demander',
    block: 'Bloquer',
    acts: 'Agit en votre nom.',
    actsUnasked:
      'Agit en votre nom. Les agents l’utilisent sans demander tant que vous n’avez pas choisi « Demander ».',
    alwaysAsks: 'Cet outil demande toujours avant de s’exécuter.',
    none: 'Aucun outil trouvé',
    more: 'Il y a d’autres outils. Utilisez la recherche.',
    failed: 'Impossible de charger les outils',
    failedText: 'Si cela se reproduit, reconnectez-vous au connecteur.',
    notSaved: 'Votre choix n’a pas été enregistré.',
  },
  signIn: {
    title: 'Connecter {name}',
    text: 'Un agent veut utiliser {name} avec votre compte. Il attend votre connexion.',
    againTitle: 'Reconnectez-vous à {name}',
    againText: 'Votre connexion à {name} a expiré. L’agent reprendra après votre reconnexion.',
    waiting: 'Terminez la connexion à {name} dans votre navigateur. Cette fenêtre se fermera d’elle-même.',
    retry: 'Aucune connexion ne fonctionne encore. Connectez-vous dans le navigateur pour continuer.',
    open: 'Se connecter',
    check: 'Vérifier',
    notNow: 'Pas maintenant',
  },
  login: {
    title: 'Vos identifiants pour {name}',
    missing: '{name} a besoin de vos propres identifiants.',
    rejected: '{name} a refusé vos identifiants enregistrés.',
    update: 'Ceci remplace vos identifiants enregistrés pour {name}.',
    local: 'Ils sont conservés chiffrés sur cet ordinateur ; les agents ne les voient jamais.',
    cloud:
      'Le service d’Ostrel les conserve pour vous. Ils ne sont pas stockés sur cet ordinateur ; les agents ne les voient jamais.',
    username: 'Nom d’utilisateur',
    domain: 'Avec son domaine : DOMAINE\\nom ou nom@domaine.',
    colon: 'Un nom d’utilisateur ne peut pas contenir de deux-points.',
    token: 'Clé ou jeton',
    notSaved:
      'Impossible d’enregistrer les identifiants sur cet ordinateur. Vérifiez que le trousseau est déverrouillé, puis réessayez.',
    sharedRejected:
      '{name} a refusé les identifiants partagés. Demandez à un administrateur de les renouveler.',
  },
};
