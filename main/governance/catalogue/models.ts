/*
 * Sorts the permitted models into those the engine gets as governed routes and those that come
 * with a subscription. Each is checked on its own through orRejected, so an unusable model is left
 * out and the rest remain.
 */
import type { GovernedRuntimeCatalogue } from '../../repositories/managed-policy.ts';
import type { GovernedModelRoute } from '../records/models.ts';
import type { CatalogueDiagnostics } from './diagnostics.ts';
import { assertOwner, fail } from './errors.ts';
import type { PlanModelEntry } from './types.ts';

export async function resolveModels(
  runtime: GovernedRuntimeCatalogue,
  permittedIds: readonly string[],
  diagnostics: CatalogueDiagnostics,
  signal: AbortSignal,
) {
  const models: GovernedModelRoute[] = [];
  const planModels: PlanModelEntry[] = [];
  for (const id of new Set(permittedIds)) {
    await diagnostics.orRejected('model', id, signal, () => {
      const model = findModel(runtime, id);
      assertOwner(runtime.organizationId, model);
      // Subscription models are reduced to these five fields and skip the check for tool support.
      if (model.authenticationMode === 'subscription') {
        const { providerKey, upstreamModelId, displayName, contextTokenLimit } = model;
        planModels.push({ id, providerKey, upstreamModelId, displayName, contextTokenLimit });
      } else {
        // Only a missing value fails; false is a valid answer and is kept.
        const supportsTools = model.supportsTools ?? fail('model_capability_unavailable');
        models.push({ ...model, supportsTools, enabled: true });
      }
    });
  }
  return { models, planModels };
}

/**
 * The governed models come first, so they win if an id is in both lists.
 */
export function findModel({ models, planModels }: GovernedRuntimeCatalogue, id: string) {
  return [...models, ...planModels].find((model) => model.id === id) ?? fail('catalog_resource_invalid');
}
