import type { skills as source } from '../en/skills.ts';
import type { Translation } from '../message.ts';

export const skills: Translation<typeof source> = {
  new: 'Neue Fähigkeit',
  import: 'Ordner oder ZIP-Datei importieren…',
  imported: '„{title}“ ist in Ihrer Bibliothek',
  importedUnseen: 'Die Fähigkeit ist in Ihrer Bibliothek',
  importFailed: 'Die Fähigkeit wurde nicht importiert',
  importing: 'Fähigkeit wird importiert…',
  chooseAgain: 'Erneut auswählen',
  deleteText: 'Agenten können sie nicht mehr laden, auch nicht bei denen, mit denen Sie sie geteilt haben.',
  form: {
    name: 'Name',
    nameNote: 'Kleinbuchstaben, Ziffern und Bindestriche, etwa preis-liste',
    nameTaken:
      'Sie haben schon eine Fähigkeit mit diesem Namen. Ein anderer lässt sich leichter unterscheiden.',
    description: 'Wann soll ein Agent sie verwenden?',
    instructions: 'Anweisungen',
  },
  find: {
    open: 'Fähigkeiten auf diesem Computer suchen…',
    title: 'Fähigkeiten auf diesem Computer',
    none: 'Keine Fähigkeiten gefunden',
    noneText: 'Eine Fähigkeit ist ein Ordner mit einer Datei namens SKILL.md.',
    failed: 'Die Suche hat nicht geklappt',
    truncated: 'Es wurde nicht alles durchsucht. Wählen Sie einen kleineren Ordner, um den Rest zu sehen.',
    choose: 'Einen Ordner durchsuchen…',
    add: 'Hinzufügen',
    added: 'Hinzugefügt',
  },
  editor: {
    files: 'Dateien',
    loadFailed: 'Die Dateien der Fähigkeit konnten nicht geladen werden',
    notText: 'Diese Datei ist zu groß für die Anzeige oder kein Text.',
    readOnly: 'Sie können diese Fähigkeit lesen. Um sie zu ändern, legen Sie eine eigene Kopie an.',
    publish: 'Diese Datei veröffentlichen',
    published: 'Veröffentlicht. Agenten verwenden sie ab der nächsten Nachricht.',
    unpublished: 'Noch nicht veröffentlicht',
    discard: 'Änderungen verwerfen',
    discardTitle: 'Ihre Änderungen an {path} verwerfen?',
    discardText: 'Die Datei erhält wieder ihren veröffentlichten Text.',
    overtaken:
      'Diese Datei wurde anderswo geändert, während Sie geschrieben haben. Die neuere Fassung steht unten; beim Veröffentlichen wird sie durch Ihren Text ersetzt.',
    newer: 'Neuere Fassung',
    findings: 'Vor dem Veröffentlichen zu beheben',
  },
  picker: {
    button: 'Eine Fähigkeit verwenden',
    none: 'Sie haben noch keine Fähigkeiten. Fügen Sie in der Bibliothek welche hinzu.',
    unavailable: 'Ihre Fähigkeiten sind gerade nicht verfügbar.',
  },
  refusals: {
    tooLarge:
      'Diese Fähigkeit ist zu groß. Sie darf bis zu 500 Dateien und Ordner und insgesamt 25 MB enthalten.',
    zipLayout:
      'Die ZIP-Datei muss genau einen Ordner enthalten, der wie sie heißt und die Dateien der Fähigkeit enthält.',
    zipUnreadable:
      'Diese ZIP-Datei ist beschädigt oder so gepackt, dass sie nicht importiert werden kann. Entpacken Sie sie und wählen Sie den Ordner.',
    zipName:
      'Benennen Sie die ZIP-Datei nach der Fähigkeit: Kleinbuchstaben, Ziffern und einzelne Bindestriche, höchstens 64 Zeichen, mit der Endung .zip.',
    linkedFolder:
      'Dieser Ordner oder diese ZIP-Datei liegt hinter einer Verknüpfung. Wählen Sie sie an ihrem eigentlichen Ort.',
    readFailed:
      'Die Dateien der Fähigkeit sind unvollständig oder haben sich beim Lesen geändert. Versuchen Sie es erneut.',
    invalid: 'Das ist kein gültiges Paket einer Fähigkeit.',
    selection: 'Wählen Sie eine .zip-Datei oder den Ordner einer Fähigkeit.',
    searchAgain: 'Suchen Sie erneut nach Fähigkeiten, bevor Sie diese hinzufügen.',
    noSkillFile: 'Die Fähigkeit braucht auf oberster Ebene eine Datei namens SKILL.md.',
    textEncoding:
      'Speichern Sie SKILL.md als UTF-8-Text ohne Byte-Order-Mark und mit gewöhnlichen Zeilenenden.',
    headerInvalid:
      'SKILL.md muss mit einem gültigen YAML-Kopf zwischen zwei Zeilen „---“ beginnen, höchstens 64 KB groß und ohne Aliase.',
    folderName:
      'Benennen Sie den Ordner der Fähigkeit mit Kleinbuchstaben, Ziffern und einzelnen Bindestrichen, höchstens 64 Zeichen.',
    instructionsMissing: 'SKILL.md enthält keine Anweisungen. Schreiben Sie sie unter den Kopf.',
    nameInvalid:
      '„name“ in SKILL.md muss der Ordnername der Fähigkeit sein: Kleinbuchstaben, Ziffern und einzelne Bindestriche.',
    descriptionTooLong: 'Kürzen Sie „description“ in SKILL.md auf 1.024 Zeichen.',
    fieldEmpty: 'Ein Feld im Kopf von SKILL.md ist leer. Füllen Sie es aus.',
    unsupportedField:
      'Der Kopf von SKILL.md darf nur name, description, license, compatibility und metadata enthalten.',
    metadataInvalid: '„metadata“ in SKILL.md darf höchstens 64 Paare aus Name und Text enthalten.',
    uploadFailed:
      'Der hochgeladene Skill hat die Prüfung durch den Dienst von Ostrel nicht bestanden. Versuchen Sie es erneut.',
    secretName:
      'Eine Datei dieser Fähigkeit scheint ein Passwort oder einen Schlüssel zu enthalten. Entfernen Sie das und versuchen Sie es erneut.',
    secret:
      '„{path}“ scheint ein Passwort oder einen Schlüssel zu enthalten. Entfernen Sie das und versuchen Sie es erneut.',
    fileName: 'Benennen Sie „{path}“ um: Der Name funktioniert nicht auf jedem Computer.',
    nameClash:
      'Benennen Sie „{path}“ um: Eine andere Datei oder ein Ordner heißt bis auf Groß- und Kleinschreibung gleich.',
    linkedFile:
      '„{path}“ ist eine Verknüpfung oder eine Spezialdatei. Ersetzen Sie sie durch eine gewöhnliche Datei.',
    archive: '„{path}“ ist ein Archiv. Entpacken oder entfernen Sie es.',
    program: '„{path}“ ist ein Programm. Eine Fähigkeit darf Skripte enthalten, aber keine Programme.',
    credentialFile: '„{path}“ ist eine Datei für Passwörter oder Schlüssel. Entfernen Sie sie.',
    officeInvalid: 'Das Office-Dokument „{path}“ ist beschädigt. Ersetzen oder entfernen Sie es.',
    officeTooLarge: 'Das Office-Dokument „{path}“ ist zu groß.',
    officeProgram:
      'In das Office-Dokument „{path}“ ist ein Programm eingebettet. Entfernen Sie das Programm.',
    officeArchive: 'In das Office-Dokument „{path}“ ist ein Archiv eingebettet. Entfernen Sie das Archiv.',
  },
};
