/*
 * Turns one product action into counters and unlocks, and makes sure that repeating it changes
 * nothing. award first has checkedAction fill in and check the input, then works inside a single
 * rows.write: it claims the event id with a receipt, raises the counters, and only then chooses
 * among the keys that were earned.
 */
import {
  COUNTER_KEYS,
  PRODUCT_ACHIEVEMENT_KEYS,
  selectAchievement,
  type ProductAchievementKey,
  type ProductCounterKind,
} from '../../contracts/achievements/keys.ts';
import { assertCanonicalTimestamp, assertOpaqueId } from '../../contracts/cloud/local-data.ts';
import { countSource, reachedTargets } from './counters.ts';
import { SCOPE_VALUES, type AchievementChange, type ScopeRows } from './scope-rows.ts';
import { hasEarned, unlockedKeys, unlockLocally } from './unlocks.ts';

const ACHIEVEMENT_MAX_ACTION_RECEIPTS = 512;
const MAX_COUNTER_FACTS = 50;

export interface ProductAction {
  /** What was acted on. */
  readonly sourceId: string;
  /** The action itself: the same id never counts twice. */
  readonly eventId?: string;
  readonly startedAt?: string;
  readonly occurredAt: string;
  readonly keys: readonly ProductAchievementKey[];
  readonly counters?: readonly { readonly kind: ProductCounterKind; readonly sourceId: string }[];
}

/**
 * Reports a change of false for an action that is empty, already known or too old to judge.
 */
export function award(rows: ScopeRows, input: ProductAction): AchievementChange {
  const { eventId, startedAt, occurredAt, keys, counters } = checkedAction(input);
  if (keys.length === 0 && counters.length === 0) return rows.change(false);
  return rows.write(() => {
    // Old receipts are removed, so a missing receipt does not prove that an event is new. An
    // unlock from the same event, or a start that falls under the compaction mark, settles those
    // cases.
    if (
      hasEarned(rows, 'desktop_command', eventId) ||
      rows.isCompacted('action_compacted_before', startedAt)
    ) {
      return rows.change(false);
    }
    const isNew = rows.run(
      `INSERT INTO achievement_action_receipts VALUES (${SCOPE_VALUES}, @eventId, @startedAt) ON CONFLICT DO NOTHING`,
      { eventId, startedAt },
    );
    if (!isNew) return rows.change(false);
    // The filter is run for its effect: countSource must have raised the counters before
    // reachedTargets reads them below.
    const counted = counters.filter(({ kind, sourceId }) => countSource(rows, kind, sourceId, occurredAt));
    // A key that depends on a counter is dropped when the caller names it, as only a reached
    // target may earn it.
    const candidates = [
      ...keys.filter((key) => !COUNTER_KEYS.has(key)),
      ...counters.flatMap(({ kind }) => reachedTargets(rows, kind)),
    ];
    const unlocked = unlockLocally(rows, selectAchievement(candidates, unlockedKeys(rows)), {
      sourceClass: 'desktop_command',
      sourceId: eventId,
      unlockedAt: occurredAt,
    });
    // Writes the same mark that the isCompacted check above reads.
    rows.compact({
      table: 'achievement_action_receipts',
      id: 'event_id',
      where: 'TRUE',
      keep: ACHIEVEMENT_MAX_ACTION_RECEIPTS,
      watermark: 'action_compacted_before',
    });
    return rows.change(counted.length > 0, unlocked);
  });
}

function checkedAction(action: ProductAction): Required<ProductAction> {
  // With only sourceId 's' and a time t given, eventId becomes 's' and startedAt becomes t.
  const { sourceId, eventId = sourceId, occurredAt, startedAt = occurredAt, keys, counters = [] } = action;
  assertOpaqueId(sourceId, 'sourceId');
  assertOpaqueId(eventId, 'eventId');
  assertCanonicalTimestamp(startedAt, 'startedAt');
  assertCanonicalTimestamp(occurredAt, 'occurredAt');
  // Comparing text orders times only when both have the canonical form, so this follows the
  // assertions.
  if (startedAt > occurredAt) throw new TypeError('Achievement action predates its start.');
  if (keys.length > PRODUCT_ACHIEVEMENT_KEYS.length || counters.length > MAX_COUNTER_FACTS) {
    throw new RangeError('Product achievement action is too large.');
  }
  if (!keys.every((key) => PRODUCT_ACHIEVEMENT_KEYS.includes(key))) {
    throw new TypeError('Product achievement key is not allowed.');
  }
  for (const counter of counters) {
    if (!['task_completed', 'workflow_materialized'].includes(counter.kind)) {
      throw new TypeError('Achievement counter kind is invalid.');
    }
    assertOpaqueId(counter.sourceId, 'counter sourceId');
  }
  return { sourceId, eventId, startedAt, occurredAt, keys, counters };
}
