/*
 * Supplies the German wording for working with skills: importing a folder or ZIP file, searching
 * the computer, editing and publishing files, picking a skill and explaining why one was turned
 * down. The groups follow those steps, and refusals is the largest, with a separate sentence for
 * each cause that mostly tells the reader what to change. Some of those sentences take {path} to
 * point at a file, while others speak about the whole package or about SKILL.md. The type
 * annotation ties the object to its English counterpart, so keys are matched by the compiler, but
 * the limits and rules quoted in the sentences are prose that it can't compare with anything.
 */
import type { skills as source } from '../en/skills.ts';
import type { Translation } from '../message.ts';

export const skills: Translation<typeof source> = {
  new: 'Neuer Skill',
  import: 'Ordner oder ZIP-Datei importieren\u00A0…',
  imported: '„{title}“ ist in Ihrer Bibliothek',
  importedUnseen: 'Der Skill ist in Ihrer Bibliothek',
  importFailed: 'Der Skill wurde nicht importiert',
  importing: 'Skill wird importiert\u00A0…',
  chooseAgain: 'Erneut auswählen',
  deleteText:
    'Agenten können ihn nicht mehr verwenden, auch nicht bei denen, mit denen Sie ihn geteilt haben.',
  form: {
    name: 'Name',
    nameNote: 'Kleinbuchstaben, Ziffern und Bindestriche, etwa preis-liste',
    nameTaken:
      'Sie haben schon einen Skill mit diesem Namen. Ein anderer Name lässt sich leichter unterscheiden.',
    description: 'Wann soll ein Agent ihn verwenden?',
    instructions: 'Anweisungen',
  },
  find: {
    open: 'Skills auf diesem Computer suchen\u00A0…',
    title: 'Skills auf diesem Computer',
    none: 'Keine Skills gefunden',
    noneText: 'Ein Skill ist ein Ordner mit einer Datei namens SKILL.md.',
    failed: 'Die Suche hat nicht geklappt',
    truncated: 'Es wurde nicht alles durchsucht. Wählen Sie einen kleineren Ordner, um den Rest zu sehen.',
    choose: 'Einen Ordner durchsuchen\u00A0…',
    add: 'Hinzufügen',
    added: 'Hinzugefügt',
  },
  editor: {
    files: 'Dateien',
    loadFailed: 'Die Dateien des Skills konnten nicht geladen werden',
    notText: 'Diese Datei ist zu groß für die Anzeige oder kein Text.',
    readOnly: 'Sie können diesen Skill lesen. Um ihn zu ändern, legen Sie eine eigene Kopie an.',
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
    button: 'Einen Skill verwenden',
    none: 'Sie haben noch keine Skills. Fügen Sie in der Bibliothek welche hinzu.',
    unavailable: 'Ihre Skills sind gerade nicht verfügbar.',
  },
  refusals: {
    tooLarge:
      'Dieser Skill ist zu groß. Er darf bis zu 500 Dateien und Ordner und insgesamt 25 MB enthalten.',
    zipLayout:
      'Die ZIP-Datei muss genau einen Ordner enthalten, der wie sie heißt und die Dateien des Skills enthält.',
    zipUnreadable:
      'Diese ZIP-Datei ist beschädigt oder so gepackt, dass sie nicht importiert werden kann. Entpacken Sie sie und wählen Sie den Ordner.',
    zipName:
      'Benennen Sie die ZIP-Datei nach dem Skill: Kleinbuchstaben, Ziffern und einzelne Bindestriche, höchstens 64 Zeichen, mit der Endung .zip.',
    linkedFolder:
      'Dieser Ordner oder diese ZIP-Datei liegt hinter einer Verknüpfung. Wählen Sie sie an ihrem eigentlichen Ort.',
    readFailed:
      'Die Dateien des Skills sind unvollständig oder haben sich beim Lesen geändert. Versuchen Sie es erneut.',
    invalid: 'Das ist kein gültiges Skill-Paket.',
    selection: 'Wählen Sie eine .zip-Datei oder einen Skill-Ordner.',
    searchAgain: 'Suchen Sie erneut nach Skills, bevor Sie diesen hinzufügen.',
    noSkillFile: 'Der Skill braucht auf oberster Ebene eine Datei namens SKILL.md.',
    textEncoding:
      'Speichern Sie SKILL.md als UTF-8-Text ohne Byte-Order-Mark und mit gewöhnlichen Zeilenenden.',
    headerInvalid:
      'SKILL.md muss mit einem gültigen YAML-Kopf zwischen zwei Zeilen „---“ beginnen, höchstens 64 KB groß und ohne Aliase.',
    folderName:
      'Benennen Sie den Skill-Ordner mit Kleinbuchstaben, Ziffern und einzelnen Bindestrichen, höchstens 64 Zeichen.',
    instructionsMissing: 'SKILL.md enthält keine Anweisungen. Schreiben Sie sie unter den Kopf.',
    nameInvalid:
      '„name“ in SKILL.md muss der Name des Skill-Ordners sein: Kleinbuchstaben, Ziffern und einzelne Bindestriche.',
    descriptionTooLong: 'Kürzen Sie „description“ in SKILL.md auf 1.024 Zeichen.',
    fieldEmpty: 'Ein Feld im Kopf von SKILL.md ist leer. Füllen Sie es aus.',
    unsupportedField:
      'Der Kopf von SKILL.md darf nur name, description, license, compatibility und metadata enthalten.',
    metadataInvalid: '„metadata“ in SKILL.md darf höchstens 64 Paare aus Name und Text enthalten.',
    uploadFailed:
      'Der hochgeladene Skill hat die Prüfung durch den Dienst von Ostrel nicht bestanden. Versuchen Sie es erneut.',
    secretName:
      'Eine Datei dieses Skills scheint ein Passwort oder einen Schlüssel zu enthalten. Entfernen Sie das und versuchen Sie es erneut.',
    secret:
      '„{path}“ scheint ein Passwort oder einen Schlüssel zu enthalten. Entfernen Sie das und versuchen Sie es erneut.',
    fileName: 'Benennen Sie „{path}“ um: Der Name funktioniert nicht auf jedem Computer.',
    nameClash:
      'Benennen Sie „{path}“ um: Eine andere Datei oder ein Ordner heißt bis auf Groß- und Kleinschreibung gleich.',
    linkedFile:
      '„{path}“ ist eine Verknüpfung oder eine Spezialdatei. Ersetzen Sie sie durch eine gewöhnliche Datei.',
    archive: '„{path}“ ist ein Archiv. Entpacken oder entfernen Sie es.',
    program: '„{path}“ ist ein Programm. Ein Skill darf Skripte enthalten, aber keine Programme.',
    credentialFile: '„{path}“ ist eine Datei für Passwörter oder Schlüssel. Entfernen Sie sie.',
    officeInvalid: 'Das Office-Dokument „{path}“ ist beschädigt. Ersetzen oder entfernen Sie es.',
    officeTooLarge: 'Das Office-Dokument „{path}“ ist zu groß.',
    officeProgram:
      'In das Office-Dokument „{path}“ ist ein Programm eingebettet. Entfernen Sie das Programm.',
    officeArchive: 'In das Office-Dokument „{path}“ ist ein Archiv eingebettet. Entfernen Sie das Archiv.',
  },
};
