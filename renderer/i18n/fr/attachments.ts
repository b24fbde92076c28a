/*
 * French messages for adding, viewing, saving and removing attached files, with a separate text
 * for each way this can fail.
 */
import type { attachments as source } from '../en/attachments.ts';
import type { Translation } from '../message.ts';

/**
 * The limits of 50 Mo and 20 files are literal text and must match the checks that lead to these
 * messages. Quotation marks belong to the templates, so {name} is passed without them.
 */
export const attachments: Translation<typeof source> = {
  attach: 'Joindre des fichiers',
  remove: 'Retirer {name}',
  adding: 'Ajout : {name}',
  save: 'Enregistrer {name}',
  saving: 'Enregistrement : {name}',
  saved: '« {name} » a été enregistré.',
  open: 'Afficher {name}',
  loading: 'Chargement de l’image',
  tooLarge: '« {name} » dépasse 50 Mo et ne peut pas être joint.',
  tooMany: 'Un commentaire accepte jusqu’à 20 fichiers.',
  addFailed: 'Les fichiers n’ont pas pu être ajoutés. Réessayez.',
  saveFailed: '« {name} » n’a pas pu être enregistré. Réessayez.',
  showFailed: 'L’image n’a pas pu être chargée. Réessayez.',
  changed:
    'Un fichier a changé depuis que vous l’avez choisi, ou n’est plus lisible. Retirez-le et choisissez-le à nouveau.',
};
