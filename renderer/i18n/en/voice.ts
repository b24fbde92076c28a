/**
 * Holds the English texts for dictation and for the speech model it depends on. Dictation has its
 * own progress texts and faults, and the model has states for a download that is running, checked,
 * tried out, paused or ready. A model failure names its cause, so "runtime" means the files
 * arrived but could not be loaded, which another download might not cure. The {size} value must
 * bring its own unit, because the sentence adds none. The key "disk-space" is quoted because a
 * hyphen cannot stand in a bare property name.
 */
export const voice = {
  title: 'Speech',
  about:
    'Dictation, meetings and attached recordings are written down on this computer. No audio leaves it for that.',
  dictation: {
    start: 'Dictate',
    finish: 'Finish dictation',
    discard: 'Discard dictation',
    listening: 'Listening',
    transcribing: 'Writing down what you said',
    waiting: 'Waiting for another transcription to finish',
    faults: {
      denied: 'Allow Ostrel to use the microphone in the system settings.',
      noMicrophone: 'No microphone could be opened. Check that one is connected.',
      unavailable: 'Speech recognition could not be started on this computer.',
      nothingHeard: 'No words were heard. Try again closer to the microphone.',
      failed: 'What you said could not be turned into text. Try again.',
    },
  },
  model: {
    name: 'Speech model',
    missing: 'The speech model is not on this computer yet. It is a download of {size}.',
    states: {
      downloading: 'The speech model is being downloaded.',
      verifying: 'The download is being checked.',
      loading: 'The speech model is being tried out.',
      paused: 'The download of the speech model is paused.',
      ready: 'The speech model is ready.',
    },
    failures: {
      download: 'The speech model could not be downloaded. Check your connection and try again.',
      integrity: 'The download was damaged, so it is not used. Try again.',
      'disk-space': 'There is not enough space for the speech model. Free some and try again.',
      unconfigured: 'This version of Ostrel has nowhere to download the speech model from.',
      runtime: 'The speech model is here, but speech recognition could not load it.',
    },
    unknown: 'The state of the speech model could not be read.',
    download: 'Download',
    resume: 'Resume',
    pause: 'Pause',
    remove: 'Remove',
    removeTitle: 'Remove the speech model?',
    removeText:
      'Nothing can be dictated or transcribed until it is downloaded again. Ostrel does that by itself at its next start.',
    notRemoved: 'The speech model could not be removed. If a transcription is running, try again afterwards.',
  },
} as const;
