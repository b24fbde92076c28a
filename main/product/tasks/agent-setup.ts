/*
 * Builds the agent configuration to store for a task from what a member selected, without writing
 * anything itself. Connectors are checked against the catalogue and skills against their Library
 * branches. A check that fails throws before a configuration is returned, so the caller never
 * holds a partial one. Preferences, when they are sent, are laid over the checked result last.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { taskExecutionPreferences } from '../../contracts/work-items/execution-preferences.ts';
import type { TaskCommand } from '../../contracts/product-api/tasks/commands.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { ActiveMember } from '../context/context.ts';
import { usableConnector, projectTaskModelDisplay, type AgentCatalogue } from '../library/agent-resources.ts';
import { assertReadableDefinitionBranch } from '../library/readable-branch.ts';
import { trustedSkillPin, type SkillPin } from '../../contracts/work-items/skill-pins.ts';
import { taskModelDisplay } from './agent-configuration.ts';

export interface AgentSetupSources {
  readonly library: Pick<LibraryRepository, 'loadBranch' | 'loadSkills'>;
  readonly catalogue: AgentCatalogue;
}

type AgentSetup = Extract<TaskCommand, { readonly kind: 'configure_agent' }>;
type Configuration = NonNullable<TaskRecord['agentConfiguration']>;

/** The configuration to store for the agent that the member has set up. What they cannot choose here stays as it was. */
export async function configuredAgent(
  sources: AgentSetupSources,
  active: ActiveMember,
  task: TaskRecord,
  { preferences, ...selection }: AgentSetup,
): Promise<Configuration> {
  const resolved = await resolveTaskAgentConfiguration(sources, active, task, selection);
  // `resolved` starts from the task's saved configuration, so without preferences the saved model
  // and retry limit stay in place.
  if (!preferences) return resolved;
  const { workspace, template_delay: delay } = taskExecutionPreferences(task.agentConfiguration);
  const { model_id: modelId, model_role: role, retry_limit: retryLimit } = preferences;
  // Uses names that are already cached and waits for nothing. Without a match the saved name
  // serves, provided it belongs to the same model. Changing from one model to another with an
  // empty cache therefore stores null as the display.
  const model = sources.catalogue.cachedModelDisplay(active.scope)?.find(({ id }) => id === modelId);
  // Later keys win over `resolved`, so the order matters. `retry_limit` is written only when it
  // was sent: leaving it out keeps the saved one, while 0 counts as sent.
  return {
    ...resolved,
    ...(retryLimit !== undefined && { retry_limit: retryLimit }),
    model_id: modelId,
    model_role: role,
    model_display: model
      ? projectTaskModelDisplay(model)
      : taskModelDisplay(task.agentConfiguration?.['model_display'], modelId),
    template_delay: delay && { ...delay },
    workspace: workspace && { ...workspace },
  };
}

/** Lets an agent have only what the member may use now, and each skill in the version that they saw. */
async function resolveTaskAgentConfiguration(
  { library, catalogue }: AgentSetupSources,
  { organizationId, scope }: ActiveMember,
  task: TaskRecord,
  { connectorServerIds, skillPins }: Pick<AgentSetup, 'connectorServerIds' | 'skillPins'>,
): Promise<Configuration> {
  if (task.executionType === 'user') {
    throw forbidden('Agent configuration is unavailable for this task.');
  }
  // An empty selection skips the catalogue, so connectors can be removed even when it cannot be
  // loaded.
  if (connectorServerIds.length > 0) {
    const known = await catalogue.loadIntegrationCatalog(scope, undefined, 'refresh');
    const usable = new Set(known.flatMap(usableConnector).map(({ id }) => id));
    // One unusable connector refuses the whole selection; it is not dropped silently.
    if (!connectorServerIds.every((id) => usable.has(id))) {
      throw forbidden('A selected connector is no longer available.');
    }
  }
  const saved = savedPins(task);
  const pins: SkillPin[] = [];
  // Resolved one after another, which keeps the member's order and stops at the first pin that
  // fails.
  for (const pin of skillPins) pins.push(await resolvePin(library, organizationId, pin, saved));
  return {
    ...task.agentConfiguration,
    connector_server_ids: connectorServerIds,
    skill_references: pins,
  };
}

async function resolvePin(
  library: AgentSetupSources['library'],
  organizationId: string,
  { branchId, revision, contentHash }: AgentSetup['skillPins'][number],
  saved: readonly SkillPin[],
): Promise<SkillPin> {
  const branch = await library.loadBranch(organizationId, branchId);
  assertReadableDefinitionBranch(branch, organizationId, 'skill');
  const { lineageRootId } = branch;
  // Revision and content hash must both match, so the stored pin names exactly the content that
  // the member saw.
  if (branch.revision !== revision || branch.contentHash !== contentHash) {
    // The task keeps the version that it has, while the Library has moved on.
    const kept = saved.find(
      (pin) =>
        pin.library_branch_id === branchId &&
        pin.lineage_root_id === lineageRootId &&
        pin.revision === revision &&
        pin.content_hash === contentHash,
    );
    // With revision 3 saved on the task and the branch at 5, a request for 3 returns the saved
    // pin. If 3 was not saved, or the branch is at 2, it is a conflict.
    if (kept && branch.revision > revision) return kept;
    throw new ProductBoundaryError('conflict', 'A selected skill changed. Refresh the resources.', true);
  }
  // One id is asked for, so a second row makes the answer ambiguous and the skill is refused
  // below.
  const [skill, another] = await library.loadSkills(organizationId, [branchId]);
  const isReady =
    skill?.libraryBranchId === branchId &&
    skill.organizationId === branch.organizationId &&
    skill.status === 'ready';
  // The storage path may be undefined here. `trustedSkillPin` gives null for a pin that it does
  // not accept, and that ends as forbidden too.
  const pin = trustedSkillPin({
    library_branch_id: branchId,
    lineage_root_id: lineageRootId,
    revision,
    content_hash: contentHash,
    storage_object_path: skill?.storageObjectPath,
  });
  if (pin && isReady && !another) return pin;
  throw forbidden('A selected skill is no longer available.');
}

/**
 * A missing or malformed list counts as no saved pins, and then only a branch's current revision
 * can be chosen.
 */
function savedPins({ agentConfiguration }: TaskRecord): readonly SkillPin[] {
  const pins = agentConfiguration?.['skill_references'];
  return Array.isArray(pins) ? pins.map(trustedSkillPin).filter((pin) => pin !== null) : [];
}

function forbidden(message: string): ProductBoundaryError {
  return new ProductBoundaryError('forbidden', message);
}
