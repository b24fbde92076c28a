/*
 * Gives each scope one key, used both to compare engines and to place their private folders.
 */
import path from 'node:path';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { DesktopOpenCodeRuntimeError } from './failures.ts';

/** The ids become folder names, so nothing but a UUID passes. */
function requireRuntimeScopeId(id: string): string {
  if (!isUuid(id)) throw new DesktopOpenCodeRuntimeError('governed-config-invalid');
  return id;
}

export function localScopeKey(scope: LocalDataScope | null): string {
  if (scope === null) return 'signed-out';
  return `${requireRuntimeScopeId(scope.organizationId)}/${requireRuntimeScopeId(scope.accountId)}`;
}

export function privateRuntimeDirectory(runtimeRoot: string, scope: LocalDataScope | null): string {
  // A signed-in scope lands two levels down, organization before account. A null scope gives the
  // single folder 'signed-out', which no UUID can equal.
  return path.join(runtimeRoot, ...localScopeKey(scope).split('/'));
}
