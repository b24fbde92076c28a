/**
 * Holds the English texts for updating the app. The steps run from looking through fetching and
 * ready to installing, while "stuck" covers a failed download and points to the browser as the
 * other way. The faults are keyed by the action that failed, so "installer" is about opening the
 * browser, not installing.
 */
export const updates = {
  required: 'Ostrel needs an update',
  progress: 'Progress of the update',
  steps: {
    looking: 'Checking for the newer version.',
    fetching: 'The newer version is being downloaded. Your work is safe.',
    ready: 'The newer version is here. Installing it takes a moment, then Ostrel starts again.',
    installing: 'The newer version is being installed. Ostrel starts again by itself.',
    stuck: 'The newer version could not be downloaded. Try again, or download it in your browser.',
  },
  install: 'Install and restart',
  fetchYourself: 'Download in your browser',
  look: 'Check for updates',
  downloading: 'Downloading the update…',
  newest: 'You have the newest version.',
  ready: 'A newer version is ready.',
  faults: {
    install: 'The update could not be installed. Try again.',
    installer: 'Your browser could not be opened. Try again.',
    look: 'Ostrel could not check for updates.',
    download: 'The newer version could not be downloaded.',
  },
} as const;
