/*
 * Supplies the French labels and messages for fields that an agent places in a conversation,
 * including the notice for content that cannot be displayed.
 */
import type { inline as source } from '../en/inline.ts';
import type { Translation } from '../message.ts';

/**
 * The sentence in required stands alone, whereas requiredLabel wraps a field's own label: "Nom"
 * becomes "Nom (obligatoire)". The label passed in should not already carry that suffix.
 */
export const inline: Translation<typeof source> = {
  send: 'Envoyer',
  sent: 'Envoyé comme message',
  required: 'Ce champ est obligatoire.',
  requiredLabel: '{label} (obligatoire)',
  yes: 'Oui',
  no: 'Non',
  unreadable: 'Cette version d’Ostrel ne peut pas afficher ce que l’agent a placé ici.',
};
