/*
 * Gives German chat durations, such as "2 min 5 s", and the message for the 64-file limit.
 */
import type { chats as source } from '../en/chats.ts';
import type { Translation } from '../message.ts';

export const chats: Translation<typeof source> = {
  durationSeconds: '{seconds} s',
  durationLessThanSecond: 'unter 1 s',
  durationMinutesSeconds: '{minutes} min {seconds} s',
  tooManyWorkspaceFiles: 'Eine Nachricht kann höchstens 64 Dateien nennen.',
};
