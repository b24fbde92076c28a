/*
 * French chat texts for durations and the file limit.
 */
import type { chats as source } from '../en/chats.ts';
import type { Translation } from '../message.ts';

/**
 * Minutes and seconds are passed separately: 65 seconds becomes "1 min 5 s".
 */
export const chats: Translation<typeof source> = {
  durationSeconds: '{seconds} s',
  durationLessThanSecond: 'moins de 1 s',
  durationMinutesSeconds: '{minutes} min {seconds} s',
  tooManyWorkspaceFiles: 'Un message peut nommer 64 fichiers au plus.',
};
