/*
 * Supplies the Spanish texts for adding, saving and viewing attached files, each with its own
 * failure message. The English object serves only as the type to follow.
 */
import type { attachments as source } from '../en/attachments.ts';
import type { Translation } from '../message.ts';

/**
 * The limits of 50 MB and 20 files are written into the sentences instead of being placeholders,
 * so they must be edited by hand if the limits change.
 */
export const attachments: Translation<typeof source> = {
  attach: 'Adjuntar archivos',
  remove: 'Quitar {name}',
  adding: 'Añadiendo {name}',
  save: 'Guardar {name}',
  saving: 'Guardando {name}',
  saved: 'Se ha guardado «{name}».',
  open: 'Ver {name}',
  loading: 'Cargando la imagen',
  tooLarge: '«{name}» ocupa más de 50 MB y no se puede adjuntar.',
  tooMany: 'Un comentario admite hasta 20 archivos.',
  addFailed: 'No se han podido añadir los archivos. Inténtalo de nuevo.',
  saveFailed: 'No se ha podido guardar «{name}». Inténtalo de nuevo.',
  showFailed: 'No se ha podido cargar la imagen. Inténtalo de nuevo.',
  changed: 'Un archivo ha cambiado desde que lo elegiste o ya no se puede leer. Quítalo y vuelve a elegirlo.',
};
