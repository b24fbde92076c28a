/*
 * Stands between the capability registry and the projection source. Opening, refreshing and
 * renewing load the pinned snapshot first and only then change the registry, so a pin that cannot
 * be loaded leaves the session as it was. A request goes the other way: its token yields the
 * claims, and their scope and snapshot decide what the source is asked for. The broker itself
 * keeps no state between calls.
 */
import {
  AgentDataBrokerError,
  decodeLogicalUri,
  throwIfCancelled,
  type AgentDataBrokerLimits,
} from '../../contracts/agents/data-broker.ts';
import {
  BrokerRequestSchema,
  type BrokerAnswer,
  type BrokerRequest,
} from '../../contracts/agents/data-queries.ts';
import type { AgentProjectionSource, SnapshotPin } from '../sources/source.ts';
import type { CapabilityClaims, LocalCapabilityRegistry, SessionBinding } from './capabilities.ts';

interface BrokerOptions {
  readonly source: AgentProjectionSource;
  readonly capabilities: LocalCapabilityRegistry;
  readonly limits: AgentDataBrokerLimits;
}

type SessionPin = SnapshotPin & { readonly localSessionId: string };

/** Binds sessions to snapshots that the source has checked, and answers each request from its session's snapshot. */
export class AgentDataBroker {
  readonly #options: BrokerOptions;

  constructor(options: BrokerOptions) {
    this.#options = options;
  }

  async openSession(pin: SessionPin) {
    return this.#options.capabilities.issue(await this.#binding(pin));
  }

  async refreshSession(pin: SessionPin): Promise<void> {
    this.#options.capabilities.updateSessionSnapshot(await this.#binding(pin));
  }

  async renewSession(pin: SessionPin): Promise<number> {
    return this.#options.capabilities.renewSessionSnapshot(await this.#binding(pin));
  }

  async execute(token: string | undefined, body: unknown, signal: AbortSignal): Promise<BrokerAnswer> {
    // Authorizing comes before the check of the body, so without a valid token a caller does not
    // learn whether its request was well formed.
    const claims = this.#options.capabilities.authorize(token);
    const { data: request } = BrokerRequestSchema.safeParse(body);
    if (!request) throw new AgentDataBrokerError('invalid_request');
    return this.#answer(request, claims, signal);
  }

  async #answer(
    request: BrokerRequest,
    { scope, snapshot }: CapabilityClaims,
    signal: AbortSignal,
  ): Promise<BrokerAnswer> {
    const { source, limits } = this.#options;
    // Loading starts for every operation, so a status request also tests whether the snapshot can
    // still be read. The other operations need the manifest and fail with the error of the
    // loading.
    const loading = source.loadSnapshot({ ...snapshot, scope, signal });
    const head = { schemaVersion: 1, ok: true, snapshot } as const;
    if (request.operation === 'status') {
      // A successful load returns the stored status, so a session marked stale stays stale even if
      // its snapshot is readable.
      const status = await loading.then(() => snapshot.status, statusAfter);
      return { ...head, operation: 'status', snapshot: { ...snapshot, status } };
    }
    const query = { scope, manifest: await loading, signal };
    if (request.operation === 'list') {
      return { ...head, operation: 'list', ...(await source.listDocuments(query, request.objectType)) };
    }
    if (request.operation === 'read') {
      const reference = decodeLogicalUri(request.logicalUri);
      const content = reference && (await source.readDocument(query, reference));
      // An address that cannot be decoded and a record that is absent get the same answer. The
      // comparison with null lets an empty text count as found.
      if (!reference || content === null) throw new AgentDataBrokerError('not_found');
      return { ...head, operation: 'read', document: { ...reference, content } };
    }
    if (request.pattern.length > limits.maximumPatternCharacters)
      throw new AgentDataBrokerError('resource_exhausted');
    return { ...head, operation: 'grep', ...(await source.search(query, request)) };
  }

  async #binding(pin: SessionPin): Promise<SessionBinding> {
    const { generationId, snapshotRevision, createdAt } = await this.#options.source.loadSnapshot(pin);
    // Cancellation during the load must stop here, before the caller writes the binding to the
    // registry.
    throwIfCancelled(pin.signal);
    // The status starts as complete, which is how a refresh or renewal ends an earlier stale mark.
    const snapshot = { generationId, snapshotRevision, createdAt, status: { state: 'complete' } } as const;
    return { scope: pin.scope, localSessionId: pin.localSessionId, snapshot };
  }
}

/** That a snapshot cannot be read is an answer to the question how it is. */
function statusAfter(error: unknown) {
  if (
    error instanceof AgentDataBrokerError &&
    (error.code === 'integrity_failed' || error.code === 'unavailable')
  ) {
    return { state: 'stale', reason: 'corrupt' } as const;
  }
  // Other errors, such as a changed snapshot, say nothing about damage and remain failures of the
  // request.
  throw error;
}
