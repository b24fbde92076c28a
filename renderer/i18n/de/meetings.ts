/*
 * Supplies the German wording for recording meetings, from the start of a recording to its
 * transcript and summary. The status labels follow that course, with stuck for a recording that
 * still waits to be transcribed and failed for one that did not succeed. The refusal texts mostly
 * explain why a recording cannot begin and what to do about it. The settings group covers
 * reminders, the microphone, and how long transcripts are kept. These are constants shaped by the
 * English texts, and the words in braces are left for values such as a count or a size.
 */
import type { meetings as source } from '../en/meetings.ts';
import type { Translation } from '../message.ts';

/**
 * In missing, the key names the sound that is absent, not the one that is left: without the
 * meeting's sound there is "Nur Mikrofon", and without you there is "Ohne Ihr Mikrofon". Swapping
 * the two would tell people the reverse. refusal.broken_off differs from its neighbours, as it
 * reports a recording that had begun and ended by itself. refusal.no_video_link quotes the page
 * name in title. Statements about data must agree with each other: sound is kept while a recording
 * is stuck and deleted once the transcript is saved, and deleteAll spares summaries and recordings
 * not yet transcribed.
 */
export const meetings: Translation<typeof source> = {
  title: 'Besprechungen',
  untitled: 'Besprechung',
  empty: 'Keine aufgenommenen Besprechungen',
  emptyText: 'Nehmen Sie eine Besprechung auf, und Ostrel schreibt das Transkript und eine Zusammenfassung.',
  failed: 'Ihre Besprechungen konnten nicht geladen werden',
  unavailable: 'Aufnahmen sind nicht verfügbar. Starten Sie Ostrel neu, um es erneut zu versuchen.',
  newestOnly: 'Die neuesten {count} werden gezeigt.',
  recordNow: 'Besprechung aufnehmen',
  record: 'Aufnehmen',
  tellGuests: 'Sagen Sie den anderen, dass Sie aufnehmen.',
  name: 'Titel',
  nameNeeded: 'Geben Sie einen Titel ein.',
  rename: 'Besprechung umbenennen',
  people: {
    one: '{count} Person',
    other: '{count} Personen',
  },
  writeSummary: 'Zusammenfassen',
  openSummary: 'Zusammenfassung öffnen',
  summaryOrigin: 'Aus einer aufgenommenen Besprechung gestartet',
  summaryGone:
    'Der Chat mit der Zusammenfassung wurde nicht gefunden. Vielleicht wurde er archiviert oder gelöscht.',
  summaryFailed:
    'Die Zusammenfassung konnte nicht begonnen werden. Das Transkript bleibt; versuchen Sie es später erneut.',
  actionFailed: 'Das hat nicht geklappt. Versuchen Sie es erneut.',
  stuckText:
    'Der Ton bleibt erhalten. Das Transkribieren braucht das Spracherkennungsmodell und freien Speicherplatz.',
  noAudio: 'Es wurde kein Ton aufgenommen.',
  notTranscribed: 'Die Aufnahme konnte nicht transkribiert werden.',
  status: {
    recording: 'Aufnahme läuft',
    paused: 'Pausiert',
    stuck: 'Noch nicht transkribiert',
    transcribing: 'Wird transkribiert',
    transcribed: 'Transkript gespeichert',
    summarizing: 'Wird zusammengefasst',
    summarized: 'Zusammengefasst',
    failed: 'Fehlgeschlagen',
  },
  bar: 'Laufende Aufnahme',
  pause: 'Pausieren',
  resume: 'Fortsetzen',
  stop: 'Aufnahme beenden',
  showCard: 'Aufnahmekarte zeigen',
  signOut: {
    title: 'Aufnahme beenden und abmelden?',
    text: 'Das Aufgenommene bleibt erhalten. Die Zusammenfassung folgt, wenn Sie sich wieder anmelden.',
    action: 'Beenden und abmelden',
  },
  missing: {
    you: 'Ohne Ihr Mikrofon',
    meeting: 'Nur Mikrofon',
  },
  waiting: {
    you: 'Wartet auf das Mikrofon',
    meeting: 'Wartet auf den Computerton',
  },
  refusal: {
    already_recording: 'Eine andere Besprechung wird gerade aufgenommen. Beenden Sie diese zuerst.',
    microphone_denied: 'Erlauben Sie Ostrel das Mikrofon in den Systemeinstellungen.',
    screen_recording_denied: 'Erlauben Sie Ostrel in den Systemeinstellungen, den Computerton aufzunehmen.',
    system_audio_unsupported:
      'Dieser Computer kann nur das Mikrofon aufnehmen. Erlauben Sie es in den Systemeinstellungen.',
    transcription_model_missing: 'Laden Sie zuerst das Spracherkennungsmodell in den Einstellungen herunter.',
    no_video_link: 'Dieser Termin hat keinen Videolink. Nehmen Sie ihn unter „Besprechungen“ auf.',
    capture_failed: 'Die Aufnahme hat nicht begonnen. Prüfen Sie, ob ein Mikrofon angeschlossen ist.',
    event_not_found: 'Diesen Termin gibt es nicht mehr, oder er liegt mehr als einen Tag entfernt.',
    broken_off:
      'Die Aufnahme wurde von selbst beendet; das bisher Aufgenommene bleibt erhalten. Starten Sie eine neue, falls die Besprechung weitergeht.',
  },
  settings: {
    text: 'Besprechungen werden auf diesem Computer aufgenommen und transkribiert. Der Ton wird gelöscht, sobald das Transkript gespeichert ist.',
    reminder: 'Erinnerung',
    reminderText: 'Vor Beginn einer Besprechung',
    off: 'Aus',
    onlyWithVideoLink: 'Nur an Besprechungen mit Videolink erinnern',
    remindToTellGuests: 'Daran erinnern, die anderen auf die Aufnahme hinzuweisen',
    microphone: 'Mikrofon',
    systemMicrophone: 'Wie im System gewählt',
    keep: 'Transkripte behalten',
    keepText: 'Ältere werden gelöscht',
    storage: 'Auf diesem Computer',
    stored: {
      one: '{count} Besprechung, {size}',
      other: '{count} Besprechungen, {size}',
    },
    deleteAll: 'Alle löschen',
    deleteTitle: 'Alle Ihre Besprechungen löschen?',
    deleteText:
      'Die Transkripte lassen sich nicht zurückholen. Zusammenfassungen bleiben, ebenso noch nicht transkribierte Besprechungen.',
  },
};
