/*
 * Carries what one round of the scheduler works with: its options, the member's local store and
 * scope, and the signal that ends it. The constructor fixes scope and store, and assertCurrent
 * compares them with the live ones, so work that resumes after a wait can notice that the member
 * or the store has changed. runOf shapes a run for the cloud, and sharedFailure sorts errors into
 * those that end the round and those that concern one automation.
 */
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isAbortError } from '../../contracts/values/errors.ts';
import type { AutomationStore } from '../../local-data/automations.ts';
import { guardScope } from '../../local-data/member-guard.ts';
import type { AutomationOccurrence } from '../../repositories/collaboration.ts';
import type { Clock } from '../../support/clock.ts';
import { emitOperationDiagnostic, safeDiagnosticId } from '../../support/request-diagnostics.ts';
import type { LocalAutomations, SchedulerOptions } from './options.ts';

const SQLITE_CONSTRAINT = 19;
const SHARED_CODES: readonly string[] = [
  'unauthenticated',
  'permission_denied',
  'unavailable',
  'rate_limited',
];

/** One round of the scheduler, fenced to the member and the store that it began with. */
export class Pass {
  readonly options: SchedulerOptions & { readonly now: Clock };
  readonly local: LocalAutomations;
  readonly scope: LocalDataScope;
  readonly store: AutomationStore;
  readonly signal: AbortSignal;
  /** To be called after every wait. */
  readonly assertCurrent: () => void;

  constructor(options: Pass['options'], local: LocalAutomations, signal: AbortSignal) {
    this.options = options;
    this.local = local;
    this.scope = local.scope;
    this.store = local.store;
    this.signal = signal;
    // Stores are compared by identity, so another store object for the same member ends the pass
    // as well.
    const openScope = () => {
      const current = options.local();
      const isOpen = current?.store === local.store && scopesEqual(options.scope(), current.scope);
      return isOpen && !signal.aborted ? current.scope : null;
    };
    // An AbortError, so that a changed scope counts as a cancelled pass and not as a failure to
    // report.
    const refusal = () => new DOMException('Automation scope changed', 'AbortError');
    this.assertCurrent = guardScope(local.scope, openScope, refusal).check;
  }

  diagnose(
    code: `automation_${string}`,
    automationId: string | null = null,
    instanceId: string | null = null,
  ) {
    emitOperationDiagnostic(this.options.record, {
      component: 'automation',
      code,
      level: 'warning',
      attributes: { automationId: safeDiagnosticId(automationId), instanceId: safeDiagnosticId(instanceId) },
    });
  }

  notifyChanged(...targets: Parameters<SchedulerOptions['changed']>): void {
    try {
      this.options.changed(...targets);
    } catch {
      // A listener that throws is reported, but the work it was told about stands and the pass
      // goes on.
      this.diagnose('automation_notification_failed');
    }
  }
}

/** How the cloud is told of one run. */
export function runOf(
  definition: TaskRecurrence,
  nominalAt: string,
  createdAt: string,
): AutomationOccurrence {
  return {
    automationId: definition.id,
    definitionRevision: definition.revision,
    templateRevision: Number(definition.templateSnapshot?.branch['revision']),
    nominalAt,
    createdAt,
  };
}

/** Concerns every automation alike, so it ends the pass instead of being tried on each. */
export function sharedFailure(error: unknown): boolean {
  if (error instanceof CloudSupabaseError) return SHARED_CODES.includes(error.code);
  // Anything can be thrown, and null or undefined could not be destructured.
  const { code, errcode } = (error ?? {}) as { code?: unknown; errcode?: unknown };
  // The low byte of SQLite's extended code is the primary one. A unique violation, 2067, gives 19
  // and so concerns one automation; a busy database, 5, ends the pass.
  if (code === 'ERR_SQLITE_ERROR') return (Number(errcode) & 0xff) !== SQLITE_CONSTRAINT;
  // Node throws ERR_INVALID_STATE for a database that is no longer open.
  return isAbortError(error) || code === 'ERR_INVALID_STATE';
}
