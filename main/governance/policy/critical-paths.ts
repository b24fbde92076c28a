import path from 'node:path';

/** Of the real system, whatever the desktop layer claims: it decides how paths and commands are read. */
export const IS_WINDOWS = path.sep === '\\';

const PROGRAM_ROOTS = [
  '/System',
  '/bin',
  '/sbin',
  '/usr/bin',
  '/usr/sbin',
  '/usr/lib',
  '/usr/libexec',
  '/Windows',
  'C:\\Windows',
];

/** No approval opens these. */
export const CRITICAL_ROOTS = [
  ...PROGRAM_ROOTS,
  '/etc',
  '/private/etc',
  '/dev',
  '/proc',
  '/sys',
  '/Library/Extensions',
  '/Library/LaunchDaemons',
];

/** A search skips a path that is refused with this, where any other failure would end it. */
export class PolicyPathDeniedError extends Error {
  override readonly name = 'PolicyPathDeniedError';
}

/** Compares by prefix, since a search asks this for every file. Letter case counts on no system. */
function containment(roots: readonly string[]): (target: string) => boolean {
  const asPrefix = (place: string) => `${path.resolve(place).toLowerCase()}${path.sep}`;
  const prefixes = roots.map(asPrefix);
  return (target) => {
    const resolved = asPrefix(target);
    return prefixes.some((prefix) => resolved.startsWith(prefix));
  };
}

export const isCriticalPath = containment(CRITICAL_ROOTS);
const isProgramPath = containment(PROGRAM_ROOTS);

export function assertNonCriticalPath(target: string): void {
  if (!isCriticalPath(target)) return;
  const hint = isProgramPath(target)
    ? ' For Office dependency discovery, run python -I -B -m ostrel_office check, which looks only in known noncritical locations.'
    : '';
  throw new PolicyPathDeniedError(
    `[critical_system_path] Ostrel policy blocks access to the critical system path ${JSON.stringify(target)}. ` +
      `This block cannot be approved or bypassed through scripts.${hint}`,
  );
}
