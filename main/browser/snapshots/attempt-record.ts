/*
 * Gathers the facts of one snapshot attempt in a single attribute object and hands them over as
 * one record in finish. Times count from construction on a monotonic clock. The file status given
 * to opened is the baseline, so it must come before the samples; each sample is then compared with
 * the status before it and with the baseline.
 */
import { randomUUID } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import type { DiagnosticValue, RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { monotonicClock } from '../../support/clock.ts';
import type { SteadyFile } from '../../support/steady-file.ts';

const MAX_RECORDED_MS = 300_000;
const COMPARED: readonly (readonly [name: string, ...fields: (keyof BigIntStats)[]])[] = [
  ['size', 'size'],
  ['mtime', 'mtimeNs'],
  ['ctime', 'ctimeNs'],
  ['identity', 'dev', 'ino'],
  ['links', 'nlink'],
];

type Stage =
  | 'resolve-source'
  | 'prepare-bundle'
  | 'open-source'
  | 'read-source'
  | 'transform-source'
  | 'write-copy'
  | 'validate-source'
  | 'bundle-resources';

/** One record for each attempt to snapshot a page: how far it got, and whether the file changed under it. */
export class HtmlSnapshotDiagnostics {
  readonly #record: RecordDiagnostic;
  readonly #start = monotonicClock();
  readonly #attributes: Record<string, DiagnosticValue>;
  #atOpening: BigIntStats | null = null;
  #previous: BigIntStats | null = null;

  constructor(sourceId: string, record: RecordDiagnostic) {
    this.#record = record;
    this.#attributes = {
      attemptId: randomUUID(),
      sourceId,
      origin: 'unknown',
      writerObservation: 'unavailable',
      stage: 'resolve-attachment',
    };
  }

  origin(origin: string): void {
    this.#attributes['origin'] = origin;
  }

  stage(stage: Stage): void {
    this.#attributes['stage'] = stage;
  }

  opened(status: BigIntStats): void {
    this.#atOpening = this.#previous = status;
    this.#attributes['openedMs'] = this.#elapsed();
  }

  async sample(step: 'read' | 'transform' | 'validation', file: SteadyFile): Promise<void> {
    this.#attributes[`${step}Ms`] = this.#elapsed();
    const status = await file.currentStatus().catch(() => null);
    // If the status cannot be read, this says "unavailable" and no comparison with the opening is
    // added. The null also becomes the previous status, so the next sample's step comparison is
    // unavailable too, while its comparison with the opening still works.
    this.#attributes[`${step}Changes`] = changes(this.#previous, status);
    if (status) this.#attributes[`${step}FromOpen`] = changes(this.#atOpening, status);
    this.#previous = status;
  }

  finish(outcome: 'ready' | 'failed' | 'cancelled'): void {
    this.#record({
      level: outcome === 'failed' ? 'warning' : 'info',
      component: 'preview',
      code: 'html-snapshot-attempt',
      attributes: { ...this.#attributes, outcome, elapsedMs: this.#elapsed() },
    });
  }

  #elapsed(): number {
    // Capped, so an attempt of 420,000 ms is recorded as 300,000.
    return Math.min(MAX_RECORDED_MS, Math.round(monotonicClock() - this.#start));
  }
}

function changes(earlier: BigIntStats | null, later: BigIntStats | null): string {
  if (!earlier || !later) return 'unavailable';
  // A name is listed once if any of its fields differs: a new inode on the same device gives
  // "identity". A file that grew in place typically gives "size,mtime,ctime", and an untouched one
  // "none".
  const changed = COMPARED.filter(([, ...fields]) => fields.some((field) => earlier[field] !== later[field]));
  return changed.map(([name]) => name).join(',') || 'none';
}
