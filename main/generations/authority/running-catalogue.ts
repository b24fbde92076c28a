/*
 * Compares the catalogue an engine was configured with to a fresh one for the same member. One
 * function works out what the running engine may still use, item by item; the other tells whether
 * the configuration as a whole is still the same. Models and servers are matched by id among those
 * still granted, then by the fields that decide their route. The results are new objects, and
 * neither catalogue is modified.
 */
import { isDeepStrictEqual } from 'node:util';
import type { ResolvedHarnessCatalog as Catalog } from '../../governance/catalogue.ts';
import type { GovernedMcp, GovernedMcpTool, GovernedModelRoute } from '../../governance/records.ts';
import { GatewayAuthorityChangedError } from '../errors.ts';

/**
 * What the fresh catalogue still grants, unchanged, of the one that the engine was configured with.
 * Only skills of new lineages and plan models are added: they need no new engine configuration.
 */
export function runningCatalog(pinned: Catalog, fresh: Catalog): Catalog {
  const [before, now] = [pinned.effectiveConfiguration, fresh.effectiveConfiguration];
  // The reason matters: retryAuthorityRace repeats only 'authority-raced', so this error goes
  // straight to the caller.
  if (before.organizationId !== now.organizationId || before.userId !== now.userId) {
    throw new GatewayAuthorityChangedError('revoked');
  }
  const granted = now.permissions;
  const models = runningModels(pinned, fresh);
  const mcpServers = runningServers(pinned, fresh);
  const serverIds = new Set(mcpServers.map(({ id }) => id));
  const branches = new Set(granted.libraryBranchIds);
  const freshSkills = new Set(fresh.skills.map(({ id }) => id));
  // Taken from all pinned skills, also those since withdrawn, so a successor of a withdrawn skill
  // does not slip in as new.
  const lineages = new Set(pinned.skills.map(({ lineageRootId }) => lineageRootId));
  // A grant alone is not enough: the fresh catalogue must also still contain the skill. The pinned
  // record is the one that is kept.
  const kept = pinned.skills.filter(({ id }) => branches.has(id) && freshSkills.has(id));
  const added = fresh.skills.filter(
    ({ id, superseded, lineageRootId }) => branches.has(id) && !superseded && !lineages.has(lineageRootId),
  );
  // The id lists are rebuilt from what survived, so that no permission names a model, server or
  // tool that was dropped. Other permissions come from the fresh grant.
  const permissions = {
    ...granted,
    modelIds: models.map(({ id }) => id),
    mcpServerIds: [...serverIds],
    mcpToolIds: mcpServers.flatMap(({ tools }) => tools.map(({ id }) => id)),
    libraryBranchIds: [
      ...new Set([
        ...before.permissions.libraryBranchIds.filter((id) => branches.has(id)),
        ...added.map(({ id }) => id),
      ]),
    ],
  };
  // The pinned catalogue is the base, while revision, connection states and plan models follow the
  // fresh one. The fallback for policyPermissions is the grant before it was narrowed above.
  return {
    ...pinned,
    policyPermissions: fresh.policyPermissions ?? granted,
    connectionStates: fresh.connectionStates,
    effectiveConfiguration: { ...now, permissions },
    models,
    planModels: fresh.planModels,
    mcpServers,
    skills: [...kept, ...added],
    connectorServerIds: new Set([...pinned.connectorServerIds].filter((id) => serverIds.has(id))),
    ...(pinned.localConnectors && {
      localConnectors: new Map([...pinned.localConnectors].filter(([id]) => serverIds.has(id))),
    }),
  };
}

/** True when both catalogues would configure the engine alike, so that the running one can stay. */
export function sameRuntimeCatalog(pinned: Catalog, fresh: Catalog): boolean {
  // Revision, policy epoch and update time are blanked, so a move from revision 4 to 5 that alters
  // nothing else leaves the engine running. The active revision is added because it is looked up
  // outside the server's own record.
  const inputs = (catalog: Catalog) => ({
    configuration: { ...catalog.effectiveConfiguration, revision: 0, sourcePolicyEpoch: 0, updatedAt: '' },
    models: catalog.models,
    servers: catalog.mcpServers.map((server) => [server, activeRevision(catalog, server)]),
    skills: catalog.skills,
  });
  // Arrays are compared in order, so the same skills in another order count as a difference.
  return isDeepStrictEqual(inputs(pinned), inputs(fresh));
}

function byId<Item extends { readonly id: string }>(items: readonly Item[], granted: readonly string[]) {
  const permitted = new Set(granted);
  return new Map(items.filter(({ id }) => permitted.has(id)).map((item) => [item.id, item]));
}

function runningModels(pinned: Catalog, fresh: Catalog): GovernedModelRoute[] {
  const current = byId(fresh.models, fresh.effectiveConfiguration.permissions.modelIds);
  // Filtering the pinned list keeps its order and records, and leaves out models that were granted
  // only later.
  return pinned.models.filter((model) => {
    const now = current.get(model.id);
    return now !== undefined && isDeepStrictEqual(modelRoute(model), modelRoute(now));
  });
}

/**
 * Only these fields cost a running engine its model; a change to another field does not.
 */
function modelRoute(model: GovernedModelRoute): unknown[] {
  const { organizationId, providerId, providerKey, providerKind, authenticationMode, baseUrl, enabled } =
    model;
  // With a key it is the gateway that puts in the upstream name.
  const upstream = authenticationMode === 'api_key' ? null : model.upstreamModelId;
  return [
    organizationId,
    providerId,
    providerKey,
    providerKind,
    authenticationMode,
    baseUrl,
    enabled,
    upstream,
  ];
}

function runningServers(pinned: Catalog, fresh: Catalog): GovernedMcp[] {
  const { mcpServerIds, mcpToolIds } = fresh.effectiveConfiguration.permissions;
  const current = byId(fresh.mcpServers, mcpServerIds);
  return pinned.mcpServers.flatMap((server) => {
    const now = current.get(server.id);
    // A changed route drops the server with all its tools. If the route is the same, tools are
    // judged one by one, and the server stays even when none is left.
    if (!now || !isDeepStrictEqual(serverRoute(pinned, server), serverRoute(fresh, now))) return [];
    const currentTools = byId(now.tools, mcpToolIds);
    const tools = server.tools.filter((tool) => isSameTool(tool, currentTools.get(tool.id)));
    return [{ ...server, tools }];
  });
}

function serverRoute(catalog: Catalog, server: GovernedMcp): unknown[] {
  const route = [server.type, activeRevision(catalog, server)];
  if (server.type !== 'remote') return route;
  return [...route, server.gatewayRouteId, server.manifestOnly, server.hostedAdapter, server.toolExposure];
}

function activeRevision(catalog: Catalog, { id, type }: GovernedMcp): unknown {
  if (type === 'desktop') return catalog.localConnectors?.get(id)?.server.activeRevision;
  return type === 'remote'
    ? catalog.runtimeMcpServers.find((server) => server.id === id)?.activeRevision
    : null;
}

function isSameTool(before: GovernedMcpTool, now: GovernedMcpTool | undefined): boolean {
  return (
    before.name === now?.name &&
    before.risk === now.risk &&
    isDeepStrictEqual(before.inputSchema, now.inputSchema)
  );
}
