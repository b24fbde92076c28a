import {
  AUTOMATION_CHECK_ALERT_FAILURES,
  type AutomationCheckState,
} from '../../contracts/automations/check.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import { isAbortError } from '../../contracts/values/errors.ts';
import { timestamp } from '../../support/clock.ts';
import { automationAdmissionFailure } from '../admission.ts';
import { CHECK_NOT_RUN, type AutomationCheckResult } from '../scripts/check.ts';
import { runOf, type Pass } from './pass.ts';

/** What is remembered of one member's checks from pass to pass. */
export class ScheduledChecks {
  #states: ReadonlyMap<string, AutomationCheckState> = new Map();
  /** A check may write and may cost money: a result that the cloud did not take is recorded again, not made again. */
  readonly #unrecorded = new Map<string, { readonly run: string; readonly result: AutomationCheckResult }>();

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
      this.#unrecorded.delete(id);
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

  async #result(pass: Pass, definition: TaskRecurrence, state: AutomationCheckState, nominalAt: string) {
    const { options, scope, signal } = pass;
    const { id, revision, projectId } = definition;
    const run = `${revision}:${nominalAt}:${state.cursorRevision}`;
    const kept = this.#unrecorded.get(id);
    if (kept?.run === run) return kept.result;
    const result = await options
      .runCheck({ scope, state, projectId, now: options.now() }, signal)
      .catch((error: unknown) => {
        pass.assertCurrent();
        if (isAbortError(error)) throw error;
        return CHECK_NOT_RUN;
      });
    this.#unrecorded.set(id, { run, result });
    return result;
  }
}
