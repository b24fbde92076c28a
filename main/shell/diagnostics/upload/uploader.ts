/*
 * Turns recorded events into stored reports and uploads them in the background. An event is
 * filtered, projected and limited, then queued on disk with its context; a flush takes a batch of
 * the current member's reports from that queue and removes it once the receipt matches. Both paths
 * share the queue and depend on the scope, which is compared again after each send because it may
 * change meanwhile. An update has to be prepared before the uploader is stopped, as nothing but
 * its failures is accepted afterwards.
 */
import { randomUUID } from 'node:crypto';
import type { DiagnosticEvent } from '../../../contracts/diagnostics/events.ts';
import { PERFORMANCE_COMPONENT } from '../../../contracts/diagnostics/performance.ts';
import {
  desktopDiagnosticReportSchema,
  DIAGNOSTIC_UPLOAD_ATTRIBUTES,
  MAX_REPORT_BYTES,
  MAX_RECENT_EVENTS,
  MAX_REPORTS_PER_UPLOAD,
  MAX_RESOURCE_SAMPLES,
  type DesktopDiagnosticEvent,
  type DesktopDiagnosticReport,
  type DesktopDiagnosticSample,
} from '../../../contracts/diagnostics/upload-report.ts';
import { isUuid } from '../../../contracts/values/identifiers.ts';
import { jsonSize } from '../../../contracts/values/text.ts';
import type { Clock } from '../../../support/clock.ts';
import { once } from '../../../support/once.ts';
import { backoffDelay } from '../../../support/wait.ts';
import { DiagnosticContext } from './context.ts';
import { fingerprintOf, projectDiagnosticEvent } from './projection.ts';
import { DiagnosticQueue } from './queue.ts';
import type { DiagnosticQueueFile, DiagnosticScope, QueuedReport } from './queue-file.ts';
import { ReportLimits } from './report-limits.ts';
import { DiagnosticReportsRefusedError, type SendDiagnosticReports } from './transport.ts';

const FLUSH_EVERY_MS = 30_000;
const MAX_BACKOFF_MS = 600_000;
/**
 * Counts what waits in the queue, beside the hourly limit: after three slow operations in one hour
 * and two in the next, a sixth is dropped until some are sent.
 */
const MAX_PERFORMANCE_QUEUED = 5;
const UPDATE_FAILURE_CODES: ReadonlySet<string> = new Set([
  'install-handoff-failed',
  'install-recovery-failed',
  'native-error',
]);

/** Signs of trouble that are no errors by themselves, each as its component and code. */
const REPORTED_WARNINGS: ReadonlySet<string> = new Set([
  'product-window renderer-unresponsive',
  'product-window renderer-recovery-failed',
  'product-window renderer-recovery-limit-reached',
  'launcher full-check-slow',
  'launcher launcher-kept',
  'opencode-harness private-runtime-repaired',
]);

type UploadOutcome = 'idle' | 'uploaded' | 'retrying' | 'storage-unavailable';

interface DiagnosticUploaderOptions {
  readonly store: Pick<DiagnosticQueueFile, 'load' | 'save'>;
  readonly currentScope: () => DiagnosticScope | null;
  readonly application: Pick<
    DesktopDiagnosticReport,
    'appVersion' | 'buildFlavor' | 'platform' | 'architecture' | 'osRelease' | 'shellVersion'
  >;
  readonly resources: () => readonly DesktopDiagnosticSample[];
  readonly send: SendDiagnosticReports;
  /** Hears the end of each attempt to upload. */
  readonly onAttempt?: () => void;
  readonly now?: Clock;
}

/** What was known when an update began to install; its failures may come when nobody is signed in any more. */
interface UpdateCapture {
  readonly scope: DiagnosticScope;
  readonly runId: string;
  readonly targetVersion: string;
  readonly context: readonly DesktopDiagnosticEvent[];
  readonly resources: readonly DesktopDiagnosticSample[];
}

/** Brings failures to the backend, with what led to them and nothing of the member's content. */
export class DesktopDiagnosticUploader {
  readonly #options: DiagnosticUploaderOptions;
  readonly #now: Clock;
  readonly #queue: DiagnosticQueue;
  readonly #context = new DiagnosticContext();
  readonly #limits = new ReportLimits();
  #update: UpdateCapture | null = null;
  #closed = false;
  #flush: Promise<void> | null = null;
  #sending: AbortController | null = null;
  /**
   * The scope of the last upload or change of authority; empty stands for nobody, as in keyOf.
   */
  #flushScope = '';
  #nextAttemptAt = 0;
  #failuresInARow = 0;
  #dropped = 0;
  #lastOutcome: UploadOutcome = 'idle';

  constructor(options: DiagnosticUploaderOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#queue = new DiagnosticQueue(options.store);
    this.#prune();
  }

  snapshot() {
    return { queued: this.#queue.size, dropped: this.#dropped, lastOutcome: this.#lastOutcome };
  }

  /** Considers an event that was recorded; whatever goes wrong here never disturbs the recording. */
  capture(event: DiagnosticEvent): void {
    // A failure of the prepared update is filed under the scope saved with it, whoever is signed
    // in now.
    const update = this.#update && isFailureOf(this.#update, event) ? this.#update : null;
    // Events about the upload itself are left out, or a failing upload would keep producing
    // reports to upload.
    if (event.component === 'diagnostic-upload' || (this.#closed && !update)) return;
    const scope = update?.scope ?? this.#options.currentScope();
    if (this.#context.enter(keyOf(scope))) this.#context.forgetPinned();
    if (!scope) return;
    const projected = once(() => projectDiagnosticEvent(event));
    // Comes before the check below, so that harmless events become context and a failure stands in
    // its own recent events.
    this.#context.add(event, projected);
    if (!isReportable(event)) return;
    const reported = projected();
    if (!reported) return;
    try {
      // If this throws, the limits have not counted the failure, and its next occurrence may be
      // reported at once.
      this.#report(event.runId, reported, scope, update);
    } catch {
      this.#lastOutcome = 'storage-unavailable';
    }
  }

  /** Keeps what would explain a failing install, before the runtime stops for it. */
  prepareForUpdate(runId: string, targetVersion: string): void {
    if (this.#closed) return;
    // Cleared first, so that a failed check below does not leave the capture of an earlier update
    // in force.
    this.#update = null;
    const scope = this.#options.currentScope();
    const version = DIAGNOSTIC_UPLOAD_ATTRIBUTES.targetversion.safeParse(targetVersion);
    if (!scope || !isUuid(runId) || !version.success) return;
    const context = this.#context.eventsOf(keyOf(scope));
    this.#update = { scope, runId, targetVersion, context, resources: this.#resources() };
  }

  /** The signed-in member or organization may have changed. */
  authorityChanged(): Promise<void> {
    const key = keyOf(this.#options.currentScope());
    this.#context.enter(key);
    // Signing out gives the empty key and so ends a running upload too. Without the reset, a wait
    // caused by the former member's failures would hold up the next one.
    if (key !== this.#flushScope) {
      this.#flushScope = key;
      this.#sending?.abort();
      this.#nextAttemptAt = 0;
    }
    return this.flush();
  }

  flush(): Promise<void> {
    // Callers share the running upload; a second one beside it would send the same batch again.
    if (this.#flush) return this.#flush;
    if (this.#closed || this.#nextAttemptAt > this.#now()) return Promise.resolve();
    // The cleanup runs after this assignment even if the upload ends without waiting, so an ended
    // promise does not stay in the field and block later flushes.
    this.#flush = this.#upload().finally(() => {
      this.#flush = null;
      this.#options.onAttempt?.();
    });
    return this.#flush;
  }

  /** Uploads from now on. The answered function ends that for good. */
  start(): (options: { readonly preserveUpdateFailures: boolean }) => void {
    const timer = setInterval(() => void this.flush(), FLUSH_EVERY_MS);
    // The timer alone must not keep the process running.
    timer.unref();
    void this.flush();
    return ({ preserveUpdateFailures }) => {
      this.#closed = true;
      if (!preserveUpdateFailures) this.#update = null;
      clearInterval(timer);
      // The batch under way stays in the queue, because #deliver returns or throws before it
      // removes anything.
      this.#sending?.abort();
    };
  }

  #report(
    runId: string,
    event: DesktopDiagnosticEvent,
    scope: DiagnosticScope,
    update: UpdateCapture | null,
  ): void {
    // Expired reports go first, so they do not take up the places counted below.
    this.#prune();
    const now = this.#now();
    const slow = isSlowOperation(event);
    const fingerprint = fingerprintOf(event);
    // The scope is part of the key, so the same failure is reported for each member it happens to.
    const key = `${keyOf(scope)}:${fingerprint}`;
    const full = slow && this.#queue.performanceReports >= MAX_PERFORMANCE_QUEUED;
    if (full || !this.#limits.allows(key, slow, now)) {
      this.#dropped += 1;
      return;
    }
    const report = desktopDiagnosticReportSchema.parse(
      withinSize({
        schemaVersion: 1,
        id: randomUUID(),
        runId,
        fingerprint,
        ...this.#options.application,
        event,
        recentEvents: this.#recentEvents(event, keyOf(scope), update),
        resources: update?.resources ?? this.#resources(),
      }),
    );
    const { added, dropped } = this.#queue.add({ scope, report });
    this.#dropped += dropped;
    // A report that found no place does not use up the limits.
    if (added) this.#limits.count(key, slow, now);
  }

  #recentEvents(
    event: DesktopDiagnosticEvent,
    scopeKey: string,
    update: UpdateCapture | null,
  ): readonly DesktopDiagnosticEvent[] {
    // The failure comes last, so the cut takes the oldest context and not the failure.
    if (update) return [...update.context, event].slice(-MAX_RECENT_EVENTS);
    return isSlowOperation(event) ? this.#context.withPinned() : this.#context.eventsOf(scopeKey);
  }

  async #upload(): Promise<void> {
    this.#prune();
    const scope = this.#options.currentScope();
    if (!scope) return;
    const key = keyOf(scope);
    this.#flushScope = key;
    const batch = this.#queue
      .matching((entry) => keyOf(entry.scope) === key)
      .slice(0, MAX_REPORTS_PER_UPLOAD);
    if (batch.length === 0) return;
    const sending = new AbortController();
    this.#sending = sending;
    try {
      // False means that the scope changed or the uploader closed, so neither the outcome nor the
      // waiting time is touched.
      if (!(await this.#deliver(scope, batch, sending.signal))) return;
      this.#lastOutcome = 'uploaded';
      this.#failuresInARow = 0;
      this.#nextAttemptAt = this.#now() + FLUSH_EVERY_MS;
    } catch {
      this.#lastOutcome = 'retrying';
      this.#failuresInARow += 1;
      this.#nextAttemptAt = this.#now() + backoffDelay(this.#failuresInARow, FLUSH_EVERY_MS, MAX_BACKOFF_MS);
    } finally {
      this.#sending = null;
    }
  }

  /** What is refused together is sent one by one, and a report that is refused alone is dropped. False once it is over. */
  async #deliver(
    scope: DiagnosticScope,
    batch: readonly QueuedReport[],
    signal: AbortSignal,
  ): Promise<boolean> {
    const reports = batch.map(({ report }) => report);
    // Only a refusal becomes null; other errors pass through to #upload, which keeps the reports
    // and waits longer.
    const accepted = await this.#options.send(scope, reports, signal).catch((error: unknown) => {
      if (error instanceof DiagnosticReportsRefusedError) return null;
      throw error;
    });
    // Checked before anything is removed. Reports that the backend already took may then go out
    // again, with the same ids.
    if (signal.aborted || this.#closed || keyOf(this.#options.currentScope()) !== keyOf(scope)) return false;
    if (accepted === null && batch.length > 1) {
      // A batch of one is not split again, so this goes one level deep. Each report leaves the
      // queue on its own, and a later failure does not bring back those already sent.
      for (const entry of batch) if (!(await this.#deliver(scope, [entry], signal))) return false;
      return true;
    }
    if (accepted === null) this.#dropped += 1;
    else if (!isReceiptFor(batch, accepted)) throw new Error('Invalid diagnostic receipt');
    this.#queue.remove(batch);
    return true;
  }

  /**
   * A disk that refuses shows in the outcome instead of stopping the constructor, a report or an
   * upload.
   */
  #prune(): void {
    try {
      this.#queue.prune(this.#now());
    } catch {
      this.#lastOutcome = 'storage-unavailable';
    }
  }

  /**
   * Failing samples cost the report its resources, not the report itself.
   */
  #resources(): readonly DesktopDiagnosticSample[] {
    try {
      return this.#options.resources().slice(-MAX_RESOURCE_SAMPLES);
    } catch {
      return [];
    }
  }
}

function keyOf(scope: DiagnosticScope | null): string {
  return scope ? `${scope.userId}:${scope.organizationId}` : '';
}

function isFailureOf({ runId, targetVersion }: UpdateCapture, event: DiagnosticEvent): boolean {
  const { attributes = {} } = event;
  return (
    event.runId === runId &&
    event.level === 'error' &&
    event.component === 'updater' &&
    UPDATE_FAILURE_CODES.has(event.code) &&
    (attributes['targetversion'] ?? attributes['downloadedversion']) === targetVersion
  );
}

function isSlowOperation({ component, level }: Pick<DiagnosticEvent, 'component' | 'level'>): boolean {
  return component === PERFORMANCE_COMPONENT && level === 'warning';
}

function isReportable(event: DiagnosticEvent): boolean {
  const { code, component, level } = event;
  return level === 'error' || isSlowOperation(event) || REPORTED_WARNINGS.has(`${component} ${code}`);
}

/** Leaves out the oldest of what explains the failure, never the failure. */
function withinSize(report: DesktopDiagnosticReport): DesktopDiagnosticReport {
  let fitting = report;
  // All recent events go before the first resource sample does. With both lists empty the loop
  // must stop, even if the report is still too large.
  while (jsonSize(fitting) > MAX_REPORT_BYTES) {
    const { recentEvents, resources } = fitting;
    if (recentEvents.length > 0) fitting = { ...fitting, recentEvents: recentEvents.slice(1) };
    else if (resources.length > 0) fitting = { ...fitting, resources: resources.slice(1) };
    else break;
  }
  return fitting;
}

/**
 * For a batch of a and b, the answers "a", "a, a" and "a, c" all fail; the order of the ids does
 * not matter.
 */
function isReceiptFor(batch: readonly QueuedReport[], accepted: readonly string[]): boolean {
  const ids = new Set(accepted);
  return (
    ids.size === accepted.length &&
    ids.size === batch.length &&
    batch.every(({ report }) => ids.has(report.id))
  );
}
