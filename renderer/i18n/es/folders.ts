/*
 * Supplies the Spanish texts for connecting a project to its shared folder on this computer. They
 * cover the first link, found by searching or chosen by hand, and the recovery of a folder that
 * was moved, blocked or cut off. Further groups warn before a task goes to someone who lacks the
 * folder, explain why a chosen folder is refused, and describe the copy kept for folders that this
 * computer does not synchronise.
 */
import type { folders as source } from '../en/folders.ts';
import type { Translation } from '../message.ts';

/**
 * "recovery" and "refusals" share the keys "missing", "permission_denied" and "unavailable" but
 * differ in shape: the first holds a title and a text, the second one sentence, so they cannot
 * replace each other. In "copy", the three cases need different care: "setAside" files no longer
 * synchronise, "sideBySide" means both versions were kept under different names, and "notSent"
 * files are gone here but still in the cloud, where deleting them removes them for everybody.
 * "whole" sets a size limit, above which files are fetched when opened.
 */
export const folders: Translation<typeof source> = {
  notHere: '«{name}» no está en este ordenador',
  notHereText: 'Vincula la carpeta compartida para ver sus archivos y que los agentes trabajen en ella.',
  link: 'Vincular carpeta',
  useSynced: 'Usar mi carpeta sincronizada',
  searchAgain: 'Buscar de nuevo',
  linking: {
    title: 'Vincular «{name}»',
    searching: 'Buscando en tus unidades sincronizadas y donde la guardan tus compañeros…',
    found: 'Se ha encontrado «{folder}» en este ordenador.',
    stepsRun:
      'Una vez vinculada la carpeta, las tareas que tus compañeros den a tu agente se ejecutan solas en este ordenador.',
    notFound: 'No se ha encontrado automáticamente. Elige la carpeta o una que la contenga.',
    notInChosen:
      'La carpeta elegida no contiene la carpeta compartida de este proyecto. Puede que aún se esté sincronizando.',
    cloudCopy:
      'Si no sincronizas esta carpeta, conecta SharePoint o Google Drive en Ajustes. Ostrel mantendrá una copia para ti.',
    use: 'Usar esta carpeta',
    choose: 'Elegir carpeta…',
    done: '«{name}» está vinculada.',
  },
  recovery: {
    missing: {
      title: '«{name}» se ha movido o ha cambiado de nombre',
      text: 'Conecta su unidad o indica dónde está ahora.',
    },
    permission_denied: {
      title: 'Ostrel no puede abrir «{name}»',
      text: 'Permite el acceso a la carpeta y busca de nuevo.',
    },
    unavailable: {
      title: 'No se puede acceder a «{name}»',
      text: 'Comprueba su unidad o la conexión de red y busca de nuevo.',
    },
    searching: 'Buscándola en este ordenador…',
    checked: {
      one: '{count} carpeta revisada',
      other: '{count} carpetas revisadas',
    },
    lastPlace: 'Su última ubicación era {path}.',
    find: 'Buscar la carpeta',
    permissions: 'Abrir ajustes del sistema',
    found: 'Se ha vuelto a encontrar «{name}».',
  },
  send: {
    title: 'El nuevo responsable aún no tiene «{name}»',
    text: 'El agente de la tarea trabaja en esta carpeta. Compártela en tu unidad para que la tarea pueda ejecutarse en su ordenador.',
    action: 'Enviar de todos modos',
  },
  refusals: {
    missing: 'No es la carpeta compartida de este proyecto, o aún no ha terminado de sincronizarse.',
    permission_denied: 'Ostrel no puede leer ni escribir en esa carpeta. Permite el acceso o elige otra.',
    invalid_marker: 'Esa carpeta pertenece a otro proyecto u organización.',
    unavailable: 'Esa carpeta no se puede usar ahora.',
    conflict: 'Esa carpeta ya se usa aquí, o algo acaba de cambiar. Inténtalo de nuevo.',
  },
  copy: {
    notice: 'Algunos archivos de «{project}» requieren tu atención.',
    show: 'Ver archivos',
    title: 'Tu copia de «{project}»',
    setAside: {
      title: 'De una copia anterior',
      text: 'Los archivos de esta carpeta ya no se sincronizan. Copia en el proyecto lo que aún necesites y después elimina la carpeta.',
    },
    sideBySide: {
      title: 'Modificados aquí y en la nube',
      text: 'No se ha sobrescrito nada. Tus versiones tienen ahora estos nombres.',
    },
    notSent: {
      title: 'Eliminados solo en este ordenador',
      text: 'Siguen en la nube. Si los eliminas allí, desaparecen para todos.',
    },
    noNewFolders:
      'Ostrel no puede crear carpetas en Google Drive. Los archivos de una carpeta nueva, también la memoria del proyecto, se quedan en este ordenador hasta que esa carpeta exista allí.',
    failed: {
      title: 'Sin sincronizar',
      text: 'Ostrel lo reintenta cada pocos minutos.',
    },
  },
  settings: {
    title: 'Copias de la nube',
    text: 'Ostrel mantiene su propia copia de las carpetas de proyecto que este ordenador no sincroniza.',
    whole: 'Descargar proyectos completos',
    wholeText: 'Hasta este tamaño. Los archivos de los más grandes se descargan al abrirlos.',
    never: 'Nunca',
    space: 'Espacio para todas las copias',
    spaceText: 'Al superarlo, los archivos más antiguos sin cambios quedan solo en la nube.',
  },
};
