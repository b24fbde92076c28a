/*
 * Supplies the Spanish texts for a list of achievements, its filters and its tiers. The English
 * object is imported as a type only, so this module does not load it at run time.
 */
import type { achievements as source } from '../en/achievements.ts';
import type { Translation } from '../message.ts';

/**
 * "none" has a text for the unlocked and locked filters but not for "all". With 3, 20 and 45
 * filled in, the summary reads "3 de 20 conseguidos, 45 puntos".
 */
export const achievements: Translation<typeof source> = {
  title: 'Logros',
  summary: '{unlocked} de {count} conseguidos, {points} puntos',
  filter: 'Mostrar',
  filters: { all: 'Todos', unlocked: 'Conseguidos', locked: 'Por conseguir' },
  none: { unlocked: 'Aún no has conseguido ninguno', locked: 'Los has conseguido todos' },
  failed: 'No se pudieron cargar los logros',
  points: '{points} puntos',
  unlockedOn: 'Conseguido el {day}',
  needs: 'Después de: {titles}',
  progress: '{value} de {target}',
  example: 'Pruébalo',
  celebration: 'Logro conseguido: {title}',
  show: 'Mostrar',
  tiers: {
    easy: 'Primeros pasos',
    explorer: 'Explorar',
    builder: 'Construir',
    operator: 'Operar',
    expert: 'Dominar',
  },
};
