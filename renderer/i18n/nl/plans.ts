/*
 * Provides the Dutch texts for using one's own AI subscription: downloading the provider's
 * program, logging in there, and removing the program again. The states lead from a needed
 * download through installing and logging in to ready for use, and the actions name the steps a
 * user can take between them. Trouble is worded by the moment it strikes: failures for download
 * and login, reconnect when a chat or task finds the subscription not ready, run when an answer
 * cannot start or finish, and limit when usage nears its cap.
 */
import type { plans as source } from '../en/plans.ts';
import type { Translation } from '../message.ts';

/**
 * Keys with hyphens, such as 'sign-in-device', 'disk-space' and 'five-hour', need their quotes and
 * must match their codes exactly. The label of 'cancel-download' speaks of pausing, in line with
 * the paused state and the resume action, so wording it as a discard would mislead. Similar causes
 * get different advice: failures['shell-missing'] ends with logging in again, run.shellMissing
 * with trying again. In reconnect, needed and ready are split by chat and task, because one ends
 * in resending a message and the other in rerunning the task. In limit, used is a sentence of its
 * own: 80 gives '80% is gebruikt.'
 */
export const plans: Translation<typeof source> = {
  title: 'AI-abonnementen',
  text: 'Gebruik je eigen abonnement voor chats en taken. Ostrel downloadt het programma van de aanbieder en jij logt daar in. Je inloggegevens blijven op deze computer en worden voor niemand anders gebruikt.',
  brief: 'Gebruik je eigen abonnement',
  briefText:
    'Chats en taken kunnen je eigen abonnement gebruiken. Je kunt dit ook later in de instellingen regelen.',
  failed: 'Je abonnementen konden niet worden gelezen.',
  offline: 'Je kunt abonnementen instellen zodra je weer online bent.',
  ready: 'Klaar',
  progress: 'Voortgang van de download',
  names: {
    'claude-code': 'Claude',
    codex: 'ChatGPT',
  },
  states: {
    notOffered: 'Je organisatie biedt dit abonnement niet aan.',
    unsupported: 'Dit abonnement kan op deze computer niet worden gebruikt.',
    missing: 'Heeft een download van {size} nodig.',
    paused: 'De download is gepauzeerd.',
    downloading: 'Het programma wordt gedownload.',
    installing: 'Het programma wordt gecontroleerd en geïnstalleerd.',
    signedOut: 'Geïnstalleerd. Log in om je abonnement te gebruiken.',
    signingIn: 'Rond het inloggen af in je browser.',
    signedIn: 'Ingelogd. Kies de modellen in een chat of taak.',
    apiKey:
      'Ingelogd met een API-sleutel: het gebruik gaat op rekening van die sleutel, niet van een abonnement.',
  },
  actions: {
    download: 'Downloaden',
    resume: 'Hervatten',
    'cancel-download': 'Pauzeren',
    'sign-in': 'Inloggen',
    'sign-in-device': 'Inloggen met een code',
    'use-code': 'Een code gebruiken',
    'open-sign-in-page': 'Inlogpagina openen',
    'cancel-sign-in': 'Inloggen annuleren',
    'sign-out': 'Uitloggen',
  },
  code: {
    device: 'Voer deze code in op de pagina:',
    label: 'Code van de inlogpagina',
    send: 'Inloggen afronden',
    invalid: 'Plak de hele code zoals de pagina hem toont.',
  },
  removal: {
    action: 'Verwijderen',
    title: 'Het programma voor {name} verwijderen?',
    text: 'Chats en taken met dit abonnement werken op deze computer pas weer na een nieuwe download. Je chats blijven bewaard en je blijft ingelogd.',
    inUse:
      'Het programma kon niet worden verwijderd. Als een chat of taak het gebruikt, probeer het daarna opnieuw.',
  },
  failures: {
    download:
      'De download is afgebroken. Controleer je verbinding en download opnieuw; hij gaat verder waar hij stopte.',
    integrity: 'Het bestand is niet het verwachte en wordt niet gebruikt. Download het opnieuw.',
    signature:
      'De handtekening van de aanbieder kon niet worden bevestigd, dus het programma is verwijderd. Download het opnieuw.',
    'disk-space': 'Er is niet genoeg vrije ruimte. Maak ruimte vrij en download opnieuw.',
    timeout: 'Het inloggen is niet op tijd afgerond. Log opnieuw in.',
    failed: 'Het inloggen is niet gelukt. Probeer het opnieuw.',
    'shell-missing': 'Dit abonnement heeft Git voor Windows nodig. Installeer het en log opnieuw in.',
    network: 'De aanbieder was niet bereikbaar. Controleer je verbinding en log opnieuw in.',
    'cpu-unsupported': 'Het programma werkt niet op de processor van deze computer.',
    'port-busy': 'Een ander programma blokkeert het inloggen. Sluit het of log in met een code.',
    browser: 'Je browser kon niet worden geopend. Probeer het opnieuw.',
    refused: 'Dat is niet gelukt. Probeer het opnieuw.',
  },
  reconnect: {
    title: 'Je {name}-abonnement verbinden',
    needed: {
      chat: 'Een chat gebruikt dit abonnement, dat op deze computer niet klaar is.',
      task: 'Een taak gebruikt dit abonnement, dat op deze computer niet klaar is.',
    },
    ready: {
      chat: 'Het abonnement is klaar. Stuur je bericht opnieuw.',
      task: 'Het abonnement is klaar. Voer de taak opnieuw uit.',
    },
    notNow: 'Niet nu',
    withdrawn: 'Je organisatie biedt het {name}-abonnement niet meer aan. Gebruik een ander model.',
  },
  run: {
    limit: 'De gebruikslimiet van je abonnement is bereikt. Probeer het opnieuw zodra die is gereset.',
    signedOut: 'Log opnieuw in op je abonnement via Instellingen › AI-abonnementen.',
    toolMissing: 'Download het programma van je abonnement opnieuw via Instellingen › AI-abonnementen.',
    shellMissing: 'Dit abonnement heeft Git voor Windows nodig. Installeer het en probeer het opnieuw.',
    unavailable: 'De aanbieder van je abonnement is tijdelijk niet beschikbaar. Probeer het opnieuw.',
    stalled:
      'Het programma van je abonnement reageerde niet meer, dus dit antwoord is beëindigd. Probeer het opnieuw.',
    stopped: 'Het programma van je abonnement is onverwacht gestopt. Probeer het opnieuw.',
    conversationMissing: 'Het programma van je abonnement kon dit gesprek niet vinden. Probeer het opnieuw.',
    toolsNotReady:
      'De tools van Ostrel waren niet klaar, dus deze automatische uitvoering is niet gestart. Probeer het zo opnieuw.',
    notSaved:
      'Dit antwoord kon niet op deze computer worden opgeslagen. Controleer de vrije ruimte en probeer het opnieuw.',
  },
  limit: {
    'five-hour': 'Je {name}-abonnement nadert de vijfuurslimiet.',
    weekly: 'Je {name}-abonnement nadert de weeklimiet.',
    general: 'Je {name}-abonnement nadert de limiet.',
    used: '{percent}% is gebruikt.',
    resets: 'De limiet wordt gereset op {day} om {time}.',
  },
};
