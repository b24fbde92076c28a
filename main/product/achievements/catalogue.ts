/*
 * Builds the part of an achievement that is the same for everyone, from its texts, its
 * prerequisites and its place in the presentation order. The place alone decides the tier, so
 * moving a key across the start of a tier also changes its points and difficulty.
 */
import { ACHIEVEMENT_TEXTS } from '../../contracts/achievements/texts.ts';
import {
  ACHIEVEMENT_PREREQUISITES,
  ACHIEVEMENT_PRESENTATION_ORDER,
  assertAcyclicAchievementPrerequisites,
  type AchievementKey,
} from '../../contracts/achievements/keys.ts';
import type { AchievementView } from '../../contracts/product-api/achievements/achievements.ts';

export type AchievementDefinition = Omit<AchievementView, 'unlockedAt' | 'pendingCelebration' | 'progress'>;

/** Each tier begins at a key of the presentation order. */
const TIERS = [
  { from: 'first_task_complete', tier: 'easy', points: 10, difficulty: 'introductory' },
  { from: 'workspace_ready', tier: 'explorer', points: 25, difficulty: 'intermediate' },
  { from: 'task_agent_prepared', tier: 'builder', points: 50, difficulty: 'advanced' },
  { from: 'task_finisher', tier: 'operator', points: 100, difficulty: 'advanced' },
  { from: 'task_champion', tier: 'expert', points: 200, difficulty: 'advanced' },
] as const;

export function achievementDefinitions(): readonly AchievementDefinition[] {
  assertAcyclicAchievementPrerequisites();
  return ACHIEVEMENT_PRESENTATION_ORDER.map(define);
}

/**
 * `map` passes the index as `order`. `findLast` picks the last tier that starts at or before it,
 * which needs `TIERS` in presentation order: a key between `workspace_ready` and
 * `task_agent_prepared` gets 25 points.
 */
function define(key: AchievementKey, order: number): AchievementDefinition {
  const { tier, points, difficulty } =
    TIERS.findLast(({ from }) => ACHIEVEMENT_PRESENTATION_ORDER.indexOf(from) <= order) ?? TIERS[0];
  const { instruction: trigger, concept: description, ...texts } = ACHIEVEMENT_TEXTS[key];
  const prerequisiteKeys = [...ACHIEVEMENT_PREREQUISITES[key]];
  return { key, ...texts, description, trigger, difficulty, tier, points, order, prerequisiteKeys };
}
