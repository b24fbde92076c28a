import type { shell as source } from '../en/shell.ts';
import type { Translation } from '../message.ts';

export const shell: Translation<typeof source> = {
  navigation: 'Navigatie',
  openNavigation: 'Navigatie openen',
  fold: 'Navigatie inklappen',
  unfold: 'Navigatie uitklappen',
  skip: 'Naar de inhoud',
  home: 'Start',
  pending: 'Wacht op jou',
  tasks: 'Taken',
  waiting: { one: '{count} ding wacht op jou', other: '{count} dingen wachten op jou' },
  notices: 'Meldingen',
  memberMenu: 'Je account',
  settings: 'Instellingen',
  organizations: 'Organisaties',
  signOut: 'Uitloggen',
  signOutFailed: 'Je bent hier uitgelogd, maar de cloud was niet bereikbaar.',
  organizationFailed: 'De organisatie kon niet worden geopend. Probeer het zo nog eens.',
  agentsNotSetUp: 'Agents zijn nog niet ingesteld. Al het andere is klaar.',
  brokenView: 'Deze weergave werkt niet meer',
  brokenViewText: 'De rest gaat gewoon door. Bewaarde tekst is er nog.',
  offline: 'Offline. Je ziet wat om {time} is bewaard.',
  behind: 'De verbinding is traag of verbroken. Je ziet wat om {time} is bewaard.',
  offlineUnknown: 'Offline. Je ziet wat het laatst is bewaard.',
};
