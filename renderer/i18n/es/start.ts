/*
 * Spanish text for the startup screen, covering normal opening, a slow first start and a failure.
 * On failure, failedText carries the way out: quit from the icon and open again.
 */
import type { start as source } from '../en/start.ts';
import type { Translation } from '../message.ts';

export const start: Translation<typeof source> = {
  title: 'Preparándolo todo',
  text: 'Se están abriendo tus proyectos y chats.',
  slow: 'Tus proyectos y chats aún se están abriendo. La primera vez tarda un poco más.',
  failed: 'Ostrel no pudo iniciarse',
  failedText:
    'Sal de Ostrel desde su icono junto al reloj y vuelve a abrirlo. Tu trabajo está a salvo en este ordenador.',
};
