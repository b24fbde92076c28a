/*
 * Lets project folders use a member's own cloud connectors by service name and tool name. For each
 * operation, connect takes the current scope, searches that scope's catalogue for a connected
 * entry with a route, and hands back scope, entry and target together. A tool call must then pass
 * the grant check and the preference check, in that order, before it is forwarded. Nothing is kept
 * between operations, so a connection that is dropped or a permission that changes counts from the
 * next one.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';

type CloudService = 'onedrive' | 'sharepoint' | 'google-drive';

interface Target {
  readonly route: string;
  readonly serverId: string;
}

interface CatalogueEntry {
  readonly id: string;
  readonly source: string;
  readonly serverKey: string;
  readonly connection: { readonly status: string };
  readonly gatewayRouteId: string | null;
  readonly toolExposure?: string | undefined;
  readonly tools: readonly { readonly id: string; readonly name: string }[];
}

/** The member's own connectors, outside any chat. */
export interface ConnectorAccess {
  scope(): LocalDataScope | null;
  catalog(scope: LocalDataScope, signal?: AbortSignal): Promise<readonly CatalogueEntry[]>;
  allowedTools(scope: LocalDataScope, signal?: AbortSignal): Promise<ReadonlySet<string>>;
  preference(scope: LocalDataScope, serverId: string, tool: string): string;
  call(
    scope: LocalDataScope,
    target: Target,
    tool: string,
    input: PlainRecord,
    signal?: AbortSignal,
  ): Promise<unknown>;
  read(scope: LocalDataScope, target: Target, uri: string, signal?: AbortSignal): Promise<unknown>;
}

export interface CloudFolderConnector {
  call(service: CloudService, tool: string, input: PlainRecord, signal?: AbortSignal): Promise<unknown>;
  read(service: CloudService, uri: string, signal?: AbortSignal): Promise<unknown>;
}

/**
 * The reason names the first check that failed: connect throws not_connected, and only a connected
 * service can get as far as not_allowed or blocked.
 */
export class CloudFolderUnavailableError extends Error {
  override readonly name = 'CloudFolderUnavailableError';
  readonly reason: 'not_connected' | 'not_allowed' | 'blocked';

  constructor(service: CloudService, reason: CloudFolderUnavailableError['reason']) {
    super(`${service} can't be used for project folders: ${reason}`);
    this.reason = reason;
  }
}

export const signedOut = () => new Error('Sign in to use project folders in the cloud.');

/** Checks the connection, the policy and the member's own preference anew for every call. */
export function createCloudFolderConnector(access: () => ConnectorAccess): CloudFolderConnector {
  // The scope read here goes into each later step, so one operation keeps to one scope even if
  // access() reports another before it ends.
  async function connect(service: CloudService, signal: AbortSignal | undefined) {
    const scope = access().scope();
    if (scope === null) throw signedOut();
    for (const entry of await access().catalog(scope, signal)) {
      const { id: serverId, source, serverKey, connection, gatewayRouteId: route } = entry;
      const isConnected =
        source === 'api_adapter' && serverKey === service && connection.status === 'connected';
      // The first match in catalogue order wins. A connected entry whose route is null or empty is
      // passed over, and the search goes on.
      if (isConnected && route) return { scope, entry, target: { route, serverId } };
    }
    throw new CloudFolderUnavailableError(service, 'not_connected');
  }

  return {
    async call(service, tool, input, signal) {
      const { scope, entry, target } = await connect(service, signal);
      // The policy lists tool ids while callers give names, so the entry's tools link the two: a
      // name counts only if its id is in this set.
      const allowed = await access().allowedTools(scope, signal);
      // A connector that exposes "all" lists no tools, so nothing shows that it has this one.
      const isGranted =
        entry.toolExposure !== 'all' && entry.tools.some(({ id, name }) => name === tool && allowed.has(id));
      if (!isGranted) throw new CloudFolderUnavailableError(service, 'not_allowed');
      if (access().preference(scope, entry.id, tool) === 'block')
        throw new CloudFolderUnavailableError(service, 'blocked');
      return access().call(scope, target, tool, { ...input }, signal);
    },

    async read(service, uri, signal) {
      const { scope, target } = await connect(service, signal);
      return access().read(scope, target, uri, signal);
    },
  };
}
