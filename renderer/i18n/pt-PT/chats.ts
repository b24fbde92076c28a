/*
 * European Portuguese texts for durations, where 2 minutes and 5 seconds read '2 min 5 s', and for
 * a limit of 64 files.
 */
import type { chats as source } from '../en/chats.ts';
import type { Translation } from '../message.ts';

export const chats: Translation<typeof source> = {
  durationSeconds: '{seconds} s',
  durationLessThanSecond: 'menos de 1 s',
  durationMinutesSeconds: '{minutes} min {seconds} s',
  tooManyWorkspaceFiles: 'Uma mensagem pode referir no máximo 64 ficheiros.',
};
