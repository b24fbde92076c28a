/**
 * English texts for durations and a message's file limit; minutes 2 and seconds 5 read “2 min 5
 * s”.
 */
export const chats = {
  durationSeconds: '{seconds} s',
  durationLessThanSecond: 'less than 1 s',
  durationMinutesSeconds: '{minutes} min {seconds} s',
  tooManyWorkspaceFiles: 'A message can name at most 64 files.',
} as const;
