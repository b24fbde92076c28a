/*
 * French text for achievements: the list with its filters, the progress of each entry and the
 * notice shown on unlocking.
 */
import type { achievements as source } from '../en/achievements.ts';
import type { Translation } from '../message.ts';

/**
 * The none group has no text for the filter all, just for unlocked and locked. In summary the
 * labels stand before the numbers, so no plural forms are needed: "Débloqués : 3 sur 20, points :
 * 45".
 */
export const achievements: Translation<typeof source> = {
  title: 'Succès',
  summary: 'Débloqués : {unlocked} sur {count}, points : {points}',
  filter: 'Afficher',
  filters: { all: 'Tous', unlocked: 'Débloqués', locked: 'À venir' },
  none: { unlocked: 'Rien n’est encore débloqué', locked: 'Tout est débloqué' },
  failed: 'Les succès n’ont pas pu être chargés',
  points: '{points} points',
  unlockedOn: 'Débloqué le {day}',
  needs: 'D’abord : {titles}',
  progress: '{value} sur {target}',
  example: 'Essayez',
  celebration: 'Succès débloqué : {title}',
  show: 'Afficher',
  tiers: {
    easy: 'Premiers pas',
    explorer: 'Explorer',
    builder: 'Construire',
    operator: 'Piloter',
    expert: 'Maîtriser',
  },
};
