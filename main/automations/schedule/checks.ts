import {
  AUTOMATION_CHECK_ALERT_FAILURES,
  type AutomationCheckState,
} from '../../contracts/automations/check.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import { isAbortError } from '../../contracts/values/errors.ts';
import { timestamp } from '../../support/clock.ts';
import { raceSignal } from '../../support/wait.ts';
import { automationAdmissionFailure } from '../admission.ts';
import { CHECK_NOT_RUN, type AutomationCheckResult } from '../scripts/check.ts';
import { runOf, type Pass } from './pass.ts';

interface CheckRun {
  readonly revision: number;
  readonly key: string;
  readonly result: Promise<AutomationCheckResult>;
  readonly stop: () => void;
}

/** What is remembered of one member's checks from pass to pass. */
export class ScheduledChecks {
  #states: ReadonlyMap<string, AutomationCheckState> = new Map();
  /**
   * Checks that still run, or whose result the cloud does not have yet. A check may write and may cost money, so it is not
   * made again because its pass ended early or its result could not be recorded.
   */
  readonly #runs = new Map<string, CheckRun>();

  /** Stops the checks of all automations but these, as they are now. */
  keepOnly(definitions: readonly TaskRecurrence[]): void {
    for (const [automationId, { revision, stop }] of this.#runs) {
      const isCurrent = definitions.some(
        (definition) =>
          definition.id === automationId && definition.revision === revision && definition.active,
      );
      if (isCurrent) continue;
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

  /** Runs the check and records its result. True when the cloud has it, so that its work and its outcome can be shown. */
  async run(pass: Pass, definition: TaskRecurrence, state: AutomationCheckState, nominalAt: string) {
    const { options, scope, signal } = pass;
    const { id } = definition;
    const result = await this.#result(pass, definition, state, nominalAt);
    pass.assertCurrent();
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

  #result(
    { options, scope, signal }: Pass,
    { id, revision, projectId }: TaskRecurrence,
    state: AutomationCheckState,
    nominalAt: string,
  ): Promise<AutomationCheckResult> {
    const key = `${nominalAt}:${state.cursorRevision}`;
    const kept = this.#runs.get(id);
    if (kept?.key === key) return raceSignal(kept.result, signal);
    kept?.stop();
    const stopped = new AbortController();
    const result = options
      .runCheck({ scope, state, projectId, now: options.now() }, stopped.signal)
      .catch((error: unknown) => {
        if (!isAbortError(error)) return CHECK_NOT_RUN;
        if (this.#runs.get(id) === run) this.#runs.delete(id);
        throw error;
      });
    const run = { revision, key, result, stop: () => stopped.abort() };
    this.#runs.set(id, run);
    return raceSignal(result, signal);
  }
}
