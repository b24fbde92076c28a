/*
 * Supplies the German wording for the frame around the app's views: navigation, account menu,
 * connection state, lists that are incomplete and the renewal of a sign-in. Entries are plain
 * strings or pairs of one and other, where the caller picks the form by count and then fills in
 * {count}. The connection messages come in versions with and without {time}, so a missing time
 * needs the other key rather than an empty value.
 */
import type { shell as source } from '../en/shell.ts';
import type { Translation } from '../message.ts';

/**
 * Each pair needs both forms even when they read alike: in waiting the number follows a colon, so
 * no word changes with it. In cut a count of 1 gives „1 weiteren Eintrag“ and 3 gives „3 weitere
 * Einträge“; in unreadableAutomations the verbs and the pronoun's number change too. German uses
 * the plural for 0, so other also reads correctly there. The 30 seconds in recovering are fixed
 * text, not a placeholder, and do not follow a change to a timeout elsewhere.
 */
export const shell: Translation<typeof source> = {
  navigation: 'Navigation',
  openNavigation: 'Navigation öffnen',
  fold: 'Navigation einklappen',
  unfold: 'Navigation ausklappen',
  navigationWidth: 'Breite der Navigation',
  skip: 'Zum Inhalt springen',
  home: 'Startseite',
  pending: 'Wartet auf Sie',
  tasks: 'Aufgaben',
  waiting: { one: 'Wartet auf Sie: {count}', other: 'Wartet auf Sie: {count}' },
  notices: 'Hinweise',
  memberMenu: 'Ihr Konto',
  settings: 'Einstellungen',
  organizations: 'Organisationen',
  signOut: 'Abmelden',
  signingOut: 'Sie werden abgemeldet',
  openingOrganization: '{name} wird geöffnet',
  organizationFailed: 'Die Organisation konnte nicht geöffnet werden. Versuchen Sie es gleich noch einmal.',
  brokenView: 'Diese Ansicht funktioniert nicht mehr',
  brokenViewText: 'Alles andere funktioniert weiter. Was gespeichert war, ist noch da.',
  offline: 'Offline. Zuletzt gespeicherter Stand: {time}.',
  behind: 'Die Verbindung ist langsam oder unterbrochen. Zuletzt gespeicherter Stand: {time}.',
  behindUnknown: 'Die Verbindung ist langsam oder unterbrochen. Sie sehen den zuletzt gespeicherten Stand.',
  arriving: 'Ostrel holt den neuesten Stand. Bis dahin sehen Sie den zuletzt gespeicherten.',
  offlineUnknown: 'Offline. Sie sehen den zuletzt gespeicherten Stand.',
  proxyRefuses:
    'Der Proxy Ihres Netzwerks lehnt die Verbindung zu Ostrel ab. Ihr IT-Support kann sie freigeben oder auf diesem Computer die Zugangsdaten des Proxys einrichten.',
  cut: {
    one: 'Es gibt {count} weiteren Eintrag, den diese Liste nicht mehr zeigen kann.',
    other: 'Es gibt {count} weitere Einträge, die diese Liste nicht mehr zeigen kann.',
  },
  unreadable: {
    one: '{count} Eintrag ist nicht lesbar und fehlt hier. Die anderen sind vollständig.',
    other: '{count} Einträge sind nicht lesbar und fehlen hier. Die anderen sind vollständig.',
  },
  unreadableAutomations: {
    one: '{count} Ihrer Automationen ist nicht lesbar. Braucht sie Ihre Freigabe, sehen Sie das hier nicht.',
    other:
      '{count} Ihrer Automationen sind nicht lesbar. Brauchen sie Ihre Freigabe, sehen Sie das hier nicht.',
  },
  refresh: 'Aktualisieren',
  refreshed: 'Alles ist auf dem neuesten Stand.',
  refreshFailed: 'Der Dienst von Ostrel war nicht erreichbar. Prüfen Sie Ihre Verbindung.',
  recovering: 'Ihre Anmeldung wird erneuert. Ihre Aktion wartet bis zu 30 Sekunden.',
  cancelRecovery: 'Warten abbrechen',
};
