import type { voice as source } from '../en/voice.ts';
import type { Translation } from '../message.ts';

export const voice: Translation<typeof source> = {
  title: 'Spracherkennung',
  about:
    'Diktate, Besprechungen und angehängte Aufnahmen werden auf diesem Computer verschriftlicht. Dafür verlässt ihn kein Ton.',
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
    name: 'Sprachmodell',
    missing: 'Das Sprachmodell ist noch nicht auf diesem Computer. Der Download umfasst {size}.',
    states: {
      downloading: 'Das Sprachmodell wird geladen.',
      verifying: 'Der Download wird geprüft.',
      loading: 'Das Sprachmodell wird ausprobiert.',
      paused: 'Der Download des Sprachmodells ist angehalten.',
      ready: 'Das Sprachmodell ist bereit.',
    },
    failures: {
      download:
        'Das Sprachmodell konnte nicht geladen werden. Prüfen Sie die Verbindung und versuchen Sie es erneut.',
      integrity: 'Der Download war beschädigt und wird nicht verwendet. Versuchen Sie es erneut.',
      'disk-space':
        'Für das Sprachmodell fehlt Speicherplatz. Schaffen Sie Platz und versuchen Sie es erneut.',
      unconfigured: 'Diese Version von Ostrel hat keine Quelle für das Sprachmodell.',
      runtime: 'Das Sprachmodell ist da, aber die Spracherkennung konnte es nicht öffnen.',
    },
    unknown: 'Der Zustand des Sprachmodells konnte nicht gelesen werden.',
    download: 'Herunterladen',
    resume: 'Fortsetzen',
    pause: 'Anhalten',
    remove: 'Entfernen',
    removeTitle: 'Sprachmodell entfernen?',
    removeText:
      'Bis es wieder geladen ist, lässt sich nichts diktieren oder transkribieren. Ostrel lädt es beim nächsten Start von selbst.',
    notRemoved:
      'Das Sprachmodell konnte nicht entfernt werden. Falls eine Transkription läuft, versuchen Sie es danach erneut.',
  },
};
