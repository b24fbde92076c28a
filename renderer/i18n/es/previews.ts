/*
 * Holds the Spanish wording for a file preview: its general labels, the reasons a file is not
 * shown, and the messages for spreadsheets, embedded pages, zooming and editing. There is no logic
 * here, just one exported object of strings and nested groups. Both imports are type-only and are
 * erased on compilation, so the English module lends its type without being loaded by this one.
 */
import type { previews as source } from '../en/previews.ts';
import type { Translation } from '../message.ts';

/**
 * The annotation is derived from the type of the English object, so keys and nesting follow that
 * source and not this one. In stale the template adds the full stop after {reason}, so the value
 * must come without one: "Sin conexión" gives "Sin conexión. Así estaba la última vez." The groups
 * missing to failed pair one title with one text, whereas none has one title and five alternative
 * explanations to choose from. The edit.conflict text tells the user that saving replaces the
 * other change, so the save behind it must do that.
 */
export const previews: Translation<typeof source> = {
  content: 'Contenido del archivo',
  reload: 'Volver a cargar',
  stale: '{reason}. Así estaba la última vez.',
  frontMatter: 'Acerca de este archivo',
  empty: 'Este archivo está vacío',
  truncated: 'Solo se muestra una parte. Abre el archivo en otra aplicación para verlo entero.',
  notOpened:
    'No se pudo abrir el archivo en otra aplicación. Los programas y los scripts nunca se abren; prueba «Mostrar en la carpeta».',
  embeddedOmitted: '(contenido incrustado, no se muestra)',
  embeddedTruncated: '(solo una parte de la tabla)',
  sheets: 'Hojas',
  row: 'Fila',
  sheetEmpty: 'Esta hoja está vacía',
  sheetLeftOut: 'Esta hoja no cabe en la vista previa',
  missing: {
    title: 'No se ha encontrado el archivo',
    text: 'Se ha movido o eliminado, o no está en este ordenador.',
  },
  notDownloaded: {
    title: 'No se pudo descargar el archivo',
    text: 'Solo está en la nube. Comprueba tu conexión e inténtalo de nuevo.',
  },
  refused: {
    title: 'Este archivo no se puede abrir aquí',
    text: 'Está fuera de la carpeta de este trabajo o en otro ordenador, o es demasiado grande.',
  },
  failed: {
    title: 'No se pudo leer el archivo',
    text: 'Puede que esté cambiando ahora o que Ostrel no tenga permiso para leerlo.',
  },
  none: {
    title: 'No hay vista previa de este archivo',
    office: 'Los archivos de Word y PowerPoint se abren en su propio programa.',
    otherKind: 'Ostrel no tiene visor para este tipo.',
    tooLarge: 'Es demasiado grande para mostrarlo aquí.',
    unreadable: 'Está dañado o guardado de una forma que no se puede mostrar aquí.',
    page: 'La página está vacía, es demasiado grande o no ha terminado de cargarse.',
  },
  page: {
    enter: 'Entrar en el documento; Escape para volver',
    incomplete: 'Algo a lo que remite esta página falta o se ha bloqueado.',
    media: 'No se puede reproducir un vídeo o sonido de esta página.',
    unresponsive: 'La página no responde. Puedes esperar o cerrarla.',
    crashed: 'La vista previa ha dejado de funcionar',
  },
  zoom: {
    level: 'Zoom',
    in: 'Acercar',
    out: 'Alejar',
    fit: 'Ajustar',
    actual: 'Tamaño real',
    pan: 'Arrastrar para desplazar',
  },
  edit: {
    start: 'Editar',
    text: 'Texto del archivo',
    saved: '«{name}» se ha guardado.',
    failed: 'No se pudo guardar el archivo. Tu texto sigue aquí.',
    conflict: 'El archivo ha cambiado desde que empezaste. Al guardar, tu texto sustituye ese cambio.',
    tooLong: 'El texto es demasiado largo para guardarlo aquí.',
    overwrite: 'Sustituir por mi texto',
    discardTitle: '¿Descartar los cambios?',
    discardText: 'El archivo se queda como está.',
    discard: 'Descartar',
    keep: 'Seguir editando',
  },
};
