/*
 * Supplies the German wording for a project's files: browsing and searching a folder, picking the
 * folder of a project, moving part of a project into a new one, and handling remembered facts. The
 * move group is the longest path. Its texts go from choosing entries through preparing, copying
 * and creating to the question of what happens to the originals. Reasons why a folder or entry
 * cannot be used are gathered in refusals, apart from the headings such as failed that say what
 * did not work. Everything is constant text, shaped by the type of the English module.
 */
import type { files as source } from '../en/files.ts';
import type { Translation } from '../message.ts';

export const files: Translation<typeof source> = {
  title: 'Dateien',
  trail: 'Wo Sie sind',
  search: 'Diesen Ordner durchsuchen',
  name: 'Name',
  changed: 'Geändert',
  size: 'Größe',
  here: '„{name}“ auf diesem Computer',
  notHere: '„{name}“ ist nicht auf diesem Computer',
  copiedFrom: 'Kopiert aus {service}',
  checked: 'Zuletzt geprüft: {time}',
  cloudOnly: 'Nur in der Cloud. Wird beim Öffnen heruntergeladen.',
  empty: 'Dieser Ordner ist leer',
  emptyText: 'Was Sie und die Agenten hier speichern, erscheint in dieser Liste.',
  truncated: 'Nur die ersten {count} Einträge werden gezeigt. Die übrigen finden Sie mit der Suche.',
  failed: 'Der Ordner konnte nicht gelesen werden',
  noMatches: 'Kein Name enthält „{query}“',
  searchFailed: 'Der Ordner konnte nicht durchsucht werden',
  searchTruncated: 'Die Suche wurde vorzeitig beendet. Es kann weitere Treffer geben.',
  openFolder: 'Ordner öffnen',
  openOutside: 'In anderer App öffnen',
  reveal: 'Im Ordner zeigen',
  copyPath: 'Pfad kopieren',
  pathCopied: 'Der Pfad ist kopiert.',
  folder: 'Ordner',
  choose: 'Ordner wählen',
  chooseOther: 'Anderen wählen',
  folderMissing: 'Wählen Sie einen Ordner für das Projekt.',
  find: 'Ordner finden',
  link: {
    text: 'Geben Sie an, welcher Ordner auf diesem Computer zum Projekt gehört.',
    ownerOnly:
      'Der Ordner ist noch nicht geteilt. Er lässt sich hier finden, sobald die Person, der er gehört, Ostrel auf ihrem Computer geöffnet hat.',
    use: '„{name}“ verwenden',
  },
  create: {
    title: 'Neues Projekt',
    action: 'Projekt erstellen',
    folderNote:
      'Die Chats und Aufgaben des Projekts arbeiten in diesem Ordner. Um mit anderen an denselben Dateien zu arbeiten, wählen Sie einen in einem gemeinsamen Laufwerk.',
  },
  move: {
    title: 'In ein neues Projekt verschieben',
    setting: 'Gibt einem Teil der Dateien, Vorlagen und Automationen ein eigenes Projekt.',
    open: 'Verschieben\u00A0…',
    action: 'Verschieben',
    text: 'Die Dateien werden zuerst kopiert; über die Originale entscheiden Sie danach. Vorlagen und Automationen verlassen dieses Projekt. Aufgaben und Chats bleiben.',
    name: 'Name des neuen Projekts',
    entries: 'Dateien und Ordner',
    withPeople: 'Die Personen dieses Projekts mit ihren Rollen hinzufügen',
    owners:
      'Die Personen, denen das Verschobene gehört, kommen ins neue Projekt und können dort bearbeiten: {names}.',
    nothing: 'In diesem Projekt gibt es noch nichts zu verschieben.',
    nothingChosen: 'Wählen Sie, was verschoben wird.',
    emptyFolder: 'Der Ordner ist leer.',
    existing: {
      one: 'Der Ordner enthält schon {count} Eintrag, der unverändert bleibt.',
      other: 'Der Ordner enthält schon {count} Einträge, die unverändert bleiben.',
    },
    clashes: {
      one: '{count} Eintrag ist schon in diesem Ordner: {names}. Nichts wird überschrieben; lassen Sie ihn weg oder wählen Sie einen anderen Ordner.',
      other:
        '{count} Einträge sind schon in diesem Ordner: {names}. Nichts wird überschrieben; lassen Sie sie weg oder wählen Sie einen anderen Ordner.',
    },
    preparing: 'Die Dateien werden durchgesehen\u00A0…',
    copying: 'Dateien werden kopiert: {copied} von {total}',
    creating: 'Das Projekt wird erstellt\u00A0…',
    cancelled: 'Das Verschieben wurde abgebrochen. Die Originale sind unverändert.',
    unanswered:
      'Das Verschieben ist nicht abgeschlossen. Die Originale sind unverändert, und ein neuer Versuch macht dort weiter, wo es aufgehört hat.',
    done: '„{name}“ ist bereit',
    originals:
      'Die Dateien sind kopiert. Die Originale liegen noch in „{name}“; Sie können sie behalten oder in den Papierkorb legen.',
    forEverybody: 'In einem synchronisierten Ordner verschwinden sie dann auch für die anderen im Projekt.',
    keep: 'Originale behalten',
    trash: 'In den Papierkorb legen',
  },
  fact: {
    saved: 'Im Gedächtnis des Projekts gespeichert',
    updated: 'Im Gedächtnis des Projekts geändert',
    forget: 'Vergessen',
    forgotten: 'Ist vergessen',
    question: 'Das vergessen?',
    text: '„{fact}“ wird für alle aus dem Gedächtnis des Projekts entfernt.',
  },
  refusals: {
    notHere:
      'Der Ordner dieses Projekts ist nicht auf diesem Computer. Verknüpfen Sie ihn auf der Seite „Dateien“.',
    noPrivateFolder:
      'Der private Ordner konnte nicht angelegt werden. Prüfen Sie den Zugriff auf Ihren Benutzerordner.',
    isPrivate:
      'Der private Ordner kann nicht der Ordner eines geteilten Projekts sein. Wählen Sie einen anderen.',
    holdsPrivate:
      'Dieser Ordner enthält Ihren privaten Ordner und kann daher keinem geteilten Projekt gehören. Wählen Sie einen anderen.',
    isCopy: 'Ostrels Kopie eines Cloud-Ordners kann kein Projektordner sein. Wählen Sie den Originalordner.',
    taken: 'Dieser Ordner gehört schon zu einem anderen Projekt. Wählen Sie einen anderen.',
    gone: 'Dieser Eintrag ist nicht mehr im Projektordner.',
    outside: 'Dieser Eintrag verweist auf einen Ort außerhalb des Projektordners.',
    program: 'Ostrel öffnet keine Apps, Skripte oder Verknüpfungen. Öffnen Sie dafür den Projektordner.',
    notDownloaded:
      'Diese Datei konnte nicht aus der Cloud heruntergeladen werden. Versuchen Sie es gleich noch einmal.',
    notOpened: 'Dieser Eintrag konnte nicht geöffnet werden.',
    notShown: 'Dieser Eintrag konnte nicht gezeigt werden.',
    pathNotCopied: 'Der Pfad konnte nicht kopiert werden.',
    unreachable: 'Der gewählte Ordner ist nicht erreichbar. Wählen Sie ihn noch einmal.',
    overlaps: 'Wählen Sie einen Ordner außerhalb des Projektordners.',
    unreadableName:
      'Der Name einer Datei oder eines Ordners enthält unlesbare Zeichen. Ändern Sie ihn und versuchen Sie es erneut.',
    tooMany: 'Dieser Ordner hat zu viele Dateien zum Verschieben.',
    clash: 'Einige Dateien gibt es im gewählten Ordner schon. Prüfen Sie ihn noch einmal.',
    notCopied:
      'Die Dateien konnten nicht kopiert werden. Nichts wurde geändert. Versuchen Sie es noch einmal.',
    changedSinceCopy:
      'Einige Originale wurden behalten, weil sie oder ihre Kopien sich seit dem Verschieben geändert haben. Vergleichen Sie die beiden Ordner.',
    notTrashed: 'Einige Originale konnten nicht in den Papierkorb gelegt werden.',
    unusable:
      'Dieser Ordner lässt sich nicht verwenden. Prüfen Sie, ob Sie darin schreiben dürfen, oder wählen Sie einen anderen.',
    unreadable: 'Prüfen Sie, ob Ostrel ihn lesen darf, und versuchen Sie es noch einmal.',
  },
};
