import { CloudSupabaseError } from '../../cloud/errors.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import type { Occurrence } from '../../local-data/automations.ts';
import { automationAdmissionFailure, isNotDueYet } from '../admission.ts';
import { runOf, sharedFailure, type Pass } from './pass.ts';

/** Offers every waiting run to the cloud, and forgets those whose rows have arrived in the cache. */
export class Outbox {
  /** Runs that the backend answered with a server error. They go last, so that they hold up no other. */
  readonly #undigested = new Set<string>();

  async work(pass: Pass): Promise<void> {
    const { items, malformed } = pass.store.readInstances(pass.scope);
    for (const { automationId } of malformed) pass.diagnose('automation_instance_malformed', automationId);
    const order = [...this.#undigested];
    const place = ({ instanceId }: Occurrence) => order.indexOf(instanceId);
    const waiting = items
      .filter(({ admission }) => !admission)
      .toSorted((left, right) => place(left) - place(right));
    let serverErrors = 0;
    for (const occurrence of waiting) {
      const { definition, instanceId, synced } = occurrence;
      pass.assertCurrent();
      this.#undigested.delete(instanceId);
      try {
        if (!synced) await admit(pass, occurrence);
        else if (pass.local.confirmed(occurrence)) pass.store.retire(pass.scope, occurrence);
      } catch (error) {
        pass.assertCurrent();
        pass.diagnose('automation_instance_sync_pending', definition.id, instanceId);
        if (error instanceof CloudSupabaseError && (error.status ?? 0) >= 500) {
          this.#undigested.add(instanceId);
          // One may be the run's own fault; a second looks like an outage.
          serverErrors += 1;
          if (serverErrors > 1) throw error;
        } else if (sharedFailure(error)) {
          throw error;
        }
      }
    }
  }
}

async function admit(pass: Pass, occurrence: Occurrence): Promise<void> {
  const { options, scope, store, signal } = pass;
  const { definition, nominalAt, createdAt, instanceId, records } = occurrence;
  let admittedId: unknown;
  try {
    const run = runOf(definition, nominalAt, createdAt);
    admittedId = await options.cloud.admitTemplateAutomationInstance(scope.organizationId, run, signal);
  } catch (error) {
    pass.assertCurrent();
    if (isNotDueYet(error) && Date.parse(nominalAt) > options.now()) {
      // The computer's clock was ahead when it made this run, and is right again.
      store.withdraw(scope, occurrence);
      pass.notifyChanged();
      return;
    }
    const failure = automationAdmissionFailure(error, definition.templateSnapshot);
    if (!failure) throw error;
    store.fail(scope, occurrence, failure);
    pass.notifyChanged();
    pass.diagnose('automation_instance_admission_failed', definition.id, instanceId);
    return;
  }
  pass.assertCurrent();
  if (admittedId !== instanceId) throw new Error('Automation instance identity mismatch');
  store.acknowledge(scope, occurrence);
  const idsOf = (name: string) =>
    records
      .filter(({ collection, payload }) => collection === name && !fieldsOf(payload)['workflow_id'])
      .map(({ id }) => id);
  pass.notifyChanged({ taskIds: idsOf('tasks'), workflowIds: idsOf('workflows') });
}
