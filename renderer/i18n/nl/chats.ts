/*
 * Supplies the Dutch chat texts for durations and for the limit of 64 files in one message.
 */
import type { chats as source } from '../en/chats.ts';
import type { Translation } from '../message.ts';

/**
 * The annotation is built from the type of the English object, so the compiler checks this one
 * against it. A duration of 65 seconds, split into 1 and 5, reads '1 min 5 s'.
 */
export const chats: Translation<typeof source> = {
  durationSeconds: '{seconds} s',
  durationLessThanSecond: 'minder dan 1 s',
  durationMinutesSeconds: '{minutes} min {seconds} s',
  tooManyWorkspaceFiles: 'Een bericht kan hoogstens 64 bestanden noemen.',
};
