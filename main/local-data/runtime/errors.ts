import type { LocalObstacle } from '../../contracts/product/local-obstacles.ts';
import { ForeignSchemaError } from '../schema/runner.ts';
import { isDamagedDatabase, isStorageFull } from '../sqlite/damage.ts';

export type LocalDataFailure =
  | 'not_active'
  | 'scope_switch_requires_purge'
  | 'cache_unavailable'
  | 'refresh_unavailable'
  | 'projection_unavailable'
  | 'storage_full'
  | 'update_required';

const MESSAGES: Partial<Readonly<Record<LocalDataFailure, string>>> = {
  storage_full: 'There is no space left on the disk. Free some space and try again.',
  update_required:
    'A newer version of the application has written the data on this computer. Update to open it.',
};

export class DesktopLocalDataRuntimeError extends Error {
  override readonly name = 'DesktopLocalDataRuntimeError';
  readonly code: LocalDataFailure;

  constructor(code: LocalDataFailure, options?: ErrorOptions) {
    super(MESSAGES[code] ?? 'The local collaborative-data runtime is unavailable.', options);
    this.code = code;
  }
}

/** What the member can do something about, told apart from everything else that can go wrong. */
export function failureOf<Otherwise extends LocalDataFailure>(
  error: unknown,
  otherwise: Otherwise,
): Otherwise | 'storage_full' | 'update_required' {
  if (error instanceof ForeignSchemaError) return 'update_required';
  return isStorageFull(error) ? 'storage_full' : otherwise;
}

const MAX_CAUSE_DEPTH = 4;

/** The same of an error that other subsystems have wrapped in theirs. */
export function localObstacle(error: unknown): LocalObstacle | null {
  let held = error;
  for (let depth = 0; held instanceof Error && depth <= MAX_CAUSE_DEPTH; depth += 1) {
    const failure = held instanceof DesktopLocalDataRuntimeError ? held.code : failureOf(held, 'not_active');
    if (failure === 'storage_full' || failure === 'update_required') return failure;
    held = held.cause;
  }
  return null;
}

/** True for a database that this build can never read: damaged, or written by another one. */
export function isUnusableDatabase(error: unknown): boolean {
  return error instanceof ForeignSchemaError || isDamagedDatabase(error);
}
