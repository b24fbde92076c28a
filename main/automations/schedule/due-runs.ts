/*
 * Works out which of the member's automations have a run due, and either creates that run in the
 * local store or hands it back as a check for the caller to run. The stored definitions are
 * refreshed from the cloud first; offline, the stored ones serve, while any other failure starts
 * nothing. The pass is asserted to be current again after waits, before results are written or
 * failures reported. One automation's failure is diagnosed and the rest go on, unless the failure
 * is shared by all.
 */
import { isCloudTransportUnavailable } from '../../cloud/errors.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import { automationOccurrence } from '../../contracts/automations/schedule.ts';
import { templateConnectorIds } from '../../contracts/product-api/templates/connectors.ts';
import type { UnreadableAutomation } from '../../repositories/collaboration.ts';
import { once } from '../../support/once.ts';
import type { DueCheckRun, ScheduledChecks } from './checks.ts';
import { instantiateAutomation } from './instantiate.ts';
import { sharedFailure, type Pass } from './pass.ts';

/** A checkpoint further ahead than this was written by a clock that was wrong. */
const MAX_CHECKPOINT_LEAD_MS = 86_400_000;

/**
 * A run stored with an admission is passed over by the outbox, so this one is never offered to the
 * cloud.
 */
const CONNECTOR_MISSING = {
  status: 'failed',
  revision: 1,
  failure: { reason: 'connector', canRetry: true, canDismiss: true },
} as const;

/** Starts the latest run of each automation that is due. Returns those with a check, and when the next one is due. */
export async function startDueRuns(pass: Pass, checks: ScheduledChecks) {
  const { options, scope, store, signal } = pass;
  const dueChecks: DueCheckRun[] = [];
  const catalogue = await copyCatalogue(pass);
  // Infinity means that no next run is known.
  if (catalogue === 'unusable') return { nextRun: Infinity, dueChecks };
  const { items, malformed } = store.readDefinitions(scope);
  for (const { automationId } of malformed) pass.diagnose('automation_definition_malformed', automationId);
  // Malformed definitions are passed along so that their running checks are not stopped.
  checks.keepOnly(items, malformed);

  // Read once, so that every definition is measured against the same moment.
  const now = options.now();
  const checkStates = once(() => checks.readStates(pass));
  // Null stands for a list that could not be read, which is not the same as an empty one.
  const connectors = once(() => options.connectors(scope, signal).catch(() => null));

  async function start(definition: TaskRecurrence, nominalAt: string): Promise<boolean> {
    // Offline, a check would only fail, and that failure would use up the run.
    const state = catalogue === 'fresh' ? (await checkStates()).get(definition.id) : undefined;
    if (state || definition.check) {
      // A state of another revision does not fit this definition, so nothing is started and the
      // run is left for a later pass.
      if (state?.revision === definition.revision) dueChecks.push({ definition, state, nominalAt });
      return false;
    }
    const required = requiredConnectors(definition);
    const available = required.length > 0 ? await connectors() : null;
    pass.assertCurrent();
    // A list that could not be read does not count as a missing connector; the run is then created
    // as usual.
    const isMissing = available !== null && required.some((id) => !available.has(id));
    const { organizationId } = scope;
    const createdAt = new Date(now).toISOString();
    const occurrence = instantiateAutomation({ definition, organizationId, nominalAt, createdAt });
    store.create(scope, isMissing ? { ...occurrence, admission: CONNECTOR_MISSING } : occurrence);
    if (isMissing) pass.diagnose('automation_occurrence_skipped_connector', definition.id);
    return true;
  }

  let nextRun = Infinity;
  let hasChanged = false;
  for (const definition of items) {
    const { active, templateSnapshot, nextRunAt, ownerId } = definition;
    // Only the owner's own computer starts a run, so colleagues who see the automation do not
    // start it as well.
    if (!active || !templateSnapshot || !nextRunAt || ownerId !== scope.accountId) continue;
    pass.assertCurrent();
    try {
      // Taken before anything is started, so an automation whose start fails still counts towards
      // the next wake-up.
      nextRun = Math.min(nextRun, automationOccurrence(definition, now) ?? Infinity);
      const nominalAt = dueRun(pass, definition, now);
      if (nominalAt !== null && (await start(definition, nominalAt))) hasChanged = true;
    } catch (error) {
      // An outdated pass must end here rather than be reported as this automation's failure.
      pass.assertCurrent();
      if (sharedFailure(error)) throw error;
      pass.diagnose('automation_definition_failed', definition.id);
    }
  }
  pass.assertCurrent();
  if (hasChanged) pass.notifyChanged();
  return { nextRun, dueChecks };
}

/**
 * Only `fresh` lets check states be read; `stored` still starts runs without a check, and
 * `unusable` ends the work.
 */
async function copyCatalogue(pass: Pass): Promise<'fresh' | 'stored' | 'unusable'> {
  const { options, scope, store, signal } = pass;
  try {
    const unreadable: UnreadableAutomation[] = [];
    const definitions = await options.cloud.listTaskRecurrences(
      scope.organizationId,
      null,
      signal,
      (automation) => unreadable.push(automation),
    );
    pass.assertCurrent();
    // No feed carries automations: this is how the window learns of one that a colleague set up.
    if (store.replace(scope, definitions, unreadable)) pass.notifyChanged();
    return 'fresh';
  } catch (error) {
    // The assertion inside the try lands here too, and is raised again instead of passing for an
    // unavailable catalogue.
    pass.assertCurrent();
    const isOffline = isCloudTransportUnavailable(error);
    pass.diagnose(isOffline ? 'automation_catalog_offline' : 'automation_catalog_unavailable');
    return isOffline ? 'stored' : 'unusable';
  }
}

/** Only the latest run can be due: those missed while the computer was off are not made up. */
function dueRun({ store, scope }: Pass, definition: TaskRecurrence, now: number): string | null {
  const { id, effectiveAt, nextRunAt, approval } = definition;
  if (approval && approval.state !== 'approved') return null;
  // The latest of the three dates counts, and a missing one counts as 0.
  const earliest = Math.max(
    ...[effectiveAt, nextRunAt, approval?.runsFrom].map((at) => (at ? Date.parse(at) : 0)),
  );
  const nominal = earliest > now ? null : automationOccurrence(definition, now, true);
  if (nominal === null || nominal < earliest) return null;
  const checkpoint = store.checkpoint(scope, id);
  // With a latest run at 09:00 and now 09:05, a checkpoint of 09:00 means handled and one of 08:00
  // means due. A checkpoint two days ahead is disregarded, so the run is due.
  const isHandled = nominal <= checkpoint && checkpoint <= now + MAX_CHECKPOINT_LEAD_MS;
  return isHandled ? null : new Date(nominal).toISOString();
}

function requiredConnectors({ templateKind, templateSnapshot }: TaskRecurrence): readonly string[] {
  const content = templateSnapshot?.content ?? {};
  return templateConnectorIds(templateKind, content['agent_configuration'], content['definition']);
}
