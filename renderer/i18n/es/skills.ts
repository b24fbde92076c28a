/*
 * Gives the Spanish wording for skills from start to finish: creating or importing one, searching
 * the computer for them, editing and publishing their files, and picking one to use. The largest
 * group, refusals, explains why a skill was not accepted and in most entries says what the user
 * can do about it. The object is pure data; its type is taken from the English module, so the same
 * keys lead to the same kind of message in both languages. Some messages are fixed, while others
 * have a slot such as {title} or {path} that must be filled before display.
 */
import type { skills as source } from '../en/skills.ts';
import type { Translation } from '../message.ts';

/**
 * Limits are written into the sentences and not passed in: 500 files and folders, 25 MB, 64
 * characters for a name, 64 KB for the header, 1024 characters for the description and 64 metadata
 * pairs. Changing a limit in the check therefore means changing its text as well. The naming rule
 * is spread over form.nameNote, zipName, folderName and nameInvalid, which must keep agreeing.
 * Templates bring their own quotation marks, so {path} goes in bare: notes.txt gives «notes.txt».
 * Use secret when the file is known and secretName when it cannot be named.
 */
export const skills: Translation<typeof source> = {
  new: 'Nueva habilidad',
  import: 'Importar una carpeta o un archivo ZIP…',
  imported: '«{title}» está en tu Biblioteca',
  importedUnseen: 'La habilidad está en tu Biblioteca',
  importFailed: 'No se ha importado la habilidad',
  importing: 'Importando la habilidad…',
  chooseAgain: 'Elegir de nuevo',
  deleteText: 'Los agentes ya no podrán usarla, tampoco los de las personas con quienes la has compartido.',
  form: {
    name: 'Nombre',
    nameNote: 'Minúsculas, cifras y guiones, como lista-precios',
    nameTaken: 'Ya tienes una habilidad con este nombre. Otro nombre se distingue mejor.',
    description: '¿Cuándo debe usarla un agente?',
    instructions: 'Instrucciones',
  },
  find: {
    open: 'Buscar habilidades en este ordenador…',
    title: 'Habilidades en este ordenador',
    none: 'No se han encontrado habilidades',
    noneText: 'Una habilidad es una carpeta con un archivo llamado SKILL.md.',
    failed: 'La búsqueda no ha funcionado',
    truncated: 'No se ha buscado en todo. Elige una carpeta más pequeña para ver el resto.',
    choose: 'Buscar en una carpeta…',
    add: 'Añadir',
    added: 'Añadida',
  },
  editor: {
    files: 'Archivos',
    loadFailed: 'No se pudieron cargar los archivos de la habilidad',
    notText: 'Este archivo es demasiado grande para mostrarlo o no es texto.',
    readOnly: 'Puedes leer esta habilidad. Para cambiarla, haz tu propia copia.',
    publish: 'Publicar este archivo',
    published: 'Publicado. Los agentes la usarán a partir del próximo mensaje.',
    unpublished: 'Aún sin publicar',
    discard: 'Descartar los cambios',
    discardTitle: '¿Descartar tus cambios en {path}?',
    discardText: 'El archivo vuelve a su texto publicado.',
    overtaken:
      'Este archivo ha cambiado en otro lugar mientras escribías. Su versión más reciente está abajo; al publicar, tu texto la sustituye.',
    newer: 'Versión más reciente',
    findings: 'Para corregir antes de publicar',
  },
  picker: {
    button: 'Usar una habilidad',
    none: 'Aún no tienes habilidades. Añádelas en la Biblioteca.',
    unavailable: 'Tus habilidades no están disponibles ahora.',
  },
  refusals: {
    tooLarge:
      'Esta habilidad es demasiado grande. Puede contener hasta 500 archivos y carpetas y 25 MB en total.',
    zipLayout:
      'El archivo ZIP debe contener una sola carpeta, con su mismo nombre y con los archivos de la habilidad.',
    zipUnreadable:
      'Este archivo ZIP está dañado o no se puede importar en este formato. Descomprímelo y elige la carpeta.',
    zipName:
      'Ponle al archivo ZIP el nombre de la habilidad: minúsculas, cifras y guiones simples, hasta 64 caracteres, terminado en .zip.',
    linkedFolder:
      'Esta carpeta o archivo ZIP se ha elegido a través de un enlace. Elígelo en su ubicación real.',
    readFailed:
      'Los archivos de la habilidad están incompletos o han cambiado durante la lectura. Inténtalo de nuevo.',
    invalid: 'No es un paquete de habilidad válido.',
    selection: 'Elige un archivo .zip o una carpeta de habilidad.',
    searchAgain: 'Vuelve a buscar habilidades antes de añadir esta.',
    noSkillFile: 'La habilidad necesita un archivo llamado SKILL.md en su nivel superior.',
    textEncoding:
      'Guarda SKILL.md como texto UTF-8 sin marca de orden de bytes y con saltos de línea normales.',
    headerInvalid:
      'SKILL.md debe empezar con un encabezado YAML válido entre dos líneas «---», de hasta 64 KB y sin alias.',
    folderName:
      'Nombra la carpeta de la habilidad con minúsculas, cifras y guiones simples, hasta 64 caracteres.',
    instructionsMissing: 'SKILL.md no tiene instrucciones. Escríbelas debajo del encabezado.',
    nameInvalid:
      '«name» en SKILL.md debe ser el nombre de la carpeta de la habilidad: minúsculas, cifras y guiones simples.',
    descriptionTooLong: 'Acorta «description» en SKILL.md a 1024 caracteres.',
    fieldEmpty: 'Un campo del encabezado de SKILL.md está vacío. Rellénalo.',
    unsupportedField:
      'El encabezado de SKILL.md solo puede contener name, description, license, compatibility y metadata.',
    metadataInvalid: '«metadata» en SKILL.md admite hasta 64 pares de nombre y texto.',
    uploadFailed:
      'La habilidad subida no ha superado la comprobación del servicio de Ostrel. Inténtalo de nuevo.',
    secretName:
      'Un archivo de esta habilidad parece contener una contraseña o clave. Quítala e inténtalo de nuevo.',
    secret: '«{path}» parece contener una contraseña o clave. Quítala e inténtalo de nuevo.',
    fileName: 'Cambia el nombre de «{path}»: no funciona en todos los ordenadores.',
    nameClash:
      'Cambia el nombre de «{path}»: otro archivo o carpeta se llama igual, salvo por las mayúsculas.',
    linkedFile: '«{path}» es un enlace o un archivo especial. Sustitúyelo por un archivo normal.',
    archive: '«{path}» es un archivo comprimido. Descomprímelo o quítalo.',
    program: '«{path}» es un programa. Una habilidad puede contener scripts, pero no programas.',
    credentialFile: '«{path}» es un archivo de contraseñas o claves. Quítalo.',
    officeInvalid: 'El documento de Office «{path}» está dañado. Sustitúyelo o quítalo.',
    officeTooLarge: 'El documento de Office «{path}» es demasiado grande.',
    officeProgram: 'El documento de Office «{path}» lleva un programa incrustado. Quita el programa.',
    officeArchive: 'El documento de Office «{path}» lleva un archivo comprimido incrustado. Quítalo.',
  },
};
