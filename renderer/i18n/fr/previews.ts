/*
 * Provides the French text for showing a file inside the app, covering documents, sheets and
 * pages, along with zooming and simple editing. Where a preview cannot be given, the caller picks
 * a group by cause and shows its title with an explanation. The editing strings cover the whole
 * course from starting to saving, including the case where the file changed in the meantime. As
 * elsewhere in the French set, the English module contributes only a type.
 */
import type { previews as source } from '../en/previews.ts';
import type { Translation } from '../message.ts';

/**
 * The stale entry adds its own full stop after {reason}, so the reason must come without one: "Le
 * fichier est introuvable" gives "Le fichier est introuvable. Voici son dernier état." The titles
 * under missing, notDownloaded, refused and failed are written without final punctuation and fit
 * that slot. Unlike those groups, none has one title and several alternative explanations, so the
 * caller must choose the one that applies. The notOpened message quotes « Afficher dans le dossier
 * », which is the reveal label in the files module; keep them identical. In edit, conflict warns
 * that saving replaces the other change, and overwrite is the matching button text.
 */
export const previews: Translation<typeof source> = {
  content: 'Contenu du fichier',
  reload: 'Recharger',
  stale: '{reason}. Voici son dernier état.',
  frontMatter: 'À propos de ce fichier',
  empty: 'Ce fichier est vide',
  truncated: 'Seule une partie est affichée. Ouvrez le fichier dans une autre application pour tout voir.',
  notOpened:
    'Le fichier n’a pas pu être ouvert dans une autre application. Ostrel n’ouvre ni applications ni scripts ; essayez « Afficher dans le dossier ».',
  embeddedOmitted: '(média intégré, non affiché)',
  embeddedTruncated: '(une partie du tableau seulement)',
  sheets: 'Feuilles',
  row: 'Ligne',
  sheetEmpty: 'Cette feuille est vide',
  sheetLeftOut: 'Cette feuille ne tient pas dans l’aperçu',
  missing: {
    title: 'Le fichier est introuvable',
    text: 'Il a été déplacé ou supprimé, ou n’est pas sur cet ordinateur.',
  },
  notDownloaded: {
    title: 'Le fichier n’a pas pu être téléchargé',
    text: 'Il n’est que dans le cloud. Vérifiez votre connexion, puis réessayez.',
  },
  refused: {
    title: 'Ce fichier ne peut pas être ouvert ici',
    text: 'Il se trouve hors du dossier de ce travail ou sur un autre ordinateur, ou il est trop volumineux.',
  },
  failed: {
    title: 'Le fichier n’a pas pu être lu',
    text: 'Il est peut-être en cours de modification, ou Ostrel n’a pas le droit de le lire.',
  },
  none: {
    title: 'Pas d’aperçu pour ce fichier',
    office: 'Les fichiers Word et PowerPoint s’ouvrent dans leur propre programme.',
    otherKind: 'Ostrel n’a pas de visionneuse pour ce type.',
    tooLarge: 'Il est trop volumineux pour être affiché ici.',
    unreadable: 'Il est endommagé, ou enregistré d’une façon qui ne peut pas être affichée ici.',
    page: 'La page est vide, trop volumineuse ou n’a pas fini de se charger.',
  },
  page: {
    enter: 'Entrer dans le document ; Échap pour revenir',
    incomplete: 'Un élément auquel cette page renvoie manque ou a été bloqué.',
    media: 'Une vidéo ou un son de cette page ne peut pas être lu.',
    unresponsive: 'La page ne répond pas. Vous pouvez attendre ou la fermer.',
    crashed: 'L’aperçu a cessé de fonctionner',
  },
  zoom: {
    level: 'Zoom',
    in: 'Zoom avant',
    out: 'Zoom arrière',
    fit: 'Ajuster',
    actual: 'Taille réelle',
    pan: 'Faire glisser pour défiler',
  },
  edit: {
    start: 'Modifier',
    text: 'Texte du fichier',
    saved: '« {name} » est enregistré.',
    failed: 'Le fichier n’a pas pu être enregistré. Votre texte est toujours là.',
    conflict:
      'Le fichier a changé depuis que vous avez commencé. Enregistrer remplace ce changement par votre texte.',
    tooLong: 'Le texte est trop long pour être enregistré ici.',
    overwrite: 'Remplacer par mon texte',
    discardTitle: 'Abandonner vos modifications ?',
    discardText: 'Le fichier reste tel qu’il est.',
    discard: 'Abandonner',
    keep: 'Continuer à modifier',
  },
};
