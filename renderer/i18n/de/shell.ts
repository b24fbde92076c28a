import type { shell as source } from '../en/shell.ts';
import type { Translation } from '../message.ts';

export const shell: Translation<typeof source> = {
  navigation: 'Navigation',
  openNavigation: 'Navigation öffnen',
  fold: 'Navigation einklappen',
  unfold: 'Navigation ausklappen',
  skip: 'Zum Inhalt springen',
  home: 'Start',
  pending: 'Wartet auf Sie',
  tasks: 'Aufgaben',
  waiting: { one: '{count} Sache wartet auf Sie', other: '{count} Sachen warten auf Sie' },
  notices: 'Hinweise',
  memberMenu: 'Ihr Konto',
  settings: 'Einstellungen',
  organizations: 'Organisationen',
  signOut: 'Abmelden',
  signOutFailed: 'Sie sind hier abgemeldet, aber die Cloud war nicht zu erreichen.',
  organizationFailed: 'Die Organisation konnte nicht geöffnet werden. Versuchen Sie es gleich noch einmal.',
  agentsNotSetUp: 'Agenten sind noch nicht eingerichtet. Alles andere ist bereit.',
  brokenView: 'Diese Ansicht funktioniert nicht mehr',
  brokenViewText: 'Alles andere läuft weiter. Gespeicherter Text ist noch da.',
  offline: 'Offline. Sie sehen den Stand von {time}.',
  behind: 'Die Verbindung ist langsam oder unterbrochen. Sie sehen den Stand von {time}.',
  offlineUnknown: 'Offline. Sie sehen den zuletzt gespeicherten Stand.',
};
