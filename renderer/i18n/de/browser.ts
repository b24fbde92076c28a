/*
 * Gives the German texts for the browser inside a chat: tabs and navigation, who is steering,
 * downloads, signing in to a website, and faults. Nested groups follow those areas, and the whole
 * shape is checked against the English source, so a key cannot be renamed here alone.
 */
import type { browser as source } from '../en/browser.ts';
import type { Translation } from '../message.ts';

export const browser: Translation<typeof source> = {
  title: 'Browser',
  open: 'Browser öffnen',
  tabsCount: {
    one: '{count} Tab',
    other: '{count} Tabs',
  },
  tabs: 'Tabs',
  page: 'Webseite',
  newTab: 'Neuer Tab',
  closeTab: 'Tab schließen',
  asleep: 'Im Ruhezustand; lädt beim Anzeigen neu',
  back: 'Vorherige Seite',
  forward: 'Nächste Seite',
  reload: 'Neu laden',
  address: 'Adresse',
  addressHint: 'Webadresse eingeben',
  clear: 'Websitedaten löschen\u00A0…',
  empty: {
    title: 'Keine Seite geöffnet',
    text: 'Geben Sie eine Adresse ein oder bitten Sie Ostrel, eine Website zu öffnen.',
  },
  driving: {
    here: 'Ostrel nutzt diesen Tab',
    elsewhere: 'Ostrel nutzt den Browser',
    human: 'Sie steuern; Ostrel wartet',
    stopped: 'Gestoppt: Ostrel kann den Browser für diese Antwort nicht nutzen',
  },
  control: {
    take: 'Übernehmen',
    continue: 'Zurückgeben',
    block: 'Erneut fragen lassen',
    stop: 'Stopp',
    stopLabel: 'Stopp: Browserzugriff beenden',
  },
  downloads: {
    title: 'Downloads',
    none: 'In diesem Chat wurde nichts heruntergeladen.',
    waiting: {
      one: '{count} Download braucht Ihre Erlaubnis',
      other: '{count} Downloads brauchen Ihre Erlaubnis',
    },
    answer: 'Im Chat antworten',
    status: {
      awaiting_approval: 'Wartet im Chat auf Ihre Erlaubnis',
      downloading: 'Wird heruntergeladen',
      completed: 'In diesem Chat gespeichert',
      failed: 'Konnte nicht gespeichert werden',
      cancelled: 'Abgebrochen',
    },
  },
  signIn: {
    title: 'Bei {host} anmelden',
    text: 'Diese Website verlangt eine Anmeldung. Ihre Zugangsdaten gehen nur an die Website; der Agent sieht sie nie.',
    insecure: 'Die Verbindung ist nicht verschlüsselt: Andere im Netzwerk könnten Ihr Passwort mitlesen.',
    rejected: 'Die Website hat diese Zugangsdaten nicht angenommen. Versuchen Sie es erneut.',
    username: 'Benutzername',
    domain: 'Eventuell mit Domäne, etwa DOMÄNE\\name.',
    password: 'Passwort',
    submit: 'Anmelden',
  },
  faults: {
    noAddress: 'Das ist keine Webadresse. Geben Sie eine wie example.com ein.',
    load: '{address} konnte nicht geöffnet werden. Prüfen Sie die Adresse und Ihre Verbindung.',
    refused:
      '{address} lässt sich hier nicht öffnen: Dieser Browser zeigt nur Websites und nichts auf diesem Computer.',
    crashed: 'Diese Seite funktioniert nicht mehr',
    unreachable: 'Diese Seite konnte nicht geladen werden',
    tabLimit: 'Zu viele Tabs sind geöffnet. Schließen Sie zuerst einen.',
    unavailable:
      'Der Browser ist noch nicht bereit. Senden Sie eine Nachricht in diesem Chat und versuchen Sie es erneut.',
    runEnded: 'Ostrel wartet nicht mehr. Senden Sie eine Nachricht, damit es weitergeht.',
    show: 'Dieser Tab konnte nicht angezeigt werden. Schließen Sie einen Tab und versuchen Sie es erneut.',
    general: 'Der Browser konnte das nicht ausführen. Versuchen Sie es erneut.',
  },
};
