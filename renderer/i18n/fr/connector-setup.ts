/*
 * Supplies the French text for an administrator setting up a connector to an OData service. The
 * wording follows a fixed path: enter address and credentials, read the service, choose data sets,
 * test one, then save a draft that an administrator still has to activate. Two other paths work on
 * an existing connector: updating its data sets, which takes effect at once for the members, and
 * setting shared credentials, which are stored after a successful test. The failures group
 * explains what stopped a step, and many of its texts say what to try next.
 */
import type { connectorSetup as source } from '../en/connector-setup.ts';
import type { Translation } from '../message.ts';

/**
 * The groups tools and toolsText use the same keys, query and per_data_set, so one choice selects
 * both the label and its explanation. In tooMany the limit arrives as {most}, but in
 * too_many_tools the 128 is literal and must be edited by hand. With 3 of 12 data sets selected,
 * chosen reads "Choisis : 3 sur 12". The header and address rules are spelled out in headerFault
 * and address_invalid, so they must match the checks. Keep shared_login_save_failed apart from
 * test_failed: in the first the test succeeded and just the saving did not.
 */
export const connectorSetup: Translation<typeof source> = {
  title: 'Connecteurs sur les ordinateurs des membres',
  text: 'Pour les services accessibles seulement depuis le réseau de votre organisation. Seuls les administrateurs voient ceci.',
  add: 'Configurer un service OData',
  serviceText:
    'Cet ordinateur lit ce que propose le service. Les identifiants servent à cela et à un test, et ne sont pas enregistrés.',
  address: 'Adresse du service',
  loginKind: 'Type d’identifiants',
  kinds: {
    windows: 'Compte Windows',
    basic: 'Nom d’utilisateur et mot de passe',
    bearer: 'Jeton porteur',
    api_key: 'Clé d’API',
    none: 'Sans identifiants',
  },
  header: 'En-tête qui porte la clé',
  headerFault: 'Utilisez « api-key » ou un nom commençant par « x- ».',
  read: 'Lire le service',
  dataSets: 'Jeux de données',
  dataText: 'Choisissez les jeux de données que les agents peuvent lire. Ils ne peuvent rien y modifier.',
  noDataSets: 'Ce service n’a aucun jeu de données lisible par les agents.',
  chooseAll: 'Tout choisir',
  chooseNone: 'Ne rien choisir',
  noneFound: 'Aucun jeu de données ne porte ce nom.',
  more: 'Il y en a d’autres. Utilisez la recherche.',
  chosen: 'Choisis : {chosen} sur {offered}',
  tooMany: 'Choisissez-en {most} au plus.',
  skipped: 'Fonctions et jeux de données impossibles à proposer : {count}',
  testWith: 'Tester avec',
  test: 'Tester et continuer',
  tested: 'Le test a réussi. Enregistrements lus dans {name} : {rows}',
  name: 'Nom du connecteur',
  nameTaken: 'Un autre connecteur porte ce nom.',
  description: 'Description',
  descriptionNote: 'Facultatif. Elle indique aux membres et aux agents à quoi sert le connecteur.',
  tools: {
    query: 'Interroger et exporter',
    per_data_set: 'Un par jeu de données',
  },
  toolsText: {
    query:
      'Les agents peuvent compter, interroger et exporter tous les jeux choisis. Vous pourrez modifier ce choix.',
    per_data_set:
      'Chaque jeu peut être autorisé séparément. Il n’y a pas d’export, et le choix ne peut pas être modifié ici.',
  },
  propose: 'Enregistrer comme brouillon',
  proposed:
    '{name} est enregistré comme brouillon. Les membres pourront l’utiliser dès qu’un administrateur l’aura activé dans l’application web d’Ostrel.',
  leaveTitle: 'Quitter la configuration ?',
  leaveText: 'Vos saisies et vos choix ne sont pas conservés.',
  leave: 'Quitter',
  updateTitle: 'Jeux de données : {name}',
  updateText:
    'Votre choix remplace aussitôt l’actuel, pour tous les membres. Jeux de données choisis : {count}',
  update: 'Mettre à jour',
  updated: '{name} est mis à jour pour tous les membres.',
  sharedLogin: 'Identifiants partagés',
  sharedTitle: 'Identifiants partagés pour {name}',
  sharedText:
    'L’ordinateur de chaque membre utilisera ces identifiants, et ceux que les membres ont saisis seront supprimés. Ils ne sont enregistrés que si le test réussit.',
  testAndSave: 'Tester et enregistrer',
  sharedSaved: 'Tous les membres utilisent désormais les identifiants partagés pour {name}.',
  failures: {
    address_invalid:
      'Saisissez l’adresse complète, avec https:// ou http://, sans identifiants, « ? » ni « # ».',
    address_not_allowed:
      'Cette adresse n’est pas autorisée. Les connecteurs ne joignent pas cet ordinateur lui-même et n’utilisent http:// que sur un réseau privé.',
    address_not_found:
      'Aucun serveur ne porte ce nom. Vérifiez l’adresse et votre connexion au réseau de l’organisation.',
    certificate_untrusted:
      'Cet ordinateur ne fait pas confiance au certificat du service. Contactez son responsable.',
    definition_refused:
      'Impossible d’en faire un connecteur. Vérifiez le nom et les jeux de données choisis.',
    basic_requires_https:
      'Le nom et le mot de passe ne sont envoyés qu’à une adresse en https://. Rien n’a été envoyé.',
    too_many_tools:
      'Un outil par jeu de données n’est possible que jusqu’à 128. Choisissez-en moins, ou l’autre type d’outils.',
    login_rejected: 'Le service n’a pas accepté ces identifiants.',
    not_odata: 'Il n’y a pas de service OData à cette adresse.',
    not_permitted: 'Seul un administrateur de cette organisation peut le faire.',
    proposal_failed: 'Le service d’Ostrel n’a pas pu le faire. Réessayez.',
    setup_expired: 'Cette configuration a pris fin. Relisez le service.',
    test_failed: 'Le service n’a pas renvoyé d’enregistrements. Testez avec un autre jeu de données.',
    test_required: 'Testez d’abord un jeu de données.',
    too_large:
      'Le service décrit plus qu’Ostrel ne peut lire. Utilisez un service avec moins de jeux de données.',
    unexpected_status:
      'Le service a donné une réponse inattendue, par exemple une redirection. Vérifiez l’adresse.',
    unreachable: 'Le service ne répond pas. Vérifiez votre connexion au réseau de l’organisation.',
    update_conflict: 'Quelqu’un a modifié le connecteur entre-temps. Réessayez.',
    update_unsupported: 'Les jeux de données de ce connecteur ne peuvent pas être modifiés ici.',
    shared_login_conflict: 'Le connecteur a changé entre-temps. Fermez puis rouvrez cette fenêtre.',
    shared_login_load_failed: 'Impossible de charger le connecteur. Réessayez.',
    shared_login_save_failed: 'Le test a réussi, mais les identifiants n’ont pas été enregistrés. Réessayez.',
    shared_login_unsupported: 'Ce connecteur ne peut pas avoir d’identifiants partagés.',
  },
};
