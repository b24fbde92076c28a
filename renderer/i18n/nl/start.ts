/*
 * Dutch wording for opening the app: the usual message, a longer wait and a failed start, typed
 * after the English `start` strings.
 */
import type { start as source } from '../en/start.ts';
import type { Translation } from '../message.ts';

export const start: Translation<typeof source> = {
  title: 'Alles wordt klaargezet',
  text: 'Je projecten en chats worden geopend.',
  slow: 'Je projecten en chats worden nog geopend. De eerste keer duurt iets langer.',
  failed: 'Ostrel kon niet starten',
  failedText:
    'Sluit Ostrel af via het pictogram naast de klok en open het opnieuw. Je werk staat veilig op deze computer.',
};
