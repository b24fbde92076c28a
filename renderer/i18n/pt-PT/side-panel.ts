/*
 * Portuguese labels for resizing and closing the side panel and going back.
 */
import type { sidePanel as source } from '../en/side-panel.ts';
import type { Translation } from '../message.ts';

export const sidePanel: Translation<typeof source> = {
  enlarge: 'Ampliar',
  shrink: 'Reduzir',
  close: 'Fechar o painel',
  backTo: 'Voltar a {name}',
};
