import { ForeignSchemaError } from '../schema/runner.ts';

export type LocalDataFailure =
  | 'not_active'
  | 'scope_switch_requires_purge'
  | 'cache_unavailable'
  | 'refresh_unavailable'
  | 'projection_unavailable';

export class DesktopLocalDataRuntimeError extends Error {
  override readonly name = 'DesktopLocalDataRuntimeError';
  readonly code: LocalDataFailure;

  constructor(code: LocalDataFailure, options?: ErrorOptions) {
    super('The local collaborative-data runtime is unavailable.', options);
    this.code = code;
  }
}

const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

/** True for a database that this build can never read: damaged, or written by another one. */
export function isUnusableDatabase(error: unknown): boolean {
  if (error instanceof ForeignSchemaError) return true;
  if (!(error instanceof Error) || !('errcode' in error)) return false;
  const code = Number(error.errcode) & 0xff;
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB;
}
