import { isUuid } from '../values/identifiers.ts';
import { OPAQUE_ID_PATTERN } from '../values/text-forms.ts';
import { compareCodeUnits } from '../values/text.ts';
import { UtcTimestampSchema } from '../values/times.ts';

/** Whose copy of which organization's data: everything kept on the device belongs to one such pair. */
export interface LocalDataScope {
  readonly accountId: string;
  readonly organizationId: string;
}

/** The position of a record in its collection's order by time and then identifier. */
export interface CacheCursor {
  readonly updatedAt: string;
  readonly id: string;
}

/** The longest name that a collection, a device-state namespace or an object type may have. */
const MAXIMUM_NAMESPACE_LENGTH = 128;
const NAMESPACE_PATTERN = /^[a-z][a-z0-9]*(?:[._-][a-z0-9]+)*$/;
const SCOPE_MARKER_PATTERN = /^scope_marker_[0-9a-f]{32}$/;

export function isNamespace(value: unknown): value is string {
  return (
    typeof value === 'string' && value.length <= MAXIMUM_NAMESPACE_LENGTH && NAMESPACE_PATTERN.test(value)
  );
}

export function isOpaqueId(value: unknown): value is string {
  return typeof value === 'string' && OPAQUE_ID_PATTERN.test(value);
}

/**
 * A revision manifest names one such entry beside its collections. It holds no records; a new name says that
 * something in the scope was inserted, removed or changed its visibility.
 */
export function isCacheScopeMarker(collection: string): boolean {
  return SCOPE_MARKER_PATTERN.test(collection);
}

export function compareCacheCursors(left: CacheCursor, right: CacheCursor): number {
  return compareCodeUnits(left.updatedAt, right.updatedAt) || compareCodeUnits(left.id, right.id);
}

export function assertUuid(value: unknown, label: string): asserts value is string {
  if (!isUuid(value)) throw new TypeError(`${label} must be a UUID.`);
}

export function assertNamespace(value: unknown, label: string): asserts value is string {
  if (!isNamespace(value)) throw new TypeError(`${label} must be a bounded namespace.`);
}

export function assertOpaqueId(value: unknown, label: string): asserts value is string {
  if (!isOpaqueId(value)) throw new TypeError(`${label} must be a bounded opaque identifier.`);
}

export function assertCanonicalTimestamp(value: unknown, label: string): asserts value is string {
  if (!UtcTimestampSchema.safeParse(value).success) {
    throw new TypeError(`${label} must be a canonical UTC timestamp with milliseconds.`);
  }
}

export function assertLocalDataScope(scope: LocalDataScope): void {
  assertUuid(scope.accountId, 'accountId');
  assertUuid(scope.organizationId, 'organizationId');
}

/** The one form in which a scope is stored and compared. */
export function normalizeScope(scope: LocalDataScope): LocalDataScope {
  assertLocalDataScope(scope);
  return {
    accountId: scope.accountId.toLowerCase(),
    organizationId: scope.organizationId.toLowerCase(),
  };
}

export function scopesEqual(left: LocalDataScope | null, right: LocalDataScope | null): boolean {
  if (left === null || right === null) return left === right;
  return (
    left.accountId.toLowerCase() === right.accountId.toLowerCase() &&
    left.organizationId.toLowerCase() === right.organizationId.toLowerCase()
  );
}
