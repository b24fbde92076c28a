/*
 * Portuguese texts for the wait while projects and conversations open, and for a start that
 * failed.
 */
import type { start as source } from '../en/start.ts';
import type { Translation } from '../message.ts';

/**
 * failedText says "Saia do Ostrel" because terms.test.ts refuses "Feche o Ostrel".
 */
export const start: Translation<typeof source> = {
  title: 'A preparar tudo',
  text: 'Os seus projetos e conversas estão a abrir.',
  slow: 'Os seus projetos e conversas ainda estão a abrir. A primeira vez demora um pouco mais.',
  failed: 'O Ostrel não conseguiu iniciar',
  failedText:
    'Saia do Ostrel no ícone junto ao relógio e volte a abri-lo. O seu trabalho está seguro neste computador.',
};
