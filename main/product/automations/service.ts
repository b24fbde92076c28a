/*
 * Reads and changes a member's automations, using a store on this computer and the cloud. Failed
 * occurrences are read and resolved in the local store alone. The recurrence list comes from the
 * cloud and falls back to the local store when the cloud is slow or out of reach, while reviews,
 * decisions and saves need the cloud. Both cloud writes share one path that sends, announces the
 * change and then refreshes, so nothing is announced for a refused write. Refusals with a known
 * reason become boundary errors with a sentence for the member; other errors pass through
 * unchanged.
 */
import { automationCheckConnectors } from '../../automations/approval-facts.ts';
import { CloudSupabaseError, isCloudTransportUnavailable } from '../../cloud/errors.ts';
import type { ResolveAutomationFailure } from '../../contracts/automations/admission-failures.ts';
import type { AutomationReview } from '../../contracts/automations/approval.ts';
import { withAutomationCheck } from '../../contracts/automations/check.ts';
import type { AutomationDecision } from '../../contracts/product-api/automations/reviews.ts';
import type { SaveTaskRecurrence } from '../../contracts/product-api/tasks/recurrences.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { AutomationResolutionConflict } from '../../local-data/automations.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import { settlesWithin } from '../../support/wait.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import type { AgentCatalogue } from '../library/agent-resources.ts';

/** A network that swallows requests fails them only after a minute, and this computer knows the member's own automations. */
const PATIENCE_MS = 10_000;

interface AutomationServiceOptions {
  readonly context: CloudProductContext;
  readonly cloud: Pick<
    CollaborationRepository,
    'decideAutomation' | 'listAutomationChecks' | 'listTaskRecurrences' | 'saveTaskRecurrence'
  >;
  readonly catalogue: Pick<AgentCatalogue, 'loadIntegrationCatalog'>;
  /**
   * Called after a failed occurrence has been resolved; the recurrence callback below follows an
   * accepted decision or save.
   */
  readonly onOccurrencesChanged: () => void;
  readonly onRecurrencesChanged: () => void;
}

/** The member's automations: their settings, the runner's approval, and the runs that could not start. */
export class CloudAutomationService {
  readonly #options: AutomationServiceOptions;
  readonly #context: CloudProductContext;

  constructor(options: AutomationServiceOptions) {
    this.#options = options;
    this.#context = options.context;
  }

  listAutomationFailures() {
    return this.#context.run(async () => {
      const { automationStore, scope } = this.#context.readableLocalAccess();
      return automationStore.failures(scope);
    });
  }

  resolveAutomationFailure(command: ResolveAutomationFailure) {
    return this.#context.run(async () => {
      const { automationStore, scope } = this.#context.readableLocalAccess();
      try {
        automationStore.resolve(scope, command);
      } catch (error) {
        // Only the store's own conflict turns into a sentence. In either case the error leaves the
        // method before the callback below, so a failed resolution announces nothing.
        if (!(error instanceof AutomationResolutionConflict)) throw error;
        const message =
          'This occurrence changed or cannot use that resolution. Refresh Automations and try again.';
        throw new ProductBoundaryError('conflict', message);
      }
      this.#options.onOccurrencesChanged();
      return null;
    });
  }

  listTaskRecurrences(templateId: string | null) {
    return this.#context.run(async () => {
      const { organizationId } = await this.#context.active();
      // Kept as a promise so that one request is both timed and awaited. Running out of patience
      // does not cancel it; its answer is just no longer used here.
      const reading = this.#listed(organizationId, templateId);
      const listed = (await settlesWithin(reading, PATIENCE_MS)) ? await reading : null;
      // An empty array is truthy, so a cloud that answers with no automations is believed. Only
      // null leads to the local list.
      if (listed) return listed;
      const { automationStore, scope } = this.#context.readableLocalAccess();
      const stored = automationStore.list(scope);
      // The store lists the whole scope, so the template filter that the cloud applies has to be
      // repeated here. A null templateId keeps everything.
      return stored.filter(({ templateBranchId }) => templateId === null || templateBranchId === templateId);
    });
  }

  /** Null while the cloud is out of reach. */
  async #listed(organizationId: string, templateId: string | null) {
    const { cloud } = this.#options;
    try {
      // Both requests run side by side. Losing the checks costs only the check details, since they
      // fall back to an empty list; losing the recurrences fails the whole reading.
      const [automations, checks] = await Promise.all([
        cloud.listTaskRecurrences(organizationId, templateId),
        cloud.listAutomationChecks(organizationId).catch(() => []),
      ]);
      const states = new Map(checks.map((state) => [state.automationId, state]));
      return automations.map((automation) => withAutomationCheck(automation, states.get(automation.id)));
    } catch (error) {
      // Only an unreachable cloud counts as null. A refusal is thrown, so that the local list does
      // not hide it.
      if (isCloudTransportUnavailable(error)) return null;
      throw error;
    }
  }

  reviewAutomation(automationId: string) {
    return this.#context.run(async (): Promise<AutomationReview> => {
      const active = await this.#context.active();
      const automations = await this.#options.cloud.listTaskRecurrences(active.organizationId);
      const automation = automations.find(({ id }) => id.toLowerCase() === automationId.toLowerCase());
      // Covers two cases at once: the id is not in the organization's list, or the automation is
      // there but carries no approval.
      if (!automation?.approval) {
        const message = 'This automation no longer runs on your computer. Refresh Automations.';
        throw new ProductBoundaryError('not_found', message);
      }
      const { state, automatic, fingerprint, setUpByName } = automation.approval;
      // Null means the automation has no check, which differs from a check whose connector list is
      // empty.
      const checkConnectors = automation.check ? await this.#checkConnectors(active, automation.id) : null;
      return { automationId: automation.id, state, automatic, fingerprint, setUpByName, checkConnectors };
    });
  }

  decideAutomation(command: AutomationDecision) {
    // The refusal is translated inside the sent promise, so it rejects before the shared path
    // announces anything.
    return this.#change(() =>
      this.#options.cloud
        .decideAutomation({ ...command, idempotencyKey: this.#context.idempotencyKey() })
        .catch(explainDecisionRefusal),
    );
  }

  saveTaskRecurrence(command: SaveTaskRecurrence) {
    return this.#change(({ organizationId }) => {
      // A caller that repeats a save can pass its earlier key again; without one, each call gets a
      // new key.
      const key = command.idempotencyKey ?? this.#context.idempotencyKey();
      return this.#options.cloud.saveTaskRecurrence(organizationId, command, key);
    });
  }

  #change<Result>(send: (active: ActiveMember) => Promise<Result>) {
    return this.#context.run(async () => {
      // The order matters: listeners and the refresh must come after the cloud has accepted the
      // change.
      const result = await send(await this.#context.active());
      this.#options.onRecurrencesChanged();
      await this.#context.refreshAfterMutation();
      return result;
    });
  }

  async #checkConnectors({ organizationId, scope }: ActiveMember, id: string) {
    const { cloud, catalogue } = this.#options;
    // The catalogue may fail and then counts as empty, but a failure to list the checks rejects
    // the review.
    const [states, entries] = await Promise.all([
      cloud.listAutomationChecks(organizationId),
      catalogue.loadIntegrationCatalog(scope, undefined, 'cached').catch(() => []),
    ]);
    const state = states.find(({ automationId }) => automationId.toLowerCase() === id.toLowerCase());
    return automationCheckConnectors(entries, state?.check.tools ?? []);
  }
}

/**
 * Returning never lets this serve as a catch handler without widening the result type of the
 * decision.
 */
function explainDecisionRefusal(error: unknown): never {
  const reason = error instanceof CloudSupabaseError ? error.message : null;
  if (reason === 'automation_changed') {
    throw new ProductBoundaryError(
      'conflict',
      'This automation changed since you opened it. Review it again.',
    );
  }
  if (reason === 'automation_access_denied') {
    throw new ProductBoundaryError('forbidden', 'Only the person who runs this automation can approve it.');
  }
  throw error;
}
