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

/** True for a database that this build can never read: damaged, or written by another one. */
export function isUnusableDatabase(error: unknown): boolean {
  return error instanceof ForeignSchemaError || isDamagedDatabase(error);
}
