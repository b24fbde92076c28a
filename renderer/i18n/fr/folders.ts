/*
 * Provides the French wording for tying a shared project folder to a place on this computer and
 * for keeping it usable afterwards. The groups cover linking, recovering a folder that has moved
 * or become inaccessible, warning before work is handed to somebody who lacks the folder, and
 * reporting on cloud copies. Problem texts are keyed by a condition, so calling code can go from a
 * result to its title and explanation by property lookup. The object holds no state and no
 * functions, and its shape is checked through a type built from the English module.
 */
import type { folders as source } from '../en/folders.ts';
import type { Translation } from '../message.ts';

/**
 * The conditions missing, permission_denied and unavailable occur under both recovery and
 * refusals, but with different wording: recovery speaks of a known folder by {name} and gives a
 * title plus advice, while refusals answers a choice in one sentence. Keep the underscores in
 * these keys, since the English object fixes their spelling. Placeholder names vary by message:
 * linking.title takes {name}, linking.found takes {folder}, lastPlace takes {path} and the copy
 * texts take {project}. With a count of 12, recovery.checked gives "12 dossiers examinés". The
 * text in settings.wholeText starts with "Jusqu’à cette taille", so it needs a size displayed next
 * to it.
 */
export const folders: Translation<typeof source> = {
  notHere: '« {name} » n’est pas sur cet ordinateur',
  notHereText: 'Liez le dossier partagé pour voir ses fichiers et y faire travailler les agents.',
  link: 'Lier le dossier',
  useSynced: 'Utiliser mon dossier synchronisé',
  searchAgain: 'Relancer la recherche',
  linking: {
    title: 'Lier « {name} »',
    searching: 'Recherche dans vos dossiers synchronisés et là où vos collègues le rangent…',
    found: '« {folder} » a été trouvé sur cet ordinateur.',
    stepsRun:
      'Une fois le dossier lié, les tâches que des collègues confient à votre agent s’exécutent d’elles-mêmes sur cet ordinateur.',
    notFound: 'Il n’a pas été trouvé automatiquement. Choisissez le dossier, ou un dossier qui le contient.',
    notInChosen:
      'Le dossier choisi ne contient pas le dossier partagé de ce projet. Sa synchronisation est peut-être en cours.',
    cloudCopy:
      'Si vous ne synchronisez pas ce dossier, connectez SharePoint ou Google Drive dans les réglages. Ostrel en gardera une copie pour vous.',
    use: 'Utiliser ce dossier',
    choose: 'Choisir un dossier…',
    done: '« {name} » est lié.',
  },
  recovery: {
    missing: {
      title: '« {name} » a été déplacé ou renommé',
      text: 'Branchez son lecteur, ou indiquez où il se trouve maintenant.',
    },
    permission_denied: {
      title: 'Ostrel n’a pas le droit d’ouvrir « {name} »',
      text: 'Autorisez l’accès au dossier, puis relancez la recherche.',
    },
    unavailable: {
      title: '« {name} » est inaccessible',
      text: 'Vérifiez son lecteur ou la connexion réseau, puis relancez la recherche.',
    },
    searching: 'Recherche sur cet ordinateur…',
    checked: {
      one: '{count} dossier examiné',
      other: '{count} dossiers examinés',
    },
    lastPlace: 'Il se trouvait dans {path}.',
    find: 'Trouver le dossier',
    permissions: 'Ouvrir les réglages système',
    found: '« {name} » a été retrouvé.',
  },
  send: {
    title: 'Le nouveau responsable n’a pas encore « {name} »',
    text: 'L’agent de la tâche travaille dans ce dossier. Partagez-le avec cette personne dans votre espace en ligne pour que la tâche puisse s’exécuter sur son ordinateur.',
    action: 'Envoyer quand même',
  },
  refusals: {
    missing: 'Ce n’est pas le dossier partagé de ce projet, ou sa synchronisation n’est pas terminée.',
    permission_denied:
      'Ostrel ne peut pas lire ce dossier ni y écrire. Autorisez l’accès ou choisissez-en un autre.',
    invalid_marker: 'Ce dossier appartient à un autre projet ou à une autre organisation.',
    unavailable: 'Ce dossier ne peut pas être utilisé pour le moment.',
    conflict: 'Ce dossier est déjà utilisé ici, ou quelque chose vient de changer. Réessayez.',
  },
  copy: {
    notice: 'Des fichiers de « {project} » demandent votre attention.',
    show: 'Voir les fichiers',
    title: 'Votre copie de « {project} »',
    setAside: {
      title: 'D’une copie antérieure',
      text: 'Les fichiers de ce dossier ne sont plus synchronisés. Copiez dans le projet ce dont vous avez encore besoin, puis supprimez le dossier.',
    },
    sideBySide: {
      title: 'Modifiés ici et dans le cloud',
      text: 'Rien n’a été écrasé. Vos versions portent désormais ces noms.',
    },
    notSent: {
      title: 'Supprimés seulement sur cet ordinateur',
      text: 'Ils sont toujours dans le cloud. Si vous les supprimez là-bas, ils disparaissent pour tout le monde.',
    },
    noNewFolders:
      'Ostrel ne peut pas créer de dossiers dans Google Drive. Les fichiers d’un nouveau dossier, mémoire du projet comprise, restent sur cet ordinateur tant que ce dossier n’y existe pas.',
    failed: {
      title: 'Non synchronisés',
      text: 'Ostrel réessaie à quelques minutes d’intervalle.',
    },
  },
  settings: {
    title: 'Copies du cloud',
    text: 'Ostrel garde sa propre copie des dossiers de projet que cet ordinateur ne synchronise pas.',
    whole: 'Télécharger les projets en entier',
    wholeText:
      'Jusqu’à cette taille. Les fichiers des projets plus grands sont téléchargés quand vous les ouvrez.',
    never: 'Jamais',
    space: 'Espace pour toutes les copies',
    spaceText: 'Au-delà, les plus anciens fichiers inchangés restent seulement dans le cloud.',
  },
};
