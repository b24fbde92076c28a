/*
 * Carries the French wording for updating the app, from the search for a new version through
 * download and installation to the faults on the way. `steps` describes the stages of an update
 * and `faults` the actions that failed.
 */
import type { updates as source } from '../en/updates.ts';
import type { Translation } from '../message.ts';

/**
 * `ready`, `install` and `look` occur at more than one level with different texts, so the full
 * dotted key matters: `steps.ready` announces the coming restart, while `ready` just says that a
 * new version is there.
 */
export const updates: Translation<typeof source> = {
  required: 'Ostrel a besoin d’une mise à jour',
  progress: 'Progression de la mise à jour',
  steps: {
    looking: 'Recherche de la nouvelle version.',
    fetching: 'La nouvelle version est en cours de téléchargement. Votre travail est en sécurité.',
    ready: 'La nouvelle version est là. L’installation prend un instant, puis Ostrel redémarre.',
    installing: 'La nouvelle version s’installe. Ostrel redémarre tout seul.',
    stuck:
      'La nouvelle version n’a pas pu être téléchargée. Réessayez, ou téléchargez-la dans votre navigateur.',
  },
  install: 'Installer et redémarrer',
  fetchYourself: 'La télécharger dans le navigateur',
  look: 'Rechercher des mises à jour',
  downloading: 'Téléchargement de la mise à jour…',
  newest: 'Vous avez la dernière version.',
  ready: 'Une nouvelle version est prête.',
  faults: {
    install: 'La mise à jour n’a pas pu être installée. Réessayez.',
    installer: 'Votre navigateur n’a pas pu être ouvert. Réessayez.',
    look: 'Ostrel n’a pas pu rechercher de mises à jour.',
    download: 'La nouvelle version n’a pas pu être téléchargée.',
  },
};
