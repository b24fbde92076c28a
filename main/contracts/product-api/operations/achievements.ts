/*
 * Defines two achievement rows: a list that every product application serves and an
 * acknowledgement that one may lack. The acknowledgement takes the key out of its payload record
 * and hands it over as the sole argument.
 */
import { parseAchievementKey, parseAchievements } from '../achievements/achievements.ts';
import { parseEmptyPayload, parseNullProductValue, record } from '../primitives/index.ts';
import { operation, optionalOperation } from './operation.ts';
import { unavailableAchievements } from './unavailable.ts';

export const achievementOperations = {
  'achievements.list': operation(parseEmptyPayload, {
    method: 'listAchievements',
    value: parseAchievements,
  }),
  'achievements.acknowledge': optionalOperation(record({ key: parseAchievementKey }), {
    method: 'acknowledgeAchievement',
    args: ({ key }) => [key],
    value: parseNullProductValue,
    unserved: () => unavailableAchievements,
  }),
};
