/*
 * Turns each connector operation into a session input and hands it to the matching function in
 * operations. That input carries a first capability and a callback that fetches another during the
 * session. Capabilities come from the reuse store while the open local data has the requested
 * scope, and otherwise straight from the issuer after a sign-in check.
 */
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { DeviceAccess, DeviceData } from '../../local-data/device-records.ts';
import { systemClock } from '../../support/clock.ts';
import { McpCapabilityReuse, type McpCapability } from './capability.ts';
import {
  discoverConnectorTools,
  executeConnectorTool,
  probeConnector,
  readConnectorResource,
  type ConnectorToolCall,
  type DiscoveredTool,
} from './operations.ts';
import type { ConnectorSessionInput } from './session.ts';

interface ConnectorGatewayOptions {
  readonly baseUrl: string;
  readonly localData: DeviceData;
  /**
   * Consulted only when the open local data does not have the requested scope.
   */
  readonly isSignedIn: (accountId: string) => boolean;
  readonly issue: (organizationId: string, signal: AbortSignal) => Promise<McpCapability>;
  readonly record: RecordDiagnostic;
}

interface GatewayRequest extends Pick<ConnectorSessionInput, 'route' | 'signal' | 'timeoutMs' | 'projectId'> {
  /** Runs before a refused capability is renewed, and throws when the caller may not go on. */
  readonly authorize?: (() => Promise<void>) | undefined;
}

/** The connector gateway as a member reaches it: every operation with a capability, renewed when it is refused. */
export class ConnectorGateway {
  readonly #options: ConnectorGatewayOptions;
  readonly #capabilities: McpCapabilityReuse<DeviceAccess>;

  constructor(options: ConnectorGatewayOptions) {
    this.#options = options;
    // The key is the access object itself, so a replaced access object starts with no held
    // capability, even if its scope is equal.
    this.#capabilities = new McpCapabilityReuse(
      ({ scope }, signal) => options.issue(scope.organizationId, signal),
      systemClock,
    );
  }

  async call(scope: LocalDataScope, request: GatewayRequest & ConnectorToolCall): Promise<PlainRecord> {
    return executeConnectorTool(await this.#session(scope, request));
  }

  async read(
    scope: LocalDataScope,
    request: GatewayRequest & { readonly uri: string },
  ): Promise<PlainRecord> {
    return readConnectorResource(await this.#session(scope, request));
  }

  async probe(scope: LocalDataScope, request: GatewayRequest): Promise<void> {
    return probeConnector(await this.#session(scope, request));
  }

  /** With a new capability, so that the list reflects the policy of this moment. */
  async discover(scope: LocalDataScope, request: GatewayRequest): Promise<DiscoveredTool[]> {
    return discoverConnectorTools(await this.#session(scope, request, 'renew'));
  }

  /**
   * The request's own fields, such as a tool name or a URI, pass through to the operation. The
   * first capability is awaited here, so a failure to get one rejects before any session is
   * opened.
   */
  async #session<Request extends GatewayRequest>(
    scope: LocalDataScope,
    request: Request,
    first: 'token' | 'renew' = 'token',
  ): Promise<ConnectorSessionInput & Request> {
    // The fields after the spread win over fields of the same name in the request. A request
    // without a signal gets one that never aborts.
    return {
      ...request,
      baseUrl: this.#options.baseUrl,
      onDiagnostic: this.#options.record,
      token: await this.#capability(first, scope, request.signal ?? new AbortController().signal),
      // If authorize rejects, no new capability is asked for and the one held stays in place.
      renewToken: async (signal) => {
        await request.authorize?.();
        return this.#capability('renew', scope, signal);
      },
    };
  }

  async #capability(how: 'token' | 'renew', scope: LocalDataScope, signal: AbortSignal): Promise<string> {
    const { localData, isSignedIn, issue } = this.#options;
    // Read anew for each capability, so a renewal late in a session sees the local data that is
    // open at that moment.
    const { access } = localData;
    if (access && scopesEqual(access.scope, scope)) return this.#capabilities[how](access, signal);
    // It is issued to whoever is signed in, through whose connections the call would then go.
    if (!isSignedIn(scope.accountId)) throw new Error('Connector scope changed.');
    // This capability is not stored, so the next request on this path asks the issuer again.
    return (await issue(scope.organizationId, signal)).token;
  }
}
