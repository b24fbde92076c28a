/*
 * Holds the Dutch wording for a list of achievements with its filters, progress and tiers.
 * `filters` and `none` share the keys `unlocked` and `locked`, so one filter value can select both
 * its label and its empty text; `all` has no empty text.
 */
import type { achievements as source } from '../en/achievements.ts';
import type { Translation } from '../message.ts';

/**
 * `summary` is a plain string despite its `{count}`, so no plural form is chosen and numbers are
 * merely formatted: 3, 40 and 1200 give "3 van 40 behaald, 1.200 punten" with Dutch number
 * formatting.
 */
export const achievements: Translation<typeof source> = {
  title: 'Prestaties',
  summary: '{unlocked} van {count} behaald, {points} punten',
  filter: 'Tonen',
  filters: { all: 'Alle', unlocked: 'Behaald', locked: 'Nog te gaan' },
  none: { unlocked: 'Er is nog niets behaald', locked: 'Alles is behaald' },
  failed: 'De prestaties konden niet worden geladen',
  points: '{points} punten',
  unlockedOn: 'Behaald op {day}',
  needs: 'Eerst: {titles}',
  progress: '{value} van {target}',
  example: 'Probeer het',
  celebration: 'Prestatie behaald: {title}',
  show: 'Tonen',
  tiers: {
    easy: 'Eerste stappen',
    explorer: 'Ontdekken',
    builder: 'Bouwen',
    operator: 'Besturen',
    expert: 'Beheersen',
  },
};
