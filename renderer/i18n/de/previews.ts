/*
 * Supplies the German wording for the file preview: loading and reload labels, reasons why nothing
 * can be shown, zoom controls and the small text editor. It holds data only, so control never runs
 * through it; a caller picks an entry by key and fills in the placeholders in braces. Both imports
 * are type imports and vanish when compiled, so the English object is used for checking here and
 * is not loaded by this module. The groups for failures pair a title with an explanation, and the
 * explanation leans on the title for its subject.
 */
import type { previews as source } from '../en/previews.ts';
import type { Translation } from '../message.ts';

/**
 * Braces such as {reason} sit in ordinary quoted strings, so they stay as literal text until
 * something replaces them, and their spelling has to survive translation. The stale entry adds its
 * own full stop: the reason „Die Datei wurde nicht gefunden“ gives „Die Datei wurde nicht
 * gefunden. So sah sie zuletzt aus.“, while a reason ending in a full stop would show two. Under
 * none, one title serves several alternative reasons, and „Sie“ in them refers back to „Datei“ in
 * that title. The conflict text warns that saving replaces the other change, which the overwrite
 * label then confirms.
 */
export const previews: Translation<typeof source> = {
  content: 'Inhalt der Datei',
  reload: 'Neu laden',
  stale: '{reason}. So sah sie zuletzt aus.',
  frontMatter: 'Über diese Datei',
  empty: 'Diese Datei ist leer',
  truncated: 'Nur ein Teil wird gezeigt. Öffnen Sie die Datei in einer anderen App, um sie ganz zu sehen.',
  notOpened:
    'Die Datei ließ sich nicht in einer anderen App öffnen. Ostrel öffnet nie Apps und Skripte; versuchen Sie es mit „Im Ordner zeigen“.',
  embeddedOmitted: '(eingebetteter Inhalt, nicht gezeigt)',
  embeddedTruncated: '(nur ein Teil der Tabelle)',
  sheets: 'Blätter',
  row: 'Zeile',
  sheetEmpty: 'Dieses Blatt ist leer',
  sheetLeftOut: 'Dieses Blatt passt nicht mehr in die Vorschau',
  missing: {
    title: 'Die Datei wurde nicht gefunden',
    text: 'Sie wurde verschoben oder gelöscht oder ist nicht auf diesem Computer.',
  },
  notDownloaded: {
    title: 'Die Datei konnte nicht heruntergeladen werden',
    text: 'Sie liegt nur in der Cloud. Prüfen Sie Ihre Verbindung und versuchen Sie es erneut.',
  },
  refused: {
    title: 'Diese Datei lässt sich hier nicht öffnen',
    text: 'Sie liegt außerhalb des Ordners dieser Arbeit oder auf einem anderen Computer, oder sie ist zu groß.',
  },
  failed: {
    title: 'Die Datei konnte nicht gelesen werden',
    text: 'Vielleicht ändert sie sich gerade, oder Ostrel darf sie nicht lesen.',
  },
  none: {
    title: 'Keine Vorschau für diese Datei',
    office: 'Word- und PowerPoint-Dateien öffnen sich in ihrem eigenen Programm.',
    otherKind: 'Diese Art kann Ostrel nicht anzeigen.',
    tooLarge: 'Sie ist zu groß, um sie hier zu zeigen.',
    unreadable: 'Sie ist beschädigt oder so gespeichert, dass sie sich hier nicht zeigen lässt.',
    page: 'Die Seite ist leer, zu groß oder wurde nicht fertig geladen.',
  },
  page: {
    enter: 'Ins Dokument wechseln; Esc führt zurück',
    incomplete: 'Etwas, worauf diese Seite verweist, fehlt oder wurde blockiert.',
    media: 'Ein Video oder Ton auf dieser Seite lässt sich nicht abspielen.',
    unresponsive: 'Die Seite reagiert nicht. Sie können warten oder sie schließen.',
    crashed: 'Die Vorschau funktioniert nicht mehr',
  },
  zoom: {
    level: 'Zoom',
    in: 'Hineinzoomen',
    out: 'Herauszoomen',
    fit: 'Einpassen',
    actual: 'Originalgröße',
    pan: 'Zum Scrollen ziehen',
  },
  edit: {
    start: 'Bearbeiten',
    text: 'Text der Datei',
    saved: '„{name}“ ist gespeichert.',
    failed: 'Die Datei konnte nicht gespeichert werden. Der Text ist noch da.',
    conflict: 'Die Datei hat sich inzwischen geändert. Speichern ersetzt diese Änderung durch den Text hier.',
    tooLong: 'Der Text ist zu lang, um ihn hier zu speichern.',
    overwrite: 'Durch meinen Text ersetzen',
    discardTitle: 'Änderungen verwerfen?',
    discardText: 'Die Datei bleibt, wie sie ist.',
    discard: 'Verwerfen',
    keep: 'Weiter bearbeiten',
  },
};
