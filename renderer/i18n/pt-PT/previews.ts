/*
 * Holds the Portuguese wording for looking at a file inside the app and editing its text. Each way
 * of not getting at a file has a title and a text of its own, while none has one title and five
 * alternative reasons below it. The rest covers embedded content, sheets, pages, zooming, and
 * saving when the file has changed in the meantime.
 */
import type { previews as source } from '../en/previews.ts';
import type { Translation } from '../message.ts';

/**
 * The full stop in stale comes after {reason}, so the reason must arrive without one: "O ficheiro
 * não foi encontrado" gives "O ficheiro não foi encontrado. Era assim da última vez." That is also
 * how the titles here are written, while the texts below them end with a stop. notOpened quotes
 * the label «Mostrar na pasta», and the two have to read alike. "Aplicação" is spelled out because
 * terms.test.ts refuses "app" in Portuguese.
 */
export const previews: Translation<typeof source> = {
  content: 'Conteúdo do ficheiro',
  reload: 'Voltar a carregar',
  stale: '{reason}. Era assim da última vez.',
  frontMatter: 'Sobre este ficheiro',
  empty: 'Este ficheiro está vazio',
  truncated: 'Só é mostrada uma parte. Abra o ficheiro noutra aplicação para ver tudo.',
  notOpened:
    'Não foi possível abrir o ficheiro noutra aplicação. Programas e scripts nunca são abertos; tente «Mostrar na pasta».',
  embeddedOmitted: '(conteúdo incorporado, não mostrado)',
  embeddedTruncated: '(apenas parte da tabela)',
  sheets: 'Folhas',
  row: 'Linha',
  sheetEmpty: 'Esta folha está vazia',
  sheetLeftOut: 'Esta folha não cabe na pré-visualização',
  missing: {
    title: 'O ficheiro não foi encontrado',
    text: 'Foi movido ou eliminado, ou não está neste computador.',
  },
  notDownloaded: {
    title: 'Não foi possível transferir o ficheiro',
    text: 'Está apenas na nuvem. Verifique a ligação e tente de novo.',
  },
  refused: {
    title: 'Este ficheiro não pode ser aberto aqui',
    text: 'Está fora da pasta deste trabalho ou noutro computador, ou é demasiado grande.',
  },
  failed: {
    title: 'Não foi possível ler o ficheiro',
    text: 'Pode estar a ser alterado agora, ou o Ostrel não tem permissão para o ler.',
  },
  none: {
    title: 'Sem pré-visualização para este ficheiro',
    office: 'Os ficheiros Word e PowerPoint abrem no respetivo programa.',
    otherKind: 'O Ostrel não tem visualizador para este tipo.',
    tooLarge: 'É demasiado grande para mostrar aqui.',
    unreadable: 'Está danificado ou guardado de uma forma que não pode ser mostrada aqui.',
    page: 'A página está vazia, é demasiado grande ou não acabou de carregar.',
  },
  page: {
    enter: 'Entrar no documento; Escape para voltar',
    incomplete: 'Algo a que esta página se refere está em falta ou foi bloqueado.',
    media: 'Não é possível reproduzir um vídeo ou som desta página.',
    unresponsive: 'A página não responde. Pode esperar ou fechá-la.',
    crashed: 'A pré-visualização deixou de funcionar',
  },
  zoom: {
    level: 'Zoom',
    in: 'Ampliar',
    out: 'Reduzir',
    fit: 'Ajustar',
    actual: 'Tamanho real',
    pan: 'Arrastar para deslocar',
  },
  edit: {
    start: 'Editar',
    text: 'Texto do ficheiro',
    saved: '«{name}» foi guardado.',
    failed: 'Não foi possível guardar o ficheiro. O seu texto continua aqui.',
    conflict: 'O ficheiro mudou desde que começou. Guardar substitui essa alteração pelo seu texto.',
    tooLong: 'O texto é demasiado longo para guardar aqui.',
    overwrite: 'Substituir pelo meu texto',
    discardTitle: 'Descartar as alterações?',
    discardText: 'O ficheiro fica como está.',
    discard: 'Descartar',
    keep: 'Continuar a editar',
  },
};
