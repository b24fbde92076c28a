import type { AchievementKey } from '../../main/contracts/achievements/keys.ts';
import type { AchievementCatalogue, AchievementTexts } from '../../main/contracts/achievements/texts.ts';
import type { AchievementView } from '../../main/contracts/product-api/achievements/achievements.ts';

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
