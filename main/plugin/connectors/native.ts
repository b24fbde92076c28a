// Connectors without a manifest: the engine calls them itself, as its own MCP servers.
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { EngineClient } from '../../contracts/engine/plugin.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import type { PluginConnector } from '../../governance/records.ts';
import { deadlineSignal, systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { SharedRuns } from '../../support/shared-runs.ts';
import type { RequestCapability } from '../bridge/client.ts';
import { TurnWaits } from './waits.ts';

const CONNECTOR_AUTHENTICATION_DEADLINE_MS = 15 * 60_000;
const CONNECTOR_LIVENESS_WAIT_MS = 5000;
const READINESS_DEADLINE_MS = 30_000;
const MAX_SIGN_IN_WAITS = 64;
const PREPARATION_CALL_ID = 'prepare_connectors';

interface NativeConnectorOptions {
  readonly client: Pick<EngineClient, 'mcp'>;
  readonly directory: string;
  readonly request: RequestCapability;
  readonly scheduler?: Scheduler;
}

/** Gets the member signed in to a native connector, and the engine connected to it. */
export class NativeConnectors {
  /**
   * Public because the native hooks end these waits when a chat ends or the plugin is disposed.
   */
  readonly signIns = new TurnWaits(MAX_SIGN_IN_WAITS);
  readonly #options: NativeConnectorOptions;
  readonly #scheduler: Scheduler;
  /**
   * Ids of connectors whose preparation succeeded. An id is taken out before it is prepared again,
   * so after a failure the next message tries once more.
   */
  readonly #connected = new Set<string>();
  readonly #preparations = new SharedRuns<void>();

  constructor(options: NativeConnectorOptions) {
    this.#options = options;
    this.#scheduler = options.scheduler ?? systemScheduler;
  }

  /** Waits while the member signs in. */
  async authenticate(sessionId: string, callId: string, connectorId: string): Promise<void> {
    // A chat prepares all its connectors at once, under one call id.
    const ended = this.signIns.begin(sessionId, `${connectorId} ${callId}`);
    if (!ended) throw new Error('Connector authentication is busy.');
    const signal = deadlineSignal(CONNECTOR_AUTHENTICATION_DEADLINE_MS, [ended], this.#scheduler);
    try {
      const request = { action: 'connector.authenticate', connectorId, sessionId, callId } as const;
      const { authenticated } = fieldsOf(await this.#options.request(request, signal));
      signal.throwIfAborted();
      if (authenticated !== true) throw new Error('Connector authentication was not completed.');
    } catch (error) {
      // Only a passed deadline becomes authentication_required. After 15 minutes the combined
      // signal is aborted but "ended" is not. If the chat ends first, "ended" is aborted too and
      // the original error goes on.
      throw signal.aborted && !ended.aborted ? new CapabilityFailure('authentication_required') : error;
    } finally {
      // Ending the wait also aborts its signal, so the check of "ended" above has to come before
      // this.
      this.signIns.end(ended);
    }
  }

  /** Usually the member is signed in already, so the engine connects meanwhile, and again if that was too early. */
  async prepare(connector: PluginConnector, sessionId: string, signal?: AbortSignal): Promise<void> {
    let signedIn = false;
    // A failure is turned into a value at once. Otherwise a connect that fails while the sign-in
    // is still pending, or after the sign-in threw, would be an unhandled rejection. Whether it
    // came too early is read at the moment of failure.
    const early = this.#connect(connector, signal).then(
      () => undefined,
      (error: unknown) => ({ error, tooEarly: !signedIn }),
    );
    await this.authenticate(sessionId, PREPARATION_CALL_ID, connector.id);
    signedIn = true;
    const failed = await early;
    signal?.throwIfAborted();
    if (failed) {
      const { error, tooEarly } = failed;
      const needsSignIn = error instanceof CapabilityFailure && error.code === 'authentication_required';
      // A failure from before the sign-in finished may be out of date, and so may a demand for
      // sign-in, so both get one second attempt. If the connect fails after 2 seconds and the
      // sign-in ends after 5, it is tried again. Another kind of failure after the sign-in is
      // final.
      if (!tooEarly && !needsSignIn) throw error;
      await this.#connect(connector, signal);
    }
    this.#connected.add(connector.id);
  }

  /** Before a member's message: one look at the engine for what was ready before. Never rejects. */
  async resume(connectors: readonly PluginConnector[], sessionId: string): Promise<void> {
    // Only connectors prepared earlier are looked up. The others are missing from the live list
    // and so go straight to preparation.
    const live = await this.#live(connectors.filter(({ id }) => this.#connected.has(id)));
    const prepare = (connector: PluginConnector) => {
      this.#connected.delete(connector.id);
      return this.#preparations.join(connector.id, () => this.prepare(connector, sessionId));
    };
    // One connector's failure neither stops the others nor reaches the caller.
    await Promise.allSettled(connectors.filter((connector) => !live.includes(connector)).map(prepare));
  }

  /** An engine that is slow to tell must not hold the message up, so then all count as live. */
  async #live(connectors: readonly PluginConnector[]): Promise<readonly PluginConnector[]> {
    if (connectors.length === 0) return [];
    const signal = deadlineSignal(CONNECTOR_LIVENESS_WAIT_MS, [], this.#scheduler);
    try {
      const statusOf = await this.#statuses(signal);
      return connectors.filter(({ serverName }) => statusOf(serverName) === 'connected');
    } catch {
      // A timeout keeps all of them as live, while a status request that fails by itself keeps
      // none, so those are prepared again.
      return signal.aborted ? connectors : [];
    }
  }

  /**
   * Reads the status, asks the engine to connect if needed, and reads the status again. All three
   * steps share one deadline of 30 seconds.
   */
  async #connect({ serverName: name }: PluginConnector, abort: AbortSignal | undefined): Promise<void> {
    const { client, directory } = this.#options;
    const signal = deadlineSignal(READINESS_DEADLINE_MS, abort && [abort], this.#scheduler);
    let status: string | undefined;
    try {
      status = (await this.#statuses(signal))(name);
      // An undefined status means that the engine does not list this server. Connecting is then
      // skipped, and the call ends in connector_not_configured.
      if (status !== undefined && status !== 'connected') {
        await client.mcp.connect({ path: { name }, query: { directory }, signal, throwOnError: true });
        status = (await this.#statuses(signal))(name);
      }
    } catch {
      // The caller's own abort goes on with its reason. A passed deadline or an engine error
      // becomes connector_unavailable.
      abort?.throwIfAborted();
      throw new CapabilityFailure('connector_unavailable');
    }
    if (status === 'connected') return;
    if (status === 'needs_auth') throw new CapabilityFailure('authentication_required');
    const isMissing = status === undefined || status === 'needs_client_registration';
    throw new CapabilityFailure(isMissing ? 'connector_not_configured' : 'connector_unavailable');
  }

  async #statuses(signal: AbortSignal): Promise<(serverName: string) => string | undefined> {
    const { client, directory } = this.#options;
    const { data } = await client.mcp.status({ query: { directory }, signal, throwOnError: true });
    // Without data, or for an unlisted name, the lookup gives undefined instead of throwing.
    return (serverName) => data?.[serverName]?.status;
  }
}
