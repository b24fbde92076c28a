/*
 * Reduces what a member may use to names, icons and ids for display. The chat view starts from the
 * resolved catalogue and joins it with the plan models that the caller lists. The notification
 * view goes straight from the permitted ids to the runtime catalogue, so it needs nothing
 * resolved. Both shape their entries with the same two helpers and run the same length check,
 * which fails the whole view instead of cutting a list short.
 */
import { MODEL_ROLES } from '../../../contracts/work-items/task-constants.ts';
import type { GovernedRuntimeCatalogue } from '../../../repositories/managed-policy.ts';
import type { EffectiveUserConfiguration } from '../../records/effective-configuration.ts';
import { connectorIcon } from '../connectors.ts';
import { fail } from '../errors.ts';
import { findModel } from '../models.ts';
import { type ChatCatalog, MAX_MODELS } from '../../../contracts/product-api/chat/catalogue.ts';
import type { CatalogueOptions, PlanModelEntry, ResolvedHarnessCatalog } from '../types.ts';

const MAX_CHAT_CONNECTORS = 500;
const MAX_CHAT_SKILLS = 500;

type ModelRole = (typeof MODEL_ROLES)[number];

interface ModelDisplay {
  readonly id: string;
  readonly label: string;
  readonly providerKey: string;
}

interface ConnectorDisplay {
  readonly id: string;
  readonly label: string;
  readonly faviconUrl: string | null;
  readonly fallbackIcon: 'plug';
}

export type { ChatCatalog };

/** The names of what is permitted, for announcing what is new. */
export interface NotificationCatalog {
  readonly models: readonly ModelDisplay[];
  readonly connectors: readonly ConnectorDisplay[];
}

/** A plan model holds its role only while its provider can be used; until then the engine's default does. */
export function roleHolder(
  role: ModelRole,
  catalog: ResolvedHarnessCatalog,
  effective: EffectiveUserConfiguration,
  listedPlanModels: readonly PlanModelEntry[],
): string | null {
  // The role is part of the key: 'default' reads `defaultModelId`.
  const field = `${role}ModelId` as const;
  const configured = effective.modelDefaults[field];
  // With 'p1' configured and listed, 'p1' holds the role. If 'p1' is not listed, the reduced
  // configuration decides, and its value may be null.
  return listedPlanModels.some(({ id }) => id === configured)
    ? configured
    : catalog.effectiveConfiguration.modelDefaults[field];
}

export function chatCatalogue(
  catalog: ResolvedHarnessCatalog,
  effective: EffectiveUserConfiguration,
  listedPlanModels: readonly PlanModelEntry[],
): ChatCatalog {
  const { mcpServers, connectorServerIds, connectorBranding, localConnectors } = catalog;
  const models = [...catalog.models, ...listedPlanModels];
  // One that is still being downloaded can be chosen: only its message waits.
  const skills = [...catalog.skills.filter(({ superseded }) => !superseded), ...catalog.awaitedSkills];
  // The product tool server is still in `mcpServers` here, so it counts towards the limit although
  // the result leaves it out.
  assertWithinBounds(models, mcpServers, skills);
  const holder = (role: ModelRole) => roleHolder(role, catalog, effective, listedPlanModels);
  // A model may hold several roles or none. When a role's holder is null, no model gets that role.
  return {
    defaultModelId: holder('default'),
    models: models.map((model) => ({
      ...modelDisplay(model),
      roles: MODEL_ROLES.filter((role) => holder(role) === model.id),
    })),
    connectors: mcpServers
      .filter(({ id }) => connectorServerIds.has(id))
      .map(({ id }) => {
        const branding = connectorBranding.get(id);
        // The id is the last resort, so a connector without branding or a local definition still
        // has a label.
        const label = branding?.label ?? localConnectors?.get(id)?.server.displayName ?? id;
        return connectorDisplay(id, label, branding?.faviconUrl ?? null);
      }),
    skills: skills.map(({ id, revision, contentHash, label }) => ({
      libraryBranchId: id,
      revision,
      contentHash,
      label,
    })),
  };
}

export function notificationCatalogue(
  runtime: GovernedRuntimeCatalogue,
  { permissions }: EffectiveUserConfiguration,
  options: CatalogueOptions,
): NotificationCatalog {
  const models = permissions.modelIds.map((id) => modelDisplay(findModel(runtime, id)));
  // Follows the order of the permitted ids. An id found in neither server list fails the whole
  // view, whereas the product tool server is dropped without a word.
  const connectors = permissions.mcpServerIds.flatMap((id) => {
    const local = runtime.localMcpServers.find((server) => server.id === id);
    // Local definitions are looked up first and have no favicon.
    if (local) return [connectorDisplay(id, local.displayName, null)];
    const server = runtime.mcpServers.find((known) => known.id === id) ?? fail('catalog_resource_invalid');
    if (server.sourceKind === 'ostrel_product') return [];
    return [connectorDisplay(id, server.displayName, connectorIcon(server, options))];
  });
  assertWithinBounds(models, connectors, []);
  return { models, connectors };
}

function modelDisplay(model: { id: string; displayName: string; providerKey: string }): ModelDisplay {
  return { id: model.id, label: model.displayName, providerKey: model.providerKey };
}

function connectorDisplay(id: string, label: string, faviconUrl: string | null): ConnectorDisplay {
  return { id, label, faviconUrl, fallbackIcon: 'plug' };
}

function assertWithinBounds(
  models: readonly unknown[],
  connectors: readonly unknown[],
  skills: readonly unknown[],
) {
  // A list exactly at its limit passes: 500 connectors are accepted and 501 fail.
  if (
    models.length > MAX_MODELS ||
    connectors.length > MAX_CHAT_CONNECTORS ||
    skills.length > MAX_CHAT_SKILLS
  ) {
    fail('catalog_bound_exceeded');
  }
}
