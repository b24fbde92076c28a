import type { AchievementKey } from '../../main/contracts/achievements/keys.ts';
import type { AchievementCatalogue, AchievementTexts } from '../../main/contracts/achievements/texts.ts';
import type { AchievementView } from '../../main/contracts/product-api/achievements/achievements.ts';

const SETTLING_IN_MS = 10 * 60_000;
const CELEBRATION_INTERVAL_MS = 60 * 60_000;

/** A celebration lies over what the member reads: none comes soon after a start, and at most one an hour. */
export function mayCelebrate(sinceStartMs: number, sinceLastMs: number | null): boolean {
  return sinceStartMs >= SETTLING_IN_MS && (sinceLastMs === null || sinceLastMs >= CELEBRATION_INTERVAL_MS);
}

type Achievement = Pick<
  AchievementView,
  'key' | 'title' | 'trigger' | 'description' | 'congratulations' | 'example'
>;

/** The catalogue's text of an achievement that it knows, else the one that came with the achievement. */
export function achievementText(
  catalogue: AchievementCatalogue | null,
  achievement: Achievement,
  field: keyof AchievementTexts,
): string {
  const { key, title, trigger, description, congratulations = description, example = '' } = achievement;
  if (catalogue && Object.hasOwn(catalogue, key)) return catalogue[key as AchievementKey][field];
  return { title, instruction: trigger, concept: description, congratulations, example }[field];
}
