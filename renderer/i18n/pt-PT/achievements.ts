/*
 * European Portuguese texts for achievements: the totals, a filter, the progress of an entry and
 * the names of the tiers.
 */
import type { achievements as source } from '../en/achievements.ts';
import type { Translation } from '../message.ts';

/**
 * With 3 unlocked, a count of 10 and 40 points, `summary` reads '3 de 10 alcançadas, 40 pontos'.
 * `none` has no text for the `all` filter.
 */
export const achievements: Translation<typeof source> = {
  title: 'Conquistas',
  summary: '{unlocked} de {count} alcançadas, {points} pontos',
  filter: 'Mostrar',
  filters: { all: 'Todas', unlocked: 'Alcançadas', locked: 'Por alcançar' },
  none: { unlocked: 'Ainda não alcançou nenhuma', locked: 'Alcançou todas' },
  failed: 'Não foi possível carregar as conquistas',
  points: '{points} pontos',
  unlockedOn: 'Alcançada a {day}',
  needs: 'Depois de: {titles}',
  progress: '{value} de {target}',
  example: 'Experimente',
  celebration: 'Conquista alcançada: {title}',
  show: 'Mostrar',
  tiers: {
    easy: 'Primeiros passos',
    explorer: 'Explorar',
    builder: 'Construir',
    operator: 'Operar',
    expert: 'Dominar',
  },
};
