/*
 * Holds the Dutch texts for updating the app. The `steps` sentences follow one update through
 * search, download, installation and restart, with `stuck` for a download that did not succeed.
 * `faults` words failures by the action that failed.
 */
import type { updates as source } from '../en/updates.ts';
import type { Translation } from '../message.ts';

/**
 * Two keys are called `ready`: the one in `steps` warns that installing restarts the app, the
 * other only says a newer version is waiting.
 */
export const updates: Translation<typeof source> = {
  required: 'Ostrel heeft een update nodig',
  progress: 'Voortgang van de update',
  steps: {
    looking: 'De nieuwere versie wordt gezocht.',
    fetching: 'De nieuwere versie wordt gedownload. Je werk is veilig.',
    ready: 'De nieuwere versie is er. Installeren duurt even, daarna start Ostrel opnieuw.',
    installing: 'De nieuwere versie wordt geïnstalleerd. Ostrel start vanzelf opnieuw.',
    stuck:
      'De nieuwere versie kon niet worden gedownload. Probeer het opnieuw of download die in je browser.',
  },
  install: 'Installeren en opnieuw starten',
  fetchYourself: 'Downloaden in je browser',
  look: 'Naar updates zoeken',
  downloading: 'Update wordt gedownload…',
  newest: 'Je hebt de nieuwste versie.',
  ready: 'Er staat een nieuwere versie klaar.',
  faults: {
    install: 'De update kon niet worden geïnstalleerd. Probeer het opnieuw.',
    installer: 'Je browser kon niet worden geopend. Probeer het opnieuw.',
    look: 'Ostrel kon niet naar updates zoeken.',
    download: 'De nieuwere versie kon niet worden gedownload.',
  },
};
