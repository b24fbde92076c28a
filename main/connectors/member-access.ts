/*
 * Gives the member direct use of cloud connectors: it lists them, reads saved preferences, calls
 * tools and reads resources. The functions share the device data, catalogue, gateway and file
 * transfer passed in at creation. A call first uploads any local files named in its input, then
 * sends the rewritten arguments through the gateway. Most functions take the scope from the
 * caller, who can get the current one from scope.
 */
import {
  connectorFileCallTimeoutMs,
  sendConnectorLocalFiles,
  type SupabaseConnectorOutgoingFileTransfer,
} from '../cloud-client/transfers.ts';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import type { PlainRecord } from '../contracts/values/records.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import type { DeviceData } from '../local-data/device-records.ts';
import type { ConnectorGateway } from './gateway/client.ts';
import { readConnectorPreferences } from './preferences.ts';

export { connectorExecutionFailure } from './gateway/failures.ts';

/**
 * The starting point for calls that carry files; the bytes uploaded are passed along with it to
 * work out the final limit.
 */
const FILE_CALL_BASE_TIMEOUT_MS = 60_000;

interface ConnectorTarget {
  readonly route: string;
  readonly serverId: string;
}

interface MemberAccessOptions {
  readonly localData: DeviceData;
  readonly catalog: Pick<ManagedDesktopHarnessCatalog, 'loadIntegrationCatalog' | 'loadAllowedMcpToolIds'>;
  readonly gateway: ConnectorGateway;
  readonly outgoingFiles: Pick<SupabaseConnectorOutgoingFileTransfer, 'upload'>;
}

export type MemberConnectorAccess = ReturnType<typeof memberConnectorAccess>;

/** The member's own use of cloud connectors, outside any chat: no tool policy, no approval and no sign-in prompt. */
export function memberConnectorAccess({ localData, catalog, gateway, outgoingFiles }: MemberAccessOptions) {
  return {
    // Null while the device data has no access, so callers need to check it before using the rest.
    scope: (): LocalDataScope | null => localData.access?.scope ?? null,
    catalog: (scope: LocalDataScope, signal?: AbortSignal) =>
      catalog.loadIntegrationCatalog(scope, signal, 'cached'),
    allowedTools: (scope: LocalDataScope, signal?: AbortSignal) =>
      catalog.loadAllowedMcpToolIds(scope, signal),

    // Answers default both when there is no access and when nothing is saved for the tool, so a
    // caller can tell an unset tool from one with a saved action.
    preference(scope: LocalDataScope, connectorId: string, toolName: string) {
      const { access } = localData;
      if (!access) return 'default';
      const { tools } = readConnectorPreferences({ scope, deviceState: access.deviceState }, connectorId);
      return tools.find(({ name }) => name === toolName)?.action ?? 'default';
    },

    async call(
      scope: LocalDataScope,
      { route, serverId }: ConnectorTarget,
      toolName: string,
      input: PlainRecord,
      signal = new AbortController().signal,
      onSubmit?: () => void,
    ): Promise<PlainRecord> {
      const { organizationId } = scope;
      const sent = await sendConnectorLocalFiles({
        toolName,
        arguments: input,
        // Resolves at once, because the member started this call and there is nobody else to ask.
        authorize: async () => undefined,
        upload: (file, stopped) => outgoingFiles.upload({ organizationId, serverId, file, signal: stopped }),
        signal,
      });
      // Without files to send, the limit stays undefined and the choice is left to the gateway.
      const timeoutMs = sent
        ? connectorFileCallTimeoutMs(FILE_CALL_BASE_TIMEOUT_MS, sent.totalBytes)
        : undefined;
      return gateway.call(scope, {
        route,
        toolName,
        arguments: sent?.arguments ?? input,
        timeoutMs,
        signal,
        onSubmit,
      });
    },

    read: (scope: LocalDataScope, { route }: ConnectorTarget, uri: string, signal?: AbortSignal) =>
      gateway.read(scope, { route, uri, signal }),
  };
}
