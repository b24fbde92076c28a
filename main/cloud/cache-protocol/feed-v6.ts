/*
 * Reads a change feed from the backend in three steps: a head check that tells a device where it
 * stands, bootstrap pages that fetch a collection whole, and feed pages that carry later changes.
 * The methods share nothing but the transport, so a caller keeps the position, fingerprints and
 * cursors itself and passes them in again. Input is checked before the network is touched, and the
 * parsers from feed.ts then judge the reply against that same input. A position the backend has
 * dropped surfaces from the page read as an error of its own.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { CloudSupabaseError } from '../errors.ts';
import type { CloudTransport } from '../transport.ts';
import { assertScope, verifyReply } from './contract.ts';
import {
  parseBootstrapPage,
  parseFeedPage,
  parseHead,
  assertBootstrapInput,
  assertFeedInput,
  assertKnownPosition,
  type FeedBootstrapInput,
  type FeedBootstrapPage,
  type FeedHead,
  type FeedPage,
  type FeedPageInput,
  type KnownFeedPosition,
} from './feed.ts';
import { callProcedure, POSITION_GONE_CODE } from './procedure.ts';

/** The backend no longer serves the position: the device starts again from a new head. */
export class RemoteCacheFeedCursorExpiredError extends Error {
  override readonly name = 'RemoteCacheFeedCursorExpiredError';

  constructor(message = 'The cache feed cursor expired.') {
    super(message);
  }
}

/** Version 6 of the cache protocol, a change feed. Each read checks its input, calls once and verifies the whole reply. */
export class CacheFeedV6Repository {
  readonly #transport: CloudTransport;

  constructor(transport: CloudTransport) {
    this.#transport = transport;
  }

  async checkFeedHead(
    scope: LocalDataScope,
    known: KnownFeedPosition | null,
    signal?: AbortSignal,
  ): Promise<FeedHead> {
    assertScope(scope);
    if (known !== null) assertKnownPosition(known);
    // Picks the two digests by name, so anything else on the object stays on the device. With a
    // null position the empty fallback makes both undefined, and the ternary below then omits the
    // whole member instead of sending an empty object.
    const { library, organization } = known?.fingerprints ?? {};
    const input = {
      known_fingerprints: known === null ? undefined : { library, organization },
      known_revision: known?.revision,
      target_organization_id: scope.organizationId,
    };
    const reply = await callProcedure(this.#transport, 'v6', 'check_cache_feed_head_v1', input, signal);
    return verifyReply('Cache refresh service returned a malformed feed head.', () =>
      parseHead(reply, scope, known),
    );
  }

  async readFeedBootstrap(input: FeedBootstrapInput, signal?: AbortSignal): Promise<FeedBootstrapPage> {
    assertBootstrapInput(input);
    // A null cursor becomes undefined, which leaves the member out of the call, so the first page
    // goes without after_id.
    const sent = {
      after_id: input.afterId ?? undefined,
      page_limit: input.limit,
      target_collection: input.collection,
      target_organization_id: input.scope.organizationId,
    };
    const reply = await callProcedure(this.#transport, 'v6', 'read_cache_feed_bootstrap_v1', sent, signal);
    return verifyReply('Cache refresh service returned a malformed feed bootstrap page.', () =>
      parseBootstrapPage(reply, input),
    );
  }

  async readFeedPage(input: FeedPageInput, signal?: AbortSignal): Promise<FeedPage> {
    assertFeedInput(input);
    const sent = {
      after_collection: input.after?.collection,
      after_key: input.after?.key,
      after_revision: input.afterRevision,
      page_limit: input.limit,
      since_revision: input.sinceRevision,
      target_organization_id: input.scope.organizationId,
      until_revision: input.untilRevision ?? undefined,
    };
    const reply = await callProcedure(this.#transport, 'v6', 'read_cache_feed_page_v1', sent, signal).catch(
      (error: unknown) => {
        // callProcedure has already turned a missing procedure into its own error and passes other
        // failures on unchanged, so the provider code can still be read here. Errors with a
        // different code, and aborts, are rethrown as they came.
        const gone = error instanceof CloudSupabaseError && error.providerCode === POSITION_GONE_CODE;
        throw gone ? new RemoteCacheFeedCursorExpiredError() : error;
      },
    );
    return verifyReply('Cache refresh service returned a malformed feed page.', () =>
      parseFeedPage(reply, input),
    );
  }
}
