import {
  AUTOMATION_CHECK_ALERT_FAILURES,
  type AutomationCheckState,
} from '../../contracts/automations/check.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import { isAbortError } from '../../contracts/values/errors.ts';
import { timestamp } from '../../support/clock.ts';
import { Slots } from '../../support/slots.ts';
import { raceSignal, settlesWithin } from '../../support/wait.ts';
import { automationAdmissionFailure } from '../admission.ts';
import { CHECK_NOT_RUN, type AutomationCheckResult } from '../scripts/check.ts';
import { runOf, sharedFailure, type Pass } from './pass.ts';

const MAX_PARALLEL_CHECKS = 4;
/** Most checks are done by then, and are recorded in the pass that has begun them. */
const CHECK_WAIT_MS = 1000;

export interface DueCheckRun {
  readonly definition: TaskRecurrence;
  readonly state: AutomationCheckState;
  readonly nominalAt: string;
}

interface CheckRun {
  readonly revision: number;
  readonly cursorRevision: number;
  readonly nominalAt: string;
  readonly result: Promise<AutomationCheckResult>;
  readonly stop: () => void;
  /** Its pass has ended without it. */
  isLate: boolean;
  wasOffered: boolean;
}

/** What is remembered of one member's checks from pass to pass. */
export class ScheduledChecks {
  readonly #wake: () => void;
  readonly #slots = new Slots(MAX_PARALLEL_CHECKS);
  #states: ReadonlyMap<string, AutomationCheckState> = new Map();
  /**
   * Checks that still run, or whose result the cloud does not have yet. A check may write and may cost money, so it is not
   * made again because its pass ended early or its result could not be recorded.
   */
  readonly #runs = new Map<string, CheckRun>();

  /** `wake` is called when a check is done that its pass did not wait for. */
  constructor(wake: () => void) {
    this.#wake = wake;
  }

  /** Stops the checks of all automations but these, as they are now, and those that cannot be read for a while. */
  keepOnly(
    definitions: readonly TaskRecurrence[],
    unreadable: readonly { readonly automationId: string }[] = [],
  ): void {
    for (const [automationId, { revision, stop }] of this.#runs) {
      const isCurrent = definitions.some(
        (definition) =>
          definition.id === automationId && definition.revision === revision && definition.active,
      );
      if (isCurrent || unreadable.some((entry) => entry.automationId === automationId)) continue;
      stop();
      this.#runs.delete(automationId);
    }
  }

  /** The states of an earlier pass serve when they cannot be read. */
  async readStates(pass: Pass): Promise<ReadonlyMap<string, AutomationCheckState>> {
    const states = await pass.options.cloud
      .listAutomationChecks(pass.scope.organizationId, pass.signal)
      .catch(() => null);
    pass.assertCurrent();
    if (states) this.#states = new Map(states.map((state) => [state.automationId, state]));
    else pass.diagnose('automation_checks_unavailable');
    return this.#states;
  }

  /** Runs the checks side by side. The results of slow ones are recorded in a later pass. */
  async run(pass: Pass, due: readonly DueCheckRun[]): Promise<void> {
    const outcomes = await Promise.allSettled(due.map((one) => this.#runOne(pass, one)));
    pass.assertCurrent();
    if (outcomes.some((outcome) => outcome.status === 'fulfilled' && outcome.value)) pass.notifyChanged();
    for (const [index, outcome] of outcomes.entries()) {
      if (outcome.status === 'fulfilled') continue;
      if (sharedFailure(outcome.reason)) throw outcome.reason;
      pass.diagnose('automation_definition_failed', due[index]?.definition.id);
    }
  }

  /** True when the cloud has the result, so that its work and its outcome can be shown. */
  async #runOne(pass: Pass, { definition, state, nominalAt: dueAt }: DueCheckRun): Promise<boolean> {
    const { options, scope, signal } = pass;
    const { id } = definition;
    const run = this.#begin(pass, definition, state, dueAt);
    const isDone = await raceSignal(settlesWithin(run.result, CHECK_WAIT_MS), signal);
    run.isLate = !isDone;
    if (!isDone) return false;
    const result = await run.result;
    pass.assertCurrent();
    run.wasOffered = true;
    const { nominalAt } = run;
    const handled = () => {
      this.#runs.delete(id);
      pass.store.setCheckpoint(scope, id, nominalAt);
    };
    const record = {
      ...runOf(definition, nominalAt, timestamp(options.now)),
      expectedCursorRevision: state.cursorRevision,
      result,
    };
    let summary;
    try {
      summary = await options.cloud.recordAutomationCheck(scope.organizationId, record, signal);
    } catch (error) {
      pass.assertCurrent();
      if (isAbortError(error)) throw error;
      const isRefused = automationAdmissionFailure(error, definition.templateSnapshot) !== null;
      if (isRefused) handled();
      pass.diagnose(isRefused ? 'automation_check_rejected' : 'automation_check_pending', id);
      return false;
    }
    pass.assertCurrent();
    handled();
    if (summary.outcome === 'failed' && summary.consecutiveFailures >= AUTOMATION_CHECK_ALERT_FAILURES) {
      pass.diagnose('automation_check_failing', id);
    }
    return true;
  }

  #begin(
    { options, scope }: Pass,
    { id, revision, projectId }: TaskRecurrence,
    state: AutomationCheckState,
    nominalAt: string,
  ): CheckRun {
    const { cursorRevision } = state;
    const kept = this.#runs.get(id);
    // One that takes longer than the time between two runs is finished first; otherwise none ever would be.
    const isWanted = kept?.wasOffered === false || kept?.nominalAt === nominalAt;
    if (kept && isWanted && kept.cursorRevision === cursorRevision) return kept;
    kept?.stop();
    const stopped = new AbortController();
    const due = { scope, state, projectId, now: options.now() };
    const result = this.#slots
      .run(() => options.runCheck(due, stopped.signal), stopped.signal)
      .catch((error: unknown) => {
        if (!isAbortError(error)) return CHECK_NOT_RUN;
        if (this.#runs.get(id) === run) this.#runs.delete(id);
        throw error;
      });
    const run: CheckRun = {
      revision,
      cursorRevision,
      nominalAt,
      result,
      stop: () => stopped.abort(),
      isLate: false,
      wasOffered: false,
    };
    const end = () => {
      if (run.isLate && this.#runs.get(id) === run) this.#wake();
    };
    result.then(end, end);
    this.#runs.set(id, run);
    return run;
  }
}
