/**
 * Holds the English texts of a help guide. The two failures stay apart because the remedy differs:
 * check the connection, or simply wait a moment.
 */
export const learning = {
  title: 'Learning',
  topics: 'Topics',
  guide: 'Guide',
  ask: 'Ask the guide',
  empty: 'The guide explains Ostrel. It cannot see or change your work.',
  restart: 'Start over',
  unreachable: 'The guide cannot be reached. Check your connection and ask again.',
  failed: 'The guide could not answer. Ask again in a moment.',
} as const;
