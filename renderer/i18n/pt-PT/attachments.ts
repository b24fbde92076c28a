/*
 * European Portuguese texts for adding, viewing, saving and removing files on a comment, with a
 * message for each action that fails.
 */
import type { attachments as source } from '../en/attachments.ts';
import type { Translation } from '../message.ts';

/**
 * The limits of 50 MB and 20 files are written into the sentences, not filled in, so they must be
 * edited here when the limits change.
 */
export const attachments: Translation<typeof source> = {
  attach: 'Anexar ficheiros',
  remove: 'Remover {name}',
  adding: 'A adicionar {name}',
  save: 'Guardar {name}',
  saving: 'A guardar {name}',
  saved: '«{name}» foi guardado.',
  open: 'Ver {name}',
  loading: 'A carregar a imagem',
  tooLarge: '«{name}» tem mais de 50 MB e não pode ser anexado.',
  tooMany: 'Um comentário aceita até 20 ficheiros.',
  addFailed: 'Não foi possível adicionar os ficheiros. Tente de novo.',
  saveFailed: 'Não foi possível guardar «{name}». Tente de novo.',
  showFailed: 'Não foi possível carregar a imagem. Tente de novo.',
  changed: 'Um ficheiro mudou desde que o escolheu, ou já não pode ser lido. Remova-o e escolha-o de novo.',
};
