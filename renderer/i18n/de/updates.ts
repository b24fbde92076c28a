/*
 * Supplies the German wording for updating the app, from looking for a newer version through
 * downloading and installing it to the restart. The steps group narrates a required update as it
 * proceeds, while the entries beside it label buttons and short results, and faults explains an
 * action that failed.
 */
import type { updates as source } from '../en/updates.ts';
import type { Translation } from '../message.ts';

/**
 * The key ready exists twice: the one in steps also announces the installation and restart, the
 * outer one just says a version is waiting. In faults, install is about the installation itself,
 * whereas installer is about a browser that did not open.
 */
export const updates: Translation<typeof source> = {
  required: 'Ostrel braucht ein Update',
  progress: 'Fortschritt des Updates',
  steps: {
    looking: 'Die neuere Version wird gesucht.',
    fetching: 'Die neuere Version wird heruntergeladen. Ihre Arbeit ist sicher.',
    ready: 'Die neuere Version ist da. Die Installation dauert einen Moment, dann startet Ostrel neu.',
    installing: 'Die neuere Version wird installiert. Ostrel startet von selbst neu.',
    stuck:
      'Die neuere Version konnte nicht heruntergeladen werden. Versuchen Sie es erneut oder laden Sie sie im Browser herunter.',
  },
  install: 'Installieren und neu starten',
  fetchYourself: 'Im Browser herunterladen',
  look: 'Nach Updates suchen',
  downloading: 'Update wird heruntergeladen\u00A0…',
  newest: 'Sie haben die neueste Version.',
  ready: 'Eine neuere Version ist bereit.',
  faults: {
    install: 'Das Update konnte nicht installiert werden. Versuchen Sie es erneut.',
    installer: 'Ihr Browser ließ sich nicht öffnen. Versuchen Sie es erneut.',
    look: 'Ostrel konnte nicht nach Updates suchen.',
    download: 'Die neuere Version konnte nicht heruntergeladen werden.',
  },
};
