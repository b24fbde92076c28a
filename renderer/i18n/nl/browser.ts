/*
 * Supplies the Dutch wording for a built-in browser that the user and the agent share: tabs,
 * address, who is in control, downloads, signing in and faults. `driving` tells who is using the
 * browser, and `control` labels the buttons that change this. `downloads.status` and `faults` hold
 * one text per case, so a case can be turned into a key such as `downloads.status.failed`.
 */
import type { browser as source } from '../en/browser.ts';
import type { Translation } from '../message.ts';

/**
 * The doubled backslash in `signIn.domain` is needed: it shows as one, "DOMEIN\naam", whereas a
 * single one before the "n" would become a line break. Underscores in keys such as
 * `awaiting_approval` belong to the identifier and must match the English texts. `tabsCount` and
 * `downloads.waiting` follow Dutch plural rules, where 0 takes `other`, unlike in French: "0
 * tabbladen", but "1 tabblad". `{address}` is inserted once and not searched again, so braces in a
 * typed address appear unchanged.
 */
export const browser: Translation<typeof source> = {
  title: 'Browser',
  open: 'Browser openen',
  tabsCount: {
    one: '{count} tabblad',
    other: '{count} tabbladen',
  },
  tabs: 'Tabbladen',
  page: 'Webpagina',
  newTab: 'Nieuw tabblad',
  closeTab: 'Tabblad sluiten',
  asleep: 'In slaapstand; laadt opnieuw bij weergave',
  back: 'Vorige pagina',
  forward: 'Volgende pagina',
  reload: 'Opnieuw laden',
  address: 'Adres',
  addressHint: 'Typ een webadres',
  clear: 'Websitegegevens wissen…',
  empty: {
    title: 'Er is geen pagina geopend',
    text: 'Typ een adres of vraag Ostrel een website te openen.',
  },
  driving: {
    here: 'Ostrel gebruikt dit tabblad',
    elsewhere: 'Ostrel gebruikt de browser',
    human: 'Jij bestuurt; Ostrel wacht',
    stopped: 'Gestopt: Ostrel kan de browser voor dit antwoord niet gebruiken',
  },
  control: {
    take: 'Overnemen',
    continue: 'Teruggeven',
    block: 'Opnieuw laten vragen',
    stop: 'Stoppen',
    stopLabel: 'Browsertoegang stoppen',
  },
  downloads: {
    title: 'Downloads',
    none: 'In deze chat is niets gedownload.',
    waiting: {
      one: '{count} download heeft je toestemming nodig',
      other: '{count} downloads hebben je toestemming nodig',
    },
    answer: 'Antwoorden in de chat',
    status: {
      awaiting_approval: 'Wacht in de chat op je toestemming',
      downloading: 'Bezig met downloaden',
      completed: 'Opgeslagen in deze chat',
      failed: 'Kon niet worden opgeslagen',
      cancelled: 'Geannuleerd',
    },
  },
  signIn: {
    title: 'Inloggen bij {host}',
    text: 'Deze website vraagt om inloggegevens. Die gaan alleen naar de website; de agent ziet ze nooit.',
    insecure: 'De verbinding is niet versleuteld: anderen op het netwerk kunnen je wachtwoord meelezen.',
    rejected: 'De website heeft die inloggegevens niet geaccepteerd. Probeer het opnieuw.',
    username: 'Gebruikersnaam',
    domain: 'Mogelijk met je domein, zoals DOMEIN\\naam.',
    password: 'Wachtwoord',
    submit: 'Inloggen',
  },
  faults: {
    noAddress: 'Dat is geen webadres. Typ er een zoals example.com.',
    load: '{address} kon niet worden geopend. Controleer het adres en je verbinding.',
    refused:
      '{address} kan hier niet worden geopend: deze browser toont alleen websites, niets op deze computer.',
    crashed: 'Deze pagina werkt niet meer',
    unreachable: 'Deze pagina kon niet worden geladen',
    tabLimit: 'Er zijn te veel tabbladen open. Sluit er eerst een.',
    unavailable: 'De browser is nog niet klaar. Stuur een bericht in deze chat en probeer het opnieuw.',
    runEnded: 'Ostrel wacht niet meer. Stuur een bericht om verder te gaan.',
    show: 'Dit tabblad kon niet worden getoond. Sluit een tabblad en probeer het opnieuw.',
    general: 'De browser kon dat niet doen. Probeer het opnieuw.',
  },
};
