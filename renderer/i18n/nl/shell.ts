/*
 * Provides the Dutch texts for the frame around the views: navigation, account and organizations,
 * the state of the connection, and refreshing. Much of the wording tells the user how far to trust
 * what is on screen, whether it is older than the service's data, cut short or partly unreadable.
 */
import type { shell as source } from '../en/shell.ts';
import type { Translation } from '../message.ts';

/**
 * Both offline and behind need a {time}; offlineUnknown and behindUnknown say the same when that
 * time is not known. Keep cut and unreadable apart: the first counts items that exist but do not
 * fit, the second items that could not be read. The verb changes with the number, so 1 gives '1
 * item is niet te lezen' and 2 gives '2 items zijn niet te lezen', while waiting keeps one wording
 * because its count follows a colon. The 30 seconds in recovering are fixed text and must follow
 * the real waiting time.
 */
export const shell: Translation<typeof source> = {
  navigation: 'Navigatie',
  openNavigation: 'Navigatie openen',
  fold: 'Navigatie inklappen',
  unfold: 'Navigatie uitklappen',
  navigationWidth: 'Breedte van de navigatie',
  skip: 'Naar de inhoud',
  home: 'Start',
  pending: 'Wacht op jou',
  tasks: 'Taken',
  waiting: { one: 'Wacht op jou: {count}', other: 'Wacht op jou: {count}' },
  notices: 'Mededelingen',
  memberMenu: 'Je account',
  settings: 'Instellingen',
  organizations: 'Organisaties',
  signOut: 'Uitloggen',
  signingOut: 'Je wordt uitgelogd',
  openingOrganization: '{name} wordt geopend',
  organizationFailed: 'De organisatie kon niet worden geopend. Probeer het zo nog eens.',
  brokenView: 'Deze weergave werkt niet meer',
  brokenViewText: 'De rest werkt gewoon door. Wat was opgeslagen, is er nog.',
  offline: 'Offline. Je ziet wat om {time} is opgeslagen.',
  behind: 'De verbinding is traag of verbroken. Je ziet wat om {time} is opgeslagen.',
  behindUnknown: 'De verbinding is traag of verbroken. Je ziet wat het laatst is opgeslagen.',
  arriving: 'Ostrel haalt de nieuwste stand op. Tot dan zie je wat het laatst is opgeslagen.',
  offlineUnknown: 'Offline. Je ziet wat het laatst is opgeslagen.',
  proxyRefuses:
    'De proxy van je netwerk weigert de verbinding met Ostrel. Je IT-afdeling kan die toestaan of op deze computer de inloggegevens van de proxy instellen.',
  cut: {
    one: 'Er is nog {count} item dat niet in deze lijst past.',
    other: 'Er zijn nog {count} items die niet in deze lijst passen.',
  },
  unreadable: {
    one: '{count} item is niet te lezen en ontbreekt hier. De andere zijn volledig.',
    other: '{count} items zijn niet te lezen en ontbreken hier. De andere zijn volledig.',
  },
  unreadableAutomations: {
    one: '{count} van je automatiseringen is niet te lezen. Als die je goedkeuring nodig heeft, zie je dat hier niet.',
    other:
      '{count} van je automatiseringen zijn niet te lezen. Als die je goedkeuring nodig hebben, zie je dat hier niet.',
  },
  refresh: 'Vernieuwen',
  refreshed: 'Alles is bijgewerkt.',
  refreshFailed: 'De dienst van Ostrel was niet bereikbaar. Controleer je verbinding.',
  recovering: 'Je sessie wordt vernieuwd. Je actie wacht maximaal 30 seconden.',
  cancelRecovery: 'Wachten annuleren',
};
