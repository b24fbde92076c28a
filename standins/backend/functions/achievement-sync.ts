/*
 * Stores a batch of earned achievements for one member of an organization and, when `pull` is set,
 * returns what is held for that member. The shape of the input is checked first, then the
 * membership, and only then does one transaction write and read, so a pulled list already contains
 * the rows this call added.
 */
import {
  AchievementSyncRequestSchema,
  type AchievementSyncResult,
} from '../../../main/contracts/achievements/sync.ts';
import { type Clock, timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import type { RowStore } from '../store/rows.ts';

/** Keeps each achievement of a member once, from whichever device delivers it first. */
export function syncAchievements(
  store: RowStore,
  clock: Clock,
  member: string,
  input: unknown,
): AchievementSyncResult {
  const { data } = AchievementSyncRequestSchema.safeParse(input);
  if (!data) throw refuse.argument('invalid_achievement_sync');
  const { organizationId, items, pull } = data;
  // The row id joins organization and member. A missing row and any status but `active` get the
  // same refusal.
  if (store.find('organization_members', `${organizationId}:${member}`)?.status !== 'active')
    throw refuse.notAllowed();
  const { database } = store;
  const owner = { organizationId, member };
  return database.transaction(() => {
    for (const { key, earnedAt } of items) {
      database.run(
        'INSERT INTO achievement_unlocks VALUES (:organizationId, :member, :key, :now, :earnedAt) ON CONFLICT DO NOTHING',
        { ...owner, key, now: timestamp(clock.now()), earnedAt },
      );
    }
    const held = `SELECT key, unlocked_at AS unlockedAt, earned_at AS earnedAt FROM achievement_unlocks
      WHERE organization_id = :organizationId AND user_id = :member`;
    // Items that were stored before are acknowledged too, although their insert did nothing.
    return {
      acknowledged: items.map(({ key, version, payloadHash }) => ({ key, version, payloadHash })),
      unlocks: pull ? database.all(held, owner) : [],
      hasMore: false,
    };
  });
}
