import * as groups from './managed-policy/groups.ts';
import * as policies from './managed-policy/policies.ts';
import { operationsOver, type RepositoryTransport } from './shared/transport.ts';

export type * from './managed-policy/groups.ts';
export type * from './managed-policy/policies.ts';
export { parseRuntimeCatalog, type GovernedRuntimeCatalogue } from './managed-policy/runtime-catalogue.ts';

/** What the organization lets its members use, and how administrators change it. */
export class ManagedPolicyRepository {
  readonly #transport: RepositoryTransport;
  readonly #on = operationsOver(() => this.#transport);

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  readonly checkEffectiveConfigurationRevision = this.#on(policies.checkEffectiveConfigurationRevision);
  readonly loadEffectiveConfiguration = this.#on(policies.loadEffectiveConfiguration);
  readonly loadRuntimeCatalog = this.#on(policies.loadRuntimeCatalog);
  readonly readUsageQuotas = this.#on(policies.readUsageQuotas);
  readonly loadQuotaProgress = this.#on(policies.loadQuotaProgress);
  readonly loadPolicy = this.#on(policies.loadPolicy);
  readonly checkDraft = this.#on(policies.checkDraft);
  readonly diffDraft = this.#on(policies.diffDraft);
  readonly publishDraft = this.#on(policies.publishDraft);
  readonly setConnectorSetupDeployHold = this.#on(policies.setConnectorSetupDeployHold);
  readonly listGroups = this.#on(groups.listGroups);
  readonly loadGroup = this.#on(groups.loadGroup);
  readonly listGroupMembers = this.#on(groups.listGroupMembers);
  readonly createGroup = this.#on(groups.createGroup);
  readonly replaceGroupQuotas = this.#on(groups.replaceGroupQuotas);
  readonly updateGroupName = this.#on(groups.updateGroupName);
  readonly replaceGroupMembers = this.#on(groups.replaceGroupMembers);
  readonly replaceGroupResources = this.#on(groups.replaceGroupResources);
  readonly deleteGroup = this.#on(groups.deleteGroup);
}
