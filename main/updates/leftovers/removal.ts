import * as fs from 'node:fs/promises';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import { classifyDiagnosticError } from '../../contracts/diagnostics/identifiers.ts';

/** Replaceable, because only Windows refuses to open a file that another process holds. */
export type CleanupFileSystem = Pick<
  typeof fs,
  'lstat' | 'open' | 'readdir' | 'readFile' | 'realpath' | 'rmdir' | 'unlink'
>;
export const systemFiles: CleanupFileSystem = fs;

type KeepReason = 'link' | 'unexpected-entry' | 'in-use' | 'registry-unavailable';

export type CleanupOutcome =
  | { readonly outcome: 'not-applicable' | 'absent' | 'other-update' | 'production-installed' }
  | { readonly outcome: 'kept'; readonly reason: KeepReason }
  | { readonly outcome: 'failed'; readonly stage: 'inspect' | 'remove'; readonly error: unknown }
  | { readonly outcome: 'removed'; readonly bytes: number };

/** Both in the order of their removal. */
export interface RemovalPlan {
  readonly files: readonly string[];
  readonly folders: readonly string[];
  readonly bytes: number;
}

export const kept = (reason: KeepReason): CleanupOutcome => ({ outcome: 'kept', reason });

/** Why the path is no plain folder, or null when it is one. */
export async function folderObstacle(files: CleanupFileSystem, folder: string): Promise<KeepReason | null> {
  const status = await files.lstat(folder);
  if (status.isSymbolicLink()) return 'link';
  return status.isDirectory() ? null : 'unexpected-entry';
}

/** Null when another process holds the file. */
export async function sizeIfUnused(
  files: Pick<CleanupFileSystem, 'open'>,
  file: string,
): Promise<number | null> {
  await using handle = await files.open(file, 'r+').catch(() => null);
  return handle && (await handle.stat()).size;
}

/** Removes nothing unless the inspection ends with a plan. Never rejects. */
export async function removeIfPlanned(
  files: CleanupFileSystem,
  inspect: () => Promise<RemovalPlan | CleanupOutcome>,
): Promise<CleanupOutcome> {
  const plan = await inspect().catch((error: NodeJS.ErrnoException): CleanupOutcome => {
    return error.code === 'ENOENT' ? { outcome: 'absent' } : { outcome: 'failed', stage: 'inspect', error };
  });
  if ('outcome' in plan) return plan;
  try {
    for (const file of plan.files) await files.unlink(file);
    for (const folder of plan.folders) await files.rmdir(folder);
    return { outcome: 'removed', bytes: plan.bytes };
  } catch (error) {
    return { outcome: 'failed', stage: 'remove', error };
  }
}

/** Null for an outcome that is not worth a record. */
export function cleanupDiagnostic(subject: string, result: CleanupOutcome): DiagnosticRequest | null {
  const event = { level: 'info', component: 'updater', code: `${subject}-${result.outcome}` } as const;
  if (result.outcome === 'kept') return { ...event, attributes: { reason: result.reason } };
  if (result.outcome === 'removed') return { ...event, attributes: { bytes: result.bytes } };
  if (result.outcome !== 'failed') return null;
  const attributes = { stage: result.stage, ...classifyDiagnosticError(result.error) };
  return { ...event, level: 'warning', code: `${subject}-cleanup-failed`, attributes };
}
