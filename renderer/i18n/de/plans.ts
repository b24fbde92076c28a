/*
 * Supplies the German wording for running chats and tasks on the user's own AI subscription. The
 * texts follow its life on one computer: downloading the provider's program, installing it,
 * signing in, using it, nearing its limit and removing it. states describes where that stands and
 * actions labels the steps that lead on. Trouble is split by moment: failures belongs to
 * downloading and signing in, run to an answer already asked for, and reconnect to a chat or task
 * whose subscription is not ready. The object contains text alone and takes its shape from the
 * English module's type.
 */
import type { plans as source } from '../en/plans.ts';
import type { Translation } from '../message.ts';

/**
 * Keys with hyphens need quotes and are identifiers, so they stay untranslated. The label of
 * 'cancel-download' is "Pausieren", in line with states.paused, resume and the promise in
 * failures.download that a download goes on where it stopped. run.signedOut and run.toolMissing
 * spell out the path to „KI-Abos“ and must follow a change of title. A name is joined by a hyphen,
 * as in "Ihr {name}-Abo". In limit.resets the sentence already has "am" and "Uhr", so a date and a
 * bare 14:30 fit, whereas "heute" or "14:30 Uhr" would read wrongly.
 */
export const plans: Translation<typeof source> = {
  title: 'KI-Abos',
  text: 'Nutzen Sie Ihr eigenes Abo für Chats und Aufgaben. Ostrel lädt das Programm des Anbieters herunter, und Sie melden sich dort an. Die Anmeldung bleibt auf diesem Computer und wird für niemanden sonst verwendet.',
  brief: 'Eigenes Abo nutzen',
  briefText:
    'Chats und Aufgaben können über Ihr eigenes Abo laufen. Sie können das auch später in den Einstellungen einrichten.',
  failed: 'Ihre Abos konnten nicht gelesen werden.',
  offline: 'Abos lassen sich einrichten, sobald Sie wieder online sind.',
  ready: 'Bereit',
  progress: 'Fortschritt des Downloads',
  names: {
    'claude-code': 'Claude',
    codex: 'ChatGPT',
  },
  states: {
    notOffered: 'Ihre Organisation bietet dieses Abo nicht an.',
    unsupported: 'Dieses Abo lässt sich auf diesem Computer nicht nutzen.',
    missing: 'Braucht einen Download von {size}.',
    paused: 'Der Download ist pausiert.',
    downloading: 'Das Programm wird heruntergeladen.',
    installing: 'Das Programm wird geprüft und installiert.',
    signedOut: 'Installiert. Melden Sie sich an, um Ihr Abo zu nutzen.',
    signingIn: 'Schließen Sie die Anmeldung im Browser ab.',
    signedIn: 'Angemeldet. Wählen Sie die Modelle in einem Chat oder einer Aufgabe.',
    apiKey: 'Mit einem API-Schlüssel angemeldet: Die Nutzung wird über ihn abgerechnet, nicht über ein Abo.',
  },
  actions: {
    download: 'Herunterladen',
    resume: 'Fortsetzen',
    'cancel-download': 'Pausieren',
    'sign-in': 'Anmelden',
    'sign-in-device': 'Mit Code anmelden',
    'use-code': 'Stattdessen Code verwenden',
    'open-sign-in-page': 'Anmeldeseite öffnen',
    'cancel-sign-in': 'Anmeldung abbrechen',
    'sign-out': 'Abmelden',
  },
  code: {
    device: 'Geben Sie diesen Code auf der Seite ein:',
    label: 'Code von der Anmeldeseite',
    send: 'Anmeldung abschließen',
    invalid: 'Fügen Sie den ganzen Code so ein, wie die Seite ihn zeigt.',
  },
  removal: {
    action: 'Entfernen',
    title: 'Das Programm für {name} entfernen?',
    text: 'Chats und Aufgaben mit diesem Abo laufen auf diesem Computer erst wieder nach einem neuen Download. Ihre Chats und Ihre Anmeldung bleiben erhalten.',
    inUse:
      'Das Programm ließ sich nicht entfernen. Falls ein Chat oder eine Aufgabe es nutzt, versuchen Sie es danach erneut.',
  },
  failures: {
    download:
      'Der Download ist abgebrochen. Prüfen Sie die Verbindung und laden Sie erneut herunter; es geht an derselben Stelle weiter.',
    integrity: 'Die Datei ist nicht die erwartete und wird nicht verwendet. Laden Sie sie erneut herunter.',
    signature:
      'Die Signatur des Anbieters ließ sich nicht bestätigen, daher wurde das Programm gelöscht. Laden Sie es erneut herunter.',
    'disk-space': 'Es ist nicht genug Speicherplatz frei. Schaffen Sie Platz und laden Sie erneut herunter.',
    timeout: 'Die Anmeldung wurde nicht rechtzeitig abgeschlossen. Melden Sie sich erneut an.',
    failed: 'Die Anmeldung hat nicht geklappt. Versuchen Sie es erneut.',
    'shell-missing': 'Dieses Abo braucht Git für Windows. Installieren Sie es und melden Sie sich erneut an.',
    network: 'Der Anbieter war nicht erreichbar. Prüfen Sie die Verbindung und melden Sie sich erneut an.',
    'cpu-unsupported': 'Das Programm läuft nicht auf dem Prozessor dieses Computers.',
    'port-busy':
      'Ein anderes Programm blockiert die Anmeldung. Schließen Sie es oder melden Sie sich mit einem Code an.',
    browser: 'Ihr Browser ließ sich nicht öffnen. Versuchen Sie es erneut.',
    refused: 'Das hat nicht geklappt. Versuchen Sie es erneut.',
  },
  reconnect: {
    title: 'Ihr {name}-Abo verbinden',
    needed: {
      chat: 'Ein Chat läuft über dieses Abo, das auf diesem Computer nicht bereit ist.',
      task: 'Eine Aufgabe läuft über dieses Abo, das auf diesem Computer nicht bereit ist.',
    },
    ready: {
      chat: 'Das Abo ist bereit. Senden Sie Ihre Nachricht erneut.',
      task: 'Das Abo ist bereit. Starten Sie die Aufgabe erneut.',
    },
    notNow: 'Nicht jetzt',
    withdrawn: 'Ihre Organisation bietet das {name}-Abo nicht mehr an. Verwenden Sie ein anderes Modell.',
  },
  run: {
    limit: 'Das Nutzungslimit Ihres Abos ist erreicht. Versuchen Sie es erneut, sobald es zurückgesetzt ist.',
    signedOut: 'Melden Sie sich unter Einstellungen › KI-Abos erneut bei Ihrem Abo an.',
    toolMissing: 'Laden Sie das Programm Ihres Abos unter Einstellungen › KI-Abos erneut herunter.',
    shellMissing: 'Dieses Abo braucht Git für Windows. Installieren Sie es und versuchen Sie es erneut.',
    unavailable: 'Der Anbieter Ihres Abos ist vorübergehend nicht verfügbar. Versuchen Sie es erneut.',
    stalled:
      'Das Programm Ihres Abos hat nicht mehr reagiert, daher wurde diese Antwort beendet. Versuchen Sie es erneut.',
    stopped: 'Das Programm Ihres Abos wurde unerwartet beendet. Versuchen Sie es erneut.',
    conversationMissing:
      'Das Programm Ihres Abos hat diese Unterhaltung nicht gefunden. Versuchen Sie es erneut.',
    toolsNotReady:
      'Die Werkzeuge von Ostrel waren nicht bereit, daher hat dieser unbeaufsichtigte Lauf nicht begonnen. Versuchen Sie es gleich erneut.',
    notSaved:
      'Diese Antwort ließ sich auf diesem Computer nicht speichern. Prüfen Sie den freien Speicherplatz und versuchen Sie es erneut.',
  },
  limit: {
    'five-hour': 'Ihr {name}-Abo nähert sich seinem Fünf-Stunden-Limit.',
    weekly: 'Ihr {name}-Abo nähert sich seinem Wochenlimit.',
    general: 'Ihr {name}-Abo nähert sich seinem Limit.',
    used: '{percent} % sind verbraucht.',
    resets: 'Es wird am {day} um {time} Uhr zurückgesetzt.',
  },
};
