/*
 * Supplies the French wording for dictation and for the speech model it depends on, including
 * download, trial, removal and faults. The `dictation` group follows one recording from start to
 * transcription, while `model` describes the download and condition of the model itself. A model
 * is described by one of `states`, one of `failures`, or `unknown` when its state could not be
 * read.
 */
import type { voice as source } from '../en/voice.ts';
import type { Translation } from '../message.ts';

/**
 * `disk-space` is quoted because a hyphen is not allowed in a bare key. It is still found as
 * `model.failures.disk-space`, since findMessage splits keys at dots alone; a key containing a dot
 * could not be found. `{size}` has no unit in the text, so the caller must pass a finished string
 * such as "600 Mo"; a bare number would be shown without one.
 */
export const voice: Translation<typeof source> = {
  title: 'Voix',
  about:
    'Les dictées, les réunions et les enregistrements joints sont transcrits sur cet ordinateur. Aucun son ne le quitte pour cela.',
  dictation: {
    start: 'Dicter',
    finish: 'Terminer la dictée',
    discard: 'Abandonner la dictée',
    listening: 'À l’écoute',
    transcribing: 'Transcription de vos paroles',
    waiting: 'En attente de la fin d’une autre transcription',
    faults: {
      denied: 'Autorisez Ostrel à utiliser le microphone dans les réglages du système.',
      noMicrophone: 'Aucun microphone n’a pu être ouvert. Vérifiez qu’un microphone est branché.',
      unavailable: 'La reconnaissance vocale n’a pas pu démarrer sur cet ordinateur.',
      nothingHeard: 'Aucun mot n’a été entendu. Réessayez plus près du microphone.',
      failed: 'Vos paroles n’ont pas pu être transcrites. Réessayez.',
    },
  },
  model: {
    name: 'Modèle vocal',
    missing: 'Le modèle vocal n’est pas encore sur cet ordinateur. Le téléchargement fait {size}.',
    states: {
      downloading: 'Le modèle vocal est en cours de téléchargement.',
      verifying: 'Le téléchargement est en cours de vérification.',
      loading: 'Le modèle vocal est en cours d’essai.',
      paused: 'Le téléchargement du modèle vocal est en pause.',
      ready: 'Le modèle vocal est prêt.',
    },
    failures: {
      download: 'Le modèle vocal n’a pas pu être téléchargé. Vérifiez votre connexion et réessayez.',
      integrity: 'Le téléchargement était endommagé et n’est pas utilisé. Réessayez.',
      'disk-space': 'Il manque de l’espace pour le modèle vocal. Libérez-en et réessayez.',
      unconfigured: 'Cette version d’Ostrel n’a aucune source pour le modèle vocal.',
      runtime: 'Le modèle vocal est là, mais la reconnaissance vocale n’a pas pu le charger.',
    },
    unknown: 'L’état du modèle vocal n’a pas pu être lu.',
    download: 'Télécharger',
    resume: 'Reprendre',
    pause: 'Mettre en pause',
    remove: 'Supprimer',
    removeTitle: 'Supprimer le modèle vocal ?',
    removeText:
      'Rien ne pourra être dicté ni transcrit avant un nouveau téléchargement. Ostrel le fera de lui-même au prochain démarrage.',
    notRemoved:
      'Le modèle vocal n’a pas pu être supprimé. Si une transcription est en cours, réessayez ensuite.',
  },
};
