export const updates = {
  required: 'Ostrel needs an update',
  progress: 'Progress of the update',
  steps: {
    looking: 'The newer version is being looked for.',
    fetching: 'The newer version is on its way. Your work is safe.',
    ready: 'The newer version is here. Installing it takes a moment, then Ostrel starts again.',
    installing: 'The newer version is being installed. Ostrel starts again by itself.',
    stuck: 'The newer version could not be fetched. Try again, or fetch it in your browser.',
  },
  install: 'Install and restart',
  fetchYourself: 'Fetch it in the browser',
  look: 'Look for updates',
  downloading: 'Fetching the update…',
  newest: 'You have the newest version.',
  ready: 'A newer version is ready.',
  faults: {
    install: 'The update could not be installed. Try again.',
    installer: 'Your browser could not be opened. Try again.',
    look: 'Ostrel could not look for updates.',
    download: 'The newer version could not be fetched.',
  },
} as const;
