/*
 * Reads achievements from unknown values and derives their types from the readers. A list is read
 * item by item through the view reader, which in turn hands progress to a reader of its own. That
 * one adds a check across two fields, which a plain record of separate fields cannot express.
 */
import {
  ProductContractError,
  list,
  machineText,
  named,
  nullableTimestamp,
  oneOf,
  openText,
  optional,
  parseArray,
  parseBoolean,
  record,
  text,
  whole,
} from '../primitives/index.ts';

const MAX_STEPS = 10_000;

/**
 * The target starts at 1, so dividing the value by it to get a share never divides by zero.
 */
const readProgress = record({
  target: named('achievement progress target', whole(1, MAX_STEPS)),
  value: named('achievement progress', whole(0, MAX_STEPS)),
});
export type AchievementProgress = ReturnType<typeof readProgress>;

export function parseAchievementProgress(value: unknown): AchievementProgress {
  const progress = readProgress(value);
  // Each number can be in range while the pair is not: 5 of 5 passes as complete, 6 of 5 is
  // refused.
  if (progress.value > progress.target) throw new ProductContractError('achievement progress is invalid');
  return progress;
}

export const parseAchievementKey = named('achievement key', machineText(128));

/**
 * The key, the texts, the difficulty and unlockedAt are required; the fields wrapped in optional
 * may be left out, so code that uses a view must cope without tier, points or progress.
 */
export const parseAchievementView = record({
  key: parseAchievementKey,
  title: named('achievement title', text(512)),
  description: named('achievement description', openText(8192)),
  /** What earns it. */
  trigger: named('achievement trigger', text(512)),
  difficulty: named('achievement difficulty', oneOf(['advanced', 'introductory', 'intermediate'])),
  unlockedAt: nullableTimestamp,
  tier: optional(named('achievement tier', oneOf(['easy', 'explorer', 'builder', 'operator', 'expert']))),
  points: optional(named('achievement points', whole(0, 1000))),
  order: optional(named('achievement order', whole(0, 10_000))),
  congratulations: optional(named('achievement congratulations', openText(8192))),
  example: optional(named('achievement example', openText(8192))),
  prerequisiteKeys: optional(
    named('achievement prerequisites', list(named('achievement prerequisite', machineText(128)), 32)),
  ),
  /** Unlocked, and not yet acknowledged. */
  pendingCelebration: optional(parseBoolean),
  progress: optional(parseAchievementProgress),
});
export type AchievementView = ReturnType<typeof parseAchievementView>;

/**
 * One item that does not fit is not skipped: its error leaves this function, and no list is
 * returned.
 */
export function parseAchievements(value: unknown): readonly AchievementView[] {
  return parseArray(value, parseAchievementView, 500, 'achievements');
}
