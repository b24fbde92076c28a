/*
 * Gives the German texts for the list of achievements, its filters, progress and tiers, checked
 * against the shape of the English source.
 */
import type { achievements as source } from '../en/achievements.ts';
import type { Translation } from '../message.ts';

/**
 * Names in braces stay untranslated because they mark where values go: 3, 12 and 40 give "3 von 12
 * freigeschaltet, 40 Punkte".
 */
export const achievements: Translation<typeof source> = {
  title: 'Erfolge',
  summary: '{unlocked} von {count} freigeschaltet, {points} Punkte',
  filter: 'Anzeigen',
  filters: { all: 'Alle', unlocked: 'Freigeschaltet', locked: 'Noch offen' },
  none: { unlocked: 'Noch ist nichts freigeschaltet', locked: 'Alles ist freigeschaltet' },
  failed: 'Die Erfolge konnten nicht geladen werden',
  points: '{points} Punkte',
  unlockedOn: 'Freigeschaltet am {day}',
  needs: 'Zuerst: {titles}',
  progress: '{value} von {target}',
  example: 'Probieren Sie es aus',
  celebration: 'Erfolg freigeschaltet: {title}',
  show: 'Anzeigen',
  tiers: {
    easy: 'Erste Schritte',
    explorer: 'Entdecken',
    builder: 'Aufbauen',
    operator: 'Betreiben',
    expert: 'Meistern',
  },
};
