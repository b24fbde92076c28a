/*
 * Parses small product answers: an empty one, the outcome of a native save, an achievement event
 * and a feature's availability. The parsers for records are put together from the shared field
 * helpers. Two of the types are derived from their parsers, so a change to the parser changes the
 * type too, while `FeatureAvailability` is written out by hand and has to be kept in step.
 */
import { named } from './fields.ts';
import { list } from './lists.ts';
import { record } from './records.ts';
import { oneOf, parseBoolean, parseId, ProductContractError } from './refusal.ts';
import { text } from './text.ts';

/** The serializer of an operation whose value is the same on both sides. */
export function identityProductValue<Value>(value: Value): Value {
  return value;
}

export function parseNullProductValue(value: unknown): null {
  if (value !== null) throw new ProductContractError('Expected an empty product response');
  return null;
}

export const parseNativeSaveResult = record({
  status: named('save status', oneOf(['saved', 'cancelled'])),
});
export type NativeSaveResult = ReturnType<typeof parseNativeSaveResult>;

export const parseAchievementUnlockedEvent = record({
  organizationId: named('organization id', parseId),
  userId: named('user id', parseId),
  achievementKeys: named('achievement keys', list(named('achievement key', text(128)), 200)),
});
export type AchievementUnlockedEvent = ReturnType<typeof parseAchievementUnlockedEvent>;

export interface FeatureAvailability {
  readonly available: boolean;
  readonly policyPermitted: boolean;
}

/**
 * The reader is built on each call because its field names contain the caller's label.
 */
export function parseFeatureAvailability(value: unknown, label: string): FeatureAvailability {
  return Object.freeze(
    record({
      available: named(`${label}.available`, parseBoolean),
      policyPermitted: named(`${label}.policyPermitted`, parseBoolean),
    })(value),
  );
}
