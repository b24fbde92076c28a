import type { AchievementView } from '../../main/contracts/product-api/achievements/achievements.ts';
import { en } from '../i18n/en/index.ts';
import { findMessage } from '../i18n/message.ts';
import type { Translate } from '../i18n/texts.ts';

type Achievement = Pick<
  AchievementView,
  'key' | 'title' | 'trigger' | 'description' | 'congratulations' | 'example'
>;
type Field = 'title' | 'instruction' | 'concept' | 'congratulations' | 'example';

/** The catalogue's text of an achievement that it knows, else the one that came with the achievement. */
export function achievementText(t: Translate, achievement: Achievement, field: Field): string {
  const key = `achievements.catalog.${achievement.key}.${field}`;
  // Which achievements the catalogue knows is seen at run time only.
  if (findMessage(en, key) !== undefined) return (t as (key: string) => string)(key);
  const { title, trigger, description, congratulations, example } = achievement;
  return {
    title,
    instruction: trigger,
    concept: description,
    congratulations: congratulations ?? description,
    example: example ?? '',
  }[field];
}
