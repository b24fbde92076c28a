/*
 * European Portuguese texts for a guide that explains the app but cannot see or change the user's
 * work; a lost connection and a failed answer are worded apart.
 */
import type { learning as source } from '../en/learning.ts';
import type { Translation } from '../message.ts';

export const learning: Translation<typeof source> = {
  title: 'Aprender',
  topics: 'Temas',
  guide: 'Guia',
  ask: 'Perguntar ao guia',
  empty: 'O guia explica o Ostrel. Não pode ver nem alterar o seu trabalho.',
  restart: 'Recomeçar',
  unreachable: 'Não é possível contactar o guia. Verifique a ligação e pergunte de novo.',
  failed: 'O guia não conseguiu responder. Pergunte de novo daqui a pouco.',
};
