const MAX_VERSION_CHARACTERS = 64;
const NUMBERS = String.raw`(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)`;
const STABLE_VERSION = new RegExp(`^${NUMBERS}$`);
const CLIENT_VERSION = new RegExp(String.raw`^${NUMBERS}(-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$`);
const VERSION_PATTERN = /^[0-9A-Za-z][0-9A-Za-z.+_-]{0,63}$/;
const ORDERED_VERSION =
  /^(\d{1,9})\.(\d{1,9})\.(\d{1,9})(?:-([0-9A-Za-z.-]{1,64}))?(?:\+[0-9A-Za-z.-]{1,64})?$/;

/** Safe to show and to log, whatever the feed's numbering. */
export function isVersionText(value: unknown): value is string {
  return typeof value === 'string' && VERSION_PATTERN.test(value);
}

export function isStableVersion(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_VERSION_CHARACTERS && STABLE_VERSION.test(value);
}

/** A pre-release of the minimum itself is below it. */
export function meetsMinimumVersion(version: string, minimum: string): boolean {
  const own = version.length <= MAX_VERSION_CHARACTERS ? CLIENT_VERSION.exec(version) : null;
  if (!own || !isStableVersion(minimum)) throw new Error('Invalid desktop version');
  const order = compareNumbers(own.slice(1, 4), minimum.split('.'));
  return order === 0 ? own[4] === undefined : order > 0;
}

/** Pre-release labels compare as plain text. An unreadable version is never newer. */
export function isNewerVersion(candidate: string, current: string): boolean {
  const [left, right] = [ORDERED_VERSION.exec(candidate), ORDERED_VERSION.exec(current)];
  if (!left || !right) return false;
  const order = compareNumbers(left.slice(1, 4), right.slice(1, 4));
  if (order !== 0) return order > 0;
  return right[4] !== undefined && (left[4] === undefined || left[4] > right[4]);
}

function compareNumbers(left: readonly string[], right: readonly string[]): number {
  const difference = left.map((part, index) => BigInt(part) - BigInt(right[index] ?? 0)).find(Boolean);
  return difference === undefined ? 0 : difference > 0n ? 1 : -1;
}
