/*
 * Provides the Dutch texts around a project's shared folder: linking it on this computer, finding
 * it again after it moved or became unreachable, and warning before a task goes to an owner who
 * does not have it yet. The copy and settings groups serve the other arrangement, in which the app
 * keeps its own copy of a cloud folder that this computer does not sync. Recovery and refusals
 * share some codes but speak of different situations: recovery is about a folder that was in place
 * before, refusals about one that was just chosen.
 */
import type { folders as source } from '../en/folders.ts';
import type { Translation } from '../message.ts';

/**
 * The shared codes cannot share their wording: recovery.missing tells of a moved or renamed
 * folder, refusals.missing of a wrong folder or an unfinished sync. In recovery, entries with a
 * title and a text sit beside plain strings such as find, so not every key yields the same shape.
 * For checked, 1 gives '1 map bekeken' and 12 gives '12 mappen bekeken'. Under copy, sideBySide
 * says that nothing was overwritten and notSent that the files still exist in the cloud, so the
 * reader knows where to act. Quotes and apostrophes inside the texts are typographic, so they do
 * not end the single-quoted strings.
 */
export const folders: Translation<typeof source> = {
  notHere: '‘{name}’ staat niet op deze computer',
  notHereText: 'Koppel de gedeelde map om de bestanden te zien en agents erin te laten werken.',
  link: 'Map koppelen',
  useSynced: 'Mijn gesynchroniseerde map gebruiken',
  searchAgain: 'Opnieuw zoeken',
  linking: {
    title: '‘{name}’ koppelen',
    searching: 'Zoeken in je gesynchroniseerde cloudmappen en waar je collega’s de map bewaren…',
    found: '‘{folder}’ is op deze computer gevonden.',
    stepsRun:
      'Zodra de map gekoppeld is, draaien taken die collega’s aan je agent geven vanzelf op deze computer.',
    notFound: 'De map is niet vanzelf gevonden. Kies de map, of een map waarin deze staat.',
    notInChosen:
      'De gekozen map bevat de gedeelde map van dit project niet. Misschien wordt deze nog gesynchroniseerd.',
    cloudCopy:
      'Synchroniseer je deze map niet, verbind dan SharePoint of Google Drive in Instellingen. Ostrel houdt dan een kopie voor je bij.',
    use: 'Deze map gebruiken',
    choose: 'Map kiezen…',
    done: '‘{name}’ is gekoppeld.',
  },
  recovery: {
    missing: {
      title: '‘{name}’ is verplaatst of hernoemd',
      text: 'Sluit de schijf aan, of wijs aan waar de map nu staat.',
    },
    permission_denied: {
      title: 'Ostrel mag ‘{name}’ niet openen',
      text: 'Geef toegang tot de map en zoek dan opnieuw.',
    },
    unavailable: {
      title: '‘{name}’ is niet bereikbaar',
      text: 'Controleer de schijf of netwerkverbinding en zoek dan opnieuw.',
    },
    searching: 'Deze computer wordt doorzocht…',
    checked: {
      one: '{count} map bekeken',
      other: '{count} mappen bekeken',
    },
    lastPlace: 'De map stond het laatst op {path}.',
    find: 'Map zoeken',
    permissions: 'Systeeminstellingen openen',
    found: '‘{name}’ is teruggevonden.',
  },
  send: {
    title: 'De nieuwe eigenaar heeft ‘{name}’ nog niet',
    text: 'De agent van de taak werkt in deze map. Deel de map via je cloudopslag met de nieuwe eigenaar, zodat de taak op diens computer kan draaien.',
    action: 'Toch versturen',
  },
  refusals: {
    missing: 'Dit is niet de gedeelde map van dit project, of de synchronisatie is nog niet klaar.',
    permission_denied:
      'Ostrel kan die map niet lezen en beschrijven. Geef er toegang toe of kies een andere.',
    invalid_marker: 'Die map hoort bij een ander project of een andere organisatie.',
    unavailable: 'Die map kan nu niet worden gebruikt.',
    conflict: 'Die map is hier al in gebruik, of er is net iets gewijzigd. Probeer het opnieuw.',
  },
  copy: {
    notice: 'Enkele bestanden van ‘{project}’ vragen je aandacht.',
    show: 'Bestanden tonen',
    title: 'Je kopie van ‘{project}’',
    setAside: {
      title: 'Van een eerdere kopie',
      text: 'De bestanden in deze map worden niet meer gesynchroniseerd. Kopieer naar het project wat je nog nodig hebt en verwijder daarna de map.',
    },
    sideBySide: {
      title: 'Hier en in de cloud gewijzigd',
      text: 'Er is niets overschreven. Jouw versies hebben nu deze namen.',
    },
    notSent: {
      title: 'Alleen op deze computer verwijderd',
      text: 'Ze staan nog in de cloud. Verwijder ze daar om ze voor iedereen weg te halen.',
    },
    noNewFolders:
      'Ostrel kan in Google Drive geen mappen maken. Bestanden in een nieuwe map, ook het geheugen van het project, blijven op deze computer totdat die map daar bestaat.',
    failed: {
      title: 'Niet gesynchroniseerd',
      text: 'Ostrel probeert het om de paar minuten opnieuw.',
    },
  },
  settings: {
    title: 'Cloudkopieën',
    text: 'Ostrel houdt een eigen kopie bij van projectmappen die deze computer niet synchroniseert.',
    whole: 'Projecten volledig downloaden',
    wholeText: 'Tot deze grootte. Bestanden van grotere projecten worden gedownload wanneer je ze opent.',
    never: 'Nooit',
    space: 'Ruimte voor alle kopieën',
    spaceText: 'Daarboven blijven de oudste ongewijzigde bestanden alleen in de cloud.',
  },
};
