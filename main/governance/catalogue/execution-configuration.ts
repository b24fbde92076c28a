/*
 * Narrows a member's configuration to the models, servers, tools and skills that were resolved.
 * Ids that did not resolve are removed from the permission lists, and single model choices become
 * null or a replacement.
 */
import type { EffectiveUserConfiguration } from '../records/effective-configuration.ts';
import type { ResolvedHarnessCatalog } from './types.ts';

/** The member's configuration without whatever the engine cannot use, so that every id in it resolves. */
export function executionConfiguration(
  effective: EffectiveUserConfiguration,
  { models, planModels, mcpServers }: Pick<ResolvedHarnessCatalog, 'models' | 'planModels' | 'mcpServers'>,
  absentSkillIds: readonly string[],
): EffectiveUserConfiguration {
  const modelIds = new Set(models.map(({ id }) => id));
  const serverIds = new Set(mcpServers.map(({ id }) => id));
  // A server whose exposure is all lists no tools and so adds no ids here.
  const toolIds = new Set(mcpServers.flatMap(({ tools }) => tools.map(({ id }) => id)));
  const ifGoverned = (id: string | null) => (id !== null && modelIds.has(id) ? id : null);
  // A default that names a plan model moves to the first governed model, or to null if there is
  // none. With models m1 and m2 and plan model p1, p1 becomes m1, m2 stays and an unknown id
  // becomes null. The selected model gets no such replacement.
  const engineDefault = (id: string | null) =>
    planModels.some((plan) => plan.id === id) ? (models[0]?.id ?? null) : ifGoverned(id);
  const { modelDefaults, permissions } = effective;
  return {
    ...effective,
    selectedModelId: ifGoverned(effective.selectedModelId),
    modelDefaults: {
      defaultModelId: engineDefault(modelDefaults.defaultModelId),
      reasoningModelId: engineDefault(modelDefaults.reasoningModelId),
      smallModelId: engineDefault(modelDefaults.smallModelId),
      writingModelId: engineDefault(modelDefaults.writingModelId),
    },
    permissions: {
      ...permissions,
      modelIds: permissions.modelIds.filter((id) => modelIds.has(id)),
      mcpServerIds: permissions.mcpServerIds.filter((id) => serverIds.has(id)),
      mcpToolIds: permissions.mcpToolIds.filter((id) => toolIds.has(id)),
      libraryBranchIds: permissions.libraryBranchIds.filter((id) => !absentSkillIds.includes(id)),
    },
  };
}
