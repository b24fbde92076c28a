/*
 * Provides the exact-key record check that the member parsers build on, along with the scope,
 * onboarding state and release parsers. A scope is a pair of UUID-shaped ids, and a release scope
 * adds one name from a fixed list. Missing and surplus keys are refused alike, with a TypeError
 * whose sentence the caller supplies.
 */
import { hasExactKeys, isPlainRecord, type PlainRecord } from '../../values/records.ts';
import { isUuidShaped } from '../../values/uuid-shape.ts';

/**
 * Passed on so that the notes and preferences modules get it together with the scope parser.
 */
export { isUuidShaped };

/** A record with exactly these keys; the member records refuse with one sentence each. */
export function memberRecord(value: unknown, keys: readonly string[], refusal: string): PlainRecord {
  if (!isPlainRecord(value) || !hasExactKeys(value, keys)) throw new TypeError(refusal);
  return value;
}

/** The member and organization that the window acts for. */
export interface MemberOnboardingScope {
  readonly userId: string;
  readonly organizationId: string;
}

export function parseMemberOnboardingScope(value: unknown): MemberOnboardingScope {
  const refusal = 'Invalid onboarding scope';
  const { userId, organizationId } = memberRecord(value, ['userId', 'organizationId'], refusal);
  if (!isUuidShaped(userId) || !isUuidShaped(organizationId)) throw new TypeError(refusal);
  return { userId, organizationId };
}

export interface MemberOnboardingState {
  readonly complete: boolean;
}

export function parseMemberOnboardingState(value: unknown): MemberOnboardingState {
  const { complete } = memberRecord(value, ['complete'], 'Invalid onboarding state');
  if (typeof complete !== 'boolean') throw new TypeError('Invalid onboarding state');
  return { complete };
}

/**
 * The constant tuple is the source of both the type and the runtime check, so a release is added
 * here alone.
 */
export const whatsNewReleaseIds = ['item-chat', 'map-and-monitor'] as const;
export type WhatsNewReleaseId = (typeof whatsNewReleaseIds)[number];

export interface WhatsNewReleaseScope extends MemberOnboardingScope {
  readonly release: WhatsNewReleaseId;
}

export function isWhatsNewReleaseId(value: unknown): value is WhatsNewReleaseId {
  return (whatsNewReleaseIds as readonly unknown[]).includes(value);
}

export function parseWhatsNewReleaseScope(value: unknown): WhatsNewReleaseScope {
  if (!isPlainRecord(value)) throw new TypeError('Invalid release scope');
  // The release is split off because the scope parser takes exactly two keys. A stray key stays in
  // the rest and is refused there.
  const { release, ...scope } = value;
  // Checked before the member ids, so an unknown name is reported even when the ids are missing
  // too.
  if (!isWhatsNewReleaseId(release)) throw new TypeError('Unknown release');
  return { ...parseMemberOnboardingScope(scope), release };
}
