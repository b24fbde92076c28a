/*
 * German text for the wait while the app opens, with a slower variant that explains a longer first
 * start and a failure message that tells the reader how to quit and reopen.
 */
import type { start as source } from '../en/start.ts';
import type { Translation } from '../message.ts';

export const start: Translation<typeof source> = {
  title: 'Alles wird vorbereitet',
  text: 'Ihre Projekte und Chats werden geöffnet.',
  slow: 'Ihre Projekte und Chats werden noch geöffnet. Beim ersten Mal dauert es etwas länger.',
  failed: 'Ostrel konnte nicht starten',
  failedText:
    'Beenden Sie Ostrel über sein Symbol neben der Uhr und öffnen Sie es erneut. Ihre Arbeit ist auf diesem Computer sicher.',
};
