/*
 * Provides the Dutch texts for viewing a file inside the app and for editing its text. Reasons for
 * showing nothing fall into two kinds: missing, notDownloaded, refused and failed concern reaching
 * or reading the file, while none concerns a file that has no preview here. The page group covers
 * a preview that runs as a page, which can lack parts, stop responding or crash.
 */
import type { previews as source } from '../en/previews.ts';
import type { Translation } from '../message.ts';

/**
 * The stale text puts its own period after {reason}, so the reason must come without one, as the
 * titles further down do: 'Het bestand is niet gevonden' fits. The none group has one title with
 * several explanations to choose from, unlike its neighbours with a single text. In edit, conflict
 * warns that saving replaces the other change, and overwrite labels that choice openly; discard
 * leaves the file as it is and loses only the typed text.
 */
export const previews: Translation<typeof source> = {
  content: 'Inhoud van het bestand',
  reload: 'Opnieuw laden',
  stale: '{reason}. Dit is de laatst geziene versie.',
  frontMatter: 'Over dit bestand',
  empty: 'Dit bestand is leeg',
  truncated: 'Alleen een deel wordt getoond. Open het bestand in een andere app om alles te zien.',
  notOpened:
    'Het bestand kon niet in een andere app worden geopend. Ostrel opent nooit apps en scripts; probeer ‘Tonen in map’.',
  embeddedOmitted: '(ingesloten media, niet getoond)',
  embeddedTruncated: '(alleen een deel van de tabel)',
  sheets: 'Bladen',
  row: 'Rij',
  sheetEmpty: 'Dit blad is leeg',
  sheetLeftOut: 'Dit blad past niet in het voorbeeld',
  missing: {
    title: 'Het bestand is niet gevonden',
    text: 'Het is verplaatst of verwijderd, of staat niet op deze computer.',
  },
  notDownloaded: {
    title: 'Het bestand kon niet worden gedownload',
    text: 'Het staat alleen in de cloud. Controleer je verbinding en probeer het opnieuw.',
  },
  refused: {
    title: 'Dit bestand kan hier niet worden geopend',
    text: 'Het staat buiten de map van dit werk of op een andere computer, of het is te groot.',
  },
  failed: {
    title: 'Het bestand kon niet worden gelezen',
    text: 'Misschien verandert het net, of mag Ostrel het niet lezen.',
  },
  none: {
    title: 'Geen voorbeeld voor dit bestand',
    office: 'Word- en PowerPoint-bestanden openen in hun eigen programma.',
    otherKind: 'Ostrel kan dit soort niet tonen.',
    tooLarge: 'Het is te groot om hier te tonen.',
    unreadable: 'Het is beschadigd, of zo opgeslagen dat het hier niet kan worden getoond.',
    page: 'De pagina is leeg, te groot of is niet volledig geladen.',
  },
  page: {
    enter: 'Naar het document; met Escape terug',
    incomplete: 'Iets waarnaar deze pagina verwijst, ontbreekt of is geblokkeerd.',
    media: 'Een video of geluid op deze pagina kan niet worden afgespeeld.',
    unresponsive: 'De pagina reageert niet. Je kunt wachten of de pagina sluiten.',
    crashed: 'Het voorbeeld werkt niet meer',
  },
  zoom: {
    level: 'Zoom',
    in: 'Inzoomen',
    out: 'Uitzoomen',
    fit: 'Passend',
    actual: 'Ware grootte',
    pan: 'Slepen om te scrollen',
  },
  edit: {
    start: 'Bewerken',
    text: 'Tekst van het bestand',
    saved: '‘{name}’ is opgeslagen.',
    failed: 'Het bestand kon niet worden opgeslagen. Je tekst staat er nog.',
    conflict: 'Het bestand is intussen gewijzigd. Opslaan vervangt die wijziging door jouw tekst.',
    tooLong: 'De tekst is te lang om hier op te slaan.',
    overwrite: 'Vervangen door mijn tekst',
    discardTitle: 'Wijzigingen weggooien?',
    discardText: 'Het bestand blijft zoals het is.',
    discard: 'Weggooien',
    keep: 'Verder bewerken',
  },
};
