/*
 * Supplies the German wording for tying a project's shared folder to a place on this computer and
 * keeping that tie working. The linking texts cover the first search and the choice by hand,
 * recovery covers a linked folder that has moved, is locked or cannot be reached, and send warns
 * before a task goes to somebody who lacks the folder. The copy and settings groups speak of the
 * app's own copies of cloud folders, used where the computer does not synchronise them itself. As
 * with the other German texts, the object holds data only.
 */
import type { folders as source } from '../en/folders.ts';
import type { Translation } from '../message.ts';

/**
 * The keys missing, permission_denied and unavailable occur twice with different meanings:
 * recovery describes a folder already linked, refusals one that was just chosen. Under recovery
 * and copy, title and text belong together, since the text often has only a pronoun: "wo er jetzt
 * liegt" relies on a masculine noun, der Ordner, and "Sie liegen noch in der Cloud" on the deleted
 * files. Both forms of recovery.checked are the same because Ordner has no separate plural: 1
 * gives "1 Ordner geprüft", 4 gives "4 Ordner geprüft". notHere repeats the sentence in files.ts,
 * so reword both together.
 */
export const folders: Translation<typeof source> = {
  notHere: '„{name}“ ist nicht auf diesem Computer',
  notHereText:
    'Verknüpfen Sie den geteilten Ordner, um seine Dateien zu sehen und Agenten darin arbeiten zu lassen.',
  link: 'Ordner verknüpfen',
  useSynced: 'Meinen synchronisierten Ordner verwenden',
  searchAgain: 'Erneut suchen',
  linking: {
    title: '„{name}“ verknüpfen',
    searching:
      'Suche in Ihren synchronisierten Laufwerken und dort, wo ihn die anderen im Projekt haben\u00A0…',
    found: '„{folder}“ wurde auf diesem Computer gefunden.',
    stepsRun:
      'Ist er verknüpft, laufen Aufgaben, die andere Ihrem Agenten geben, auf diesem Computer von selbst.',
    notFound: 'Er wurde nicht von selbst gefunden. Wählen Sie den Ordner oder einen, der ihn enthält.',
    notInChosen:
      'Der gewählte Ordner enthält den geteilten Ordner dieses Projekts nicht. Vielleicht wird er noch synchronisiert.',
    cloudCopy:
      'Wenn Sie diesen Ordner nicht synchronisieren, verbinden Sie SharePoint oder Google Drive in den Einstellungen. Ostrel speichert dann eine Kopie für Sie.',
    use: 'Diesen Ordner verwenden',
    choose: 'Ordner wählen\u00A0…',
    done: '„{name}“ ist verknüpft.',
  },
  recovery: {
    missing: {
      title: '„{name}“ wurde verschoben oder umbenannt',
      text: 'Schließen Sie sein Laufwerk an oder zeigen Sie, wo er jetzt liegt.',
    },
    permission_denied: {
      title: 'Ostrel darf „{name}“ nicht öffnen',
      text: 'Erlauben Sie den Zugriff auf den Ordner und suchen Sie dann erneut.',
    },
    unavailable: {
      title: '„{name}“ ist nicht erreichbar',
      text: 'Prüfen Sie Laufwerk oder Netzwerkverbindung und suchen Sie dann erneut.',
    },
    searching: 'Dieser Computer wird durchsucht\u00A0…',
    checked: {
      one: '{count} Ordner geprüft',
      other: '{count} Ordner geprüft',
    },
    lastPlace: 'Zuletzt lag er unter {path}.',
    find: 'Ordner finden',
    permissions: 'Systemeinstellungen öffnen',
    found: '„{name}“ wurde wiedergefunden.',
  },
  send: {
    title: 'Die Person, die neu zuständig ist, hat „{name}“ noch nicht',
    text: 'Der Agent der Aufgabe arbeitet in diesem Ordner. Geben Sie ihn in Ihrem Laufwerk für diese Person frei, damit die Aufgabe auf deren Computer laufen kann.',
    action: 'Trotzdem senden',
  },
  refusals: {
    missing:
      'Das ist nicht der geteilte Ordner dieses Projekts, oder er ist noch nicht fertig synchronisiert.',
    permission_denied:
      'Ostrel kann diesen Ordner nicht lesen und beschreiben. Erlauben Sie den Zugriff oder wählen Sie einen anderen.',
    invalid_marker: 'Dieser Ordner gehört zu einem anderen Projekt oder einer anderen Organisation.',
    unavailable: 'Dieser Ordner lässt sich gerade nicht verwenden.',
    conflict:
      'Dieser Ordner wird hier schon verwendet, oder es hat sich gerade etwas geändert. Versuchen Sie es erneut.',
  },
  copy: {
    notice: 'Einige Dateien von „{project}“ brauchen Ihre Aufmerksamkeit.',
    show: 'Dateien zeigen',
    title: 'Ihre Kopie von „{project}“',
    setAside: {
      title: 'Aus einer früheren Kopie',
      text: 'Die Dateien in diesem Ordner werden nicht mehr synchronisiert. Kopieren Sie in das Projekt, was Sie noch brauchen, und löschen Sie dann den Ordner.',
    },
    sideBySide: {
      title: 'Hier und in der Cloud geändert',
      text: 'Nichts wurde überschrieben. Ihre Fassungen heißen jetzt so.',
    },
    notSent: {
      title: 'Nur auf diesem Computer gelöscht',
      text: 'Sie liegen noch in der Cloud. Löschen Sie sie dort, um sie für alle zu entfernen.',
    },
    noNewFolders:
      'Ostrel kann in Google Drive keine Ordner anlegen. Dateien in einem neuen Ordner, auch das Gedächtnis des Projekts, bleiben auf diesem Computer, bis es den Ordner dort gibt.',
    failed: {
      title: 'Nicht synchronisiert',
      text: 'Ostrel versucht es alle paar Minuten erneut.',
    },
  },
  settings: {
    title: 'Cloud-Kopien',
    text: 'Ostrel speichert eine eigene Kopie der Projektordner, die dieser Computer nicht synchronisiert.',
    whole: 'Projekte ganz herunterladen',
    wholeText: 'Bis zu dieser Größe. Dateien größerer Projekte werden beim Öffnen heruntergeladen.',
    never: 'Nie',
    space: 'Platz für alle Kopien',
    spaceText: 'Darüber bleiben die ältesten unveränderten Dateien nur in der Cloud.',
  },
};
