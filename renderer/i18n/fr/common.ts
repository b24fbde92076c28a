/*
 * French words shared across the app, from button labels and relative days to general fault
 * messages. The faults are keyed by error code, with unknown worded broadly enough for a failure
 * that has no text of its own.
 */
import type { common as source } from '../en/common.ts';
import type { Translation } from '../message.ts';

/**
 * The offline fault promises that a retry does nothing twice, so it suits requests that can be
 * repeated without a second effect. The typographic apostrophe ’ does not end a single-quoted
 * string, so it needs no escaping.
 */
export const common: Translation<typeof source> = {
  cancel: 'Annuler',
  close: 'Fermer',
  back: 'Retour',
  retry: 'Réessayer',
  save: 'Enregistrer',
  delete: 'Supprimer',
  copy: 'Copier',
  copied: 'Copié',
  loading: 'Chargement',
  today: 'Aujourd’hui',
  yesterday: 'Hier',
  tomorrow: 'Demain',
  more: 'Autres actions',
  search: 'Rechercher',
  dismiss: 'Masquer',
  nobody: 'Personne',
  timeUnread: 'Écrivez une heure, par exemple 14:30.',
  previousMonth: 'Mois précédent',
  panelWidth: 'Largeur du panneau',
  nextMonth: 'Mois suivant',
  notKept: 'Votre saisie sera perdue si Ostrel redémarre.',
  faults: {
    offline: 'Le service d’Ostrel n’a pas répondu. Réessayez : rien ne sera fait deux fois.',
    auth_expired: 'Votre session a pris fin. Reconnectez-vous, puis réessayez.',
    invalid_argument: 'Une valeur n’est pas valide. Vérifiez votre saisie et réessayez.',
    storage_full: 'Il n’y a plus d’espace sur le disque. Libérez-en, puis réessayez.',
    update_required: 'Mettez Ostrel à jour pour continuer.',
    unknown: 'Cela n’a pas fonctionné. Réessayez.',
  },
};
