/**
 * Holds the English texts shown while the app opens: a first message, one for a long wait, and one
 * for failure.
 */
export const start = {
  title: 'Getting things ready',
  text: 'Your projects and chats are being opened.',
  slow: 'Still opening your projects and chats. The first time takes a little longer.',
  failed: 'Ostrel could not start',
  failedText:
    'Quit Ostrel from its icon beside the clock, then open it again. Your work is safe on this computer.',
} as const;
