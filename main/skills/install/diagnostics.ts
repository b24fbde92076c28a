/*
 * Reports how skill packages fare: one coalesced event when a resolution ends, and a detailed
 * record for a failure, deferral or recovery. A record is first compared with the failures already
 * tracked, then has to fit into the current one-minute window. What is held back is only counted,
 * and the count goes out with a later event. Account, organization and storage path leave as keyed
 * digests. The tracked failures and the window live in memory, as long as the instance does.
 */
import { createHmac, randomBytes } from 'node:crypto';
import type {
  DiagnosticAttributes,
  DiagnosticLevel,
  RecordDiagnostic,
} from '../../contracts/diagnostics/events.ts';
import type { Clock } from '../../support/clock.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import type { Deferral, SkillFailureContext, SkillStep } from './failure.ts';
import type { AdmittedRequest } from './request.ts';

const COMPONENT = 'skill-package';
const REPEAT_AFTER_MS = 10 * 60_000;
const WINDOW_MS = 60_000;
const MAX_RECORDS_PER_WINDOW = 20;
const MAX_TRACKED_FAILURES = 1024;

export type RecordOutcome = Deferral | 'unavailable' | 'rejected_download' | 'recovered' | 'cleanup_deferred';

interface RecordDetails {
  readonly attemptId: string;
  readonly outcome: RecordOutcome;
  readonly leaseCount: number;
  readonly repairAttempt: number;
  readonly durationMs: number;
}

interface TrackedFailure {
  readonly skill: string;
  readonly firstSeenAt: number;
  readonly writtenAt: number;
  /**
   * Repeats held back since `writtenAt`. The next written record of the same failure carries the
   * number, and the count starts again at zero.
   */
  suppressed: number;
}

/** Lets support follow one skill across attempts, while a skill that keeps failing cannot flood the log. */
export class SkillPackageDiagnostics {
  readonly #sink: RecordDiagnostic;
  readonly #now: Clock;
  /** Never stored, so references of two runs cannot be linked. */
  readonly #key = randomBytes(32);
  readonly #tracked = new Map<string, TrackedFailure>();
  #window = { startedAt: 0, written: 0, dropped: 0 };

  constructor(sink: RecordDiagnostic, now: Clock) {
    this.#sink = sink;
    this.#now = now;
  }

  resolution(request: AdmittedRequest, outcome: 'verified' | 'cancelled', step: SkillStep, wasRace: boolean) {
    emitOperationDiagnostic(this.#sink, {
      component: COMPONENT,
      code: 'resolve.completed',
      level: outcome === 'verified' ? 'debug' : 'info',
      coalesce: true,
      attributes: {
        scopeRef: this.#scopeReference(request),
        skillRef: this.#reference(request.libraryBranchId),
        revision: request.revision,
        ...step,
        outcome,
        recovery: wasRace ? 'install-race-verified' : 'none',
      },
    });
  }

  record(request: AdmittedRequest, context: SkillFailureContext, details: RecordDetails): void {
    const now = this.#now();
    const { libraryBranchId: skillId, revision, packageHash, manifestHash } = request;
    const { origin, stage, category } = context;
    const { outcome } = details;
    const scopeRef = this.#scopeReference(request);
    const skill = `${scopeRef} ${skillId}`;
    // Stage and outcome belong to the key, so a skill that fails in a new way is written at once
    // if the window has room, and so is a new revision or package hash.
    const key = [skill, revision, packageHash, manifestHash, origin, stage, category, outcome].join(' ');
    const known = this.#tracked.get(key);
    const isRecovery = outcome === 'recovered';
    const isRepeat = known !== undefined && now - known.writtenAt < REPEAT_AFTER_MS;
    // A repeat is turned away before the window is asked, so it uses up no room and is not counted
    // as dropped. A tracked failure that the window refuses is counted in both places, in
    // `dropped` and in its own `suppressed`.
    if (isRepeat || !this.#admit(now, isRecovery, known !== undefined)) {
      if (known) known.suppressed += 1;
      return;
    }

    const firstSeenAt = known?.firstSeenAt ?? now;
    const failureCode = outcome.startsWith('deferred') ? 'repair.deferred' : 'verification.failed';
    this.#emit(isRecovery ? 'info' : 'warning', isRecovery ? 'repair.completed' : failureCode, {
      schemaVersion: 1,
      scopeRef,
      skillId,
      revision,
      branchHash: request.contentHash,
      packageHash,
      manifestHash,
      objectRef: this.#reference(request.storageObjectPath),
      globalSkill: request.organizationId === null,
      origin,
      stage,
      category,
      ...findings(context),
      ...details,
      suppressedCount: known?.suppressed ?? 0,
      firstSeenAt,
      lastSeenAt: now,
    });
    // A recovery is never tracked itself. It clears the failures of this skill in this scope,
    // across revisions, so a later failure counts as new, with a fresh `firstSeenAt`.
    if (isRecovery) this.#forget(skill);
    else this.#tracked.set(key, { skill, firstSeenAt, writtenAt: now, suppressed: 0 });
  }

  /**
   * No timer closes a window: the first call after a minute reports the old one. With 25 different
   * failures in one window, 20 are written and 5 dropped, and the next admitted call first emits a
   * `suppressedCount` of 5.
   */
  #admit(now: number, isRecovery: boolean, isTracked: boolean): boolean {
    if (now - this.#window.startedAt >= WINDOW_MS) {
      const { dropped } = this.#window;
      if (dropped > 0) this.#emit('warning', 'events.suppressed', { suppressedCount: dropped });
      this.#window = { startedAt: now, written: 0, dropped: 0 };
    }
    // A full map shuts out only failures it does not know yet. Recoveries pass even without room,
    // but still add to `written`, so a window can exceed twenty.
    const hasRoom =
      this.#window.written < MAX_RECORDS_PER_WINDOW &&
      (isTracked || this.#tracked.size < MAX_TRACKED_FAILURES);
    const isAdmitted = isRecovery || hasRoom;
    this.#window[isAdmitted ? 'written' : 'dropped'] += 1;
    return isAdmitted;
  }

  #forget(skill: string): void {
    for (const [key, failure] of this.#tracked) if (failure.skill === skill) this.#tracked.delete(key);
  }

  #emit(level: DiagnosticLevel, code: string, attributes: DiagnosticAttributes): void {
    emitOperationDiagnostic(this.#sink, { component: COMPONENT, level, code, attributes });
  }

  /**
   * The epoch is part of the digest, so the same account gets another reference once its scope
   * epoch changes.
   */
  #scopeReference({ scope, scopeEpoch }: AdmittedRequest): string {
    return this.#reference(JSON.stringify([scope.accountId, scope.organizationId, scopeEpoch]));
  }

  #reference(text: string): string {
    return createHmac('sha256', this.#key).update(text).digest('hex').slice(0, 24);
  }
}

/**
 * Absent findings become null, so a record has the same attributes whatever went wrong.
 */
function findings(context: SkillFailureContext) {
  return {
    observedPackageHash: context.observedPackageHash ?? null,
    observedManifestHash: context.observedManifestHash ?? null,
    validationCode: context.validationCode ?? null,
    adapterCode: context.adapterCode ?? null,
    osCode: context.osCode ?? null,
    httpStatus: context.httpStatus ?? null,
  };
}
