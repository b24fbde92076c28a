/*
 * Holds the Dutch texts for speech recognition on the user's own computer. `dictation` covers a
 * recording from start to written text, including a wait while another transcription finishes.
 * `model` covers the download that recognition depends on: its states, its failures and its
 * removal. The two meet in `removeText`, which warns that nothing can be dictated or transcribed
 * until the model is back.
 */
import type { voice as source } from '../en/voice.ts';
import type { Translation } from '../message.ts';

/**
 * `about` promises that no sound leaves the computer for transcription, so it has to change if
 * that ever does. Removal is not lasting either: `removeText` says the app downloads the model
 * again at its next start. `{size}` must stay as written, since it marks where the download size
 * goes. `disk-space` is quoted because a hyphen is not allowed in a bare key.
 */
export const voice: Translation<typeof source> = {
  title: 'Spraak',
  about:
    'Dictaten, vergaderingen en bijgevoegde opnamen worden op deze computer uitgeschreven. Daarvoor verlaat geen geluid de computer.',
  dictation: {
    start: 'Dicteren',
    finish: 'Dicteren afronden',
    discard: 'Dictaat weggooien',
    listening: 'Luistert',
    transcribing: 'Schrijft uit wat je zei',
    waiting: 'Wacht tot een andere transcriptie klaar is',
    faults: {
      denied: 'Geef Ostrel toegang tot de microfoon in de systeeminstellingen.',
      noMicrophone: 'Er kon geen microfoon worden geopend. Controleer of er een is aangesloten.',
      unavailable: 'Spraakherkenning kon op deze computer niet worden gestart.',
      nothingHeard: 'Er zijn geen woorden gehoord. Probeer het dichter bij de microfoon.',
      failed: 'Wat je zei, kon niet in tekst worden omgezet. Probeer het opnieuw.',
    },
  },
  model: {
    name: 'Spraakmodel',
    missing: 'Het spraakmodel staat nog niet op deze computer. De download is {size}.',
    states: {
      downloading: 'Het spraakmodel wordt gedownload.',
      verifying: 'De download wordt gecontroleerd.',
      loading: 'Het spraakmodel wordt uitgeprobeerd.',
      paused: 'De download van het spraakmodel is gepauzeerd.',
      ready: 'Het spraakmodel is klaar.',
    },
    failures: {
      download:
        'Het spraakmodel kon niet worden gedownload. Controleer je verbinding en probeer het opnieuw.',
      integrity: 'De download was beschadigd en wordt niet gebruikt. Probeer het opnieuw.',
      'disk-space': 'Er is te weinig ruimte voor het spraakmodel. Maak ruimte vrij en probeer het opnieuw.',
      unconfigured: 'Deze versie van Ostrel heeft geen bron voor het spraakmodel.',
      runtime: 'Het spraakmodel is er, maar de spraakherkenning kon het niet laden.',
    },
    unknown: 'De status van het spraakmodel kon niet worden gelezen.',
    download: 'Downloaden',
    resume: 'Hervatten',
    pause: 'Pauzeren',
    remove: 'Verwijderen',
    removeTitle: 'Spraakmodel verwijderen?',
    removeText:
      'Er kan niets worden gedicteerd of uitgeschreven tot het opnieuw is gedownload. Ostrel doet dat zelf bij de volgende start.',
    notRemoved:
      'Het spraakmodel kon niet worden verwijderd. Loopt er een transcriptie, probeer het dan daarna opnieuw.',
  },
};
