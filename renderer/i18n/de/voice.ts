/*
 * Supplies the German wording for speech recognition on this computer. The dictation group follows
 * a recording from listening to transcribing, with faults for what can go wrong. The model group
 * covers the download that recognition depends on: its states, failures, controls and removal. A
 * state describes progress or readiness, a failure explains why that progress ended, and unknown
 * is for when the state itself could not be read.
 */
import type { voice as source } from '../en/voice.ts';
import type { Translation } from '../message.ts';

/**
 * The key 'disk-space' needs quotes because a hyphen is not allowed in a bare property name, so
 * code reads it with brackets. In missing, {size} must include its unit: „500 MB“ gives „Der
 * Download umfasst 500 MB.“ Removal is described as temporary, since removeText says the app
 * fetches the model again at its next start; a change to that behaviour has to change this
 * sentence too. Finishing a dictation and discarding it have separate labels because discarding
 * gives up the recording.
 */
export const voice: Translation<typeof source> = {
  title: 'Spracherkennung',
  about:
    'Diktate, Besprechungen und angehängte Aufnahmen werden auf diesem Computer in Text umgewandelt. Der Ton verlässt ihn dafür nicht.',
  dictation: {
    start: 'Diktieren',
    finish: 'Diktat beenden',
    discard: 'Diktat verwerfen',
    listening: 'Hört zu',
    transcribing: 'Das Gesagte wird aufgeschrieben',
    waiting: 'Wartet auf das Ende einer anderen Transkription',
    faults: {
      denied: 'Erlauben Sie Ostrel das Mikrofon in den Systemeinstellungen.',
      noMicrophone: 'Es ließ sich kein Mikrofon öffnen. Prüfen Sie, ob eines angeschlossen ist.',
      unavailable: 'Die Spracherkennung ließ sich auf diesem Computer nicht starten.',
      nothingHeard: 'Es waren keine Wörter zu hören. Sprechen Sie näher am Mikrofon.',
      failed: 'Das Gesagte konnte nicht in Text umgewandelt werden. Versuchen Sie es erneut.',
    },
  },
  model: {
    name: 'Spracherkennungsmodell',
    missing: 'Das Spracherkennungsmodell ist noch nicht auf diesem Computer. Der Download umfasst {size}.',
    states: {
      downloading: 'Das Spracherkennungsmodell wird heruntergeladen.',
      verifying: 'Der Download wird geprüft.',
      loading: 'Das Spracherkennungsmodell wird ausprobiert.',
      paused: 'Der Download des Spracherkennungsmodells ist pausiert.',
      ready: 'Das Spracherkennungsmodell ist bereit.',
    },
    failures: {
      download:
        'Das Spracherkennungsmodell konnte nicht heruntergeladen werden. Prüfen Sie die Verbindung und versuchen Sie es erneut.',
      integrity: 'Der Download war beschädigt und wird nicht verwendet. Versuchen Sie es erneut.',
      'disk-space':
        'Für das Spracherkennungsmodell fehlt Speicherplatz. Schaffen Sie Platz und versuchen Sie es erneut.',
      unconfigured: 'Diese Version von Ostrel hat keine Quelle für das Spracherkennungsmodell.',
      runtime: 'Das Spracherkennungsmodell ist da, aber die Spracherkennung konnte es nicht laden.',
    },
    unknown: 'Der Zustand des Spracherkennungsmodells konnte nicht gelesen werden.',
    download: 'Herunterladen',
    resume: 'Fortsetzen',
    pause: 'Pausieren',
    remove: 'Entfernen',
    removeTitle: 'Spracherkennungsmodell entfernen?',
    removeText:
      'Bis es wieder heruntergeladen ist, lässt sich nichts diktieren oder transkribieren. Ostrel macht das beim nächsten Start von selbst.',
    notRemoved:
      'Das Spracherkennungsmodell konnte nicht entfernt werden. Falls eine Transkription läuft, versuchen Sie es danach erneut.',
  },
};
