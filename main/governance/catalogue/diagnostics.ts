/*
 * Separates failures that cost a single resource from those that must stop the whole resolution,
 * and emits a diagnostic for the former. Callers wrap the preparation of each model, connector or
 * skill in orRejected, which classifies the error by its code or its context. Rejected tool
 * entries are remembered for the life of the instance, so repeated resolutions do not report them
 * again.
 */
import type { DiagnosticRequest, RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { ManagedDesktopHarnessCatalogError } from './errors.ts';
import type { RuntimeMcpServer } from './types.ts';

/**
 * Bounds the memory of reported entries; once it is full, further new entries go unreported.
 */
const MAX_REPORTED_ENTRIES = 1024;

type ResourceKind = 'model' | 'connector' | 'skill';

/** Decides which failures cost only one resource, and records them. */
export class CatalogueDiagnostics {
  readonly #record: RecordDiagnostic | undefined;
  readonly #reportedEntries = new Set<string>();

  constructor(record: RecordDiagnostic | undefined) {
    this.#record = record;
  }

  /** The prepared resource, or null when it alone is unusable. Any other failure is passed on. */
  async orRejected<Resource>(
    resourceKind: ResourceKind,
    resourceId: string,
    signal: AbortSignal | undefined,
    prepare: () => Promise<Resource> | Resource,
  ): Promise<Resource | null> {
    try {
      return await prepare();
    } catch (error) {
      // An aborted signal is passed on first, so a cancellation is not recorded as a broken
      // resource.
      signal?.throwIfAborted();
      // Only skills may carry the resourceLocal mark, and such failures are logged at debug level
      // rather than as warnings.
      const local = resourceKind === 'skill' ? localSkillFailure(error) : null;
      const details = local ?? invalidResource(error);
      if (!details) throw error;
      this.#emit(local ? 'debug' : 'warning', 'resource.rejected', { resourceKind, resourceId, ...details });
      return null;
    }
  }

  toolEntryRejected({ id, activeRevision }: RuntimeMcpServer, toolIndex: number): void {
    // The revision is part of the key: tool 2 of a server is reported once at revision 7 and again
    // at revision 8.
    const key = `${id}:${activeRevision}:${toolIndex}`;
    if (this.#reportedEntries.has(key) || this.#reportedEntries.size >= MAX_REPORTED_ENTRIES) return;
    this.#reportedEntries.add(key);
    this.#emit('warning', 'tool.entry-rejected', {
      serverId: id,
      catalogRevision: activeRevision,
      toolIndex,
      reason: 'malformed_or_ambiguous_tool',
    });
  }

  /**
   * Records only the name of the error, which keeps its message out of the diagnostics.
   */
  readFailed(code: string, error: unknown): void {
    this.#emit('warning', code, { reason: error instanceof Error ? error.name : 'unknown' });
  }

  #emit(level: DiagnosticRequest['level'], code: string, attributes: Record<string, string | number | null>) {
    emitOperationDiagnostic(this.#record, { component: 'harness-catalog', level, code, attributes });
  }
}

function codeOf(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined;
}

function localSkillFailure(error: unknown) {
  const context = error instanceof Error && 'context' in error ? error.context : undefined;
  if (!isPlainRecord(context) || context['resourceLocal'] !== true) return null;
  const { attemptId, stage } = context;
  return {
    reason: codeOf(error) ?? 'unknown',
    attemptId: typeof attemptId === 'string' ? attemptId : null,
    stage: String(stage),
  };
}

/**
 * Only these two codes concern one resource. The others, such as policy_scope_mismatch, give null,
 * and orRejected throws the error again. The code of the cause is added as localReason where it
 * has one.
 */
function invalidResource(error: unknown) {
  if (!(error instanceof ManagedDesktopHarnessCatalogError)) return null;
  if (error.code !== 'catalog_resource_invalid' && error.code !== 'model_capability_unavailable') return null;
  const localReason = codeOf(error.cause);
  return { reason: error.code, ...(localReason !== undefined && { localReason }) };
}
