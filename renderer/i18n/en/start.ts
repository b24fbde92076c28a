export const start = {
  title: 'Getting things ready',
  text: 'Your workspace is being opened.',
  slow: 'Still opening your workspace. The first time takes a little longer.',
  failed: 'Ostrel could not start',
  failedText: 'Quit Ostrel from the tray and open it again. Your work is safe on this computer.',
} as const;
