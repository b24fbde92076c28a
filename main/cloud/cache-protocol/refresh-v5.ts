/*
 * Speaks version 5 of the protocol: revision manifests, snapshot pages, difference pages, head
 * checks and receipts. Most methods follow one path: check the input, send it through a shared
 * private call that marks it as v5, then parse the reply against the request. Snapshot pages are
 * left to readSnapshotPage instead. Snapshot tokens and cursors belong to the caller, as the class
 * holds only its transport.
 */
import { CACHE_REFRESH_V5_COLLECTIONS } from '../../contracts/cloud/collections.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { CloudSupabaseError } from '../errors.ts';
import type { CloudTransport } from '../transport.ts';
import { assertInput, assertScope, verifyReply } from './contract.ts';
import { parseDiffPage, validateDiffInput, type DiffPage, type DiffPageInput } from './differences.ts';
import { callProcedure, POSITION_GONE_CODE } from './procedure.ts';
import { normalizeTargets, parseReceipt, type CacheReceipt, type ReceiptTargets } from './receipt.ts';
import { parseSnapshotHead, type SnapshotHead } from './snapshot-head.ts';
import {
  parseManifest,
  readSnapshotPage,
  type RevisionManifest,
  type SnapshotPage,
  type SnapshotPageInput,
} from './snapshots.ts';

/** The backend no longer holds the snapshot that a difference starts from: whole pages serve instead. */
export class RemoteCacheBaseUnavailableError extends Error {
  override readonly name = 'RemoteCacheBaseUnavailableError';

  constructor(message = 'The cache refresh base snapshot is unavailable.') {
    super(message);
  }
}

/**
 * Version 5 of the cache protocol: snapshots, what changed between two of them, and receipts. Receipts stay on it also
 * while the change feed serves everything else.
 */
export class CacheRefreshV5Repository {
  readonly #transport: CloudTransport;

  constructor(transport: CloudTransport) {
    this.#transport = transport;
  }

  async checkRevisions(scope: LocalDataScope, signal?: AbortSignal): Promise<RevisionManifest> {
    assertScope(scope);
    const input = { target_organization_id: scope.organizationId };
    const reply = await this.#call('check_cache_refresh_revisions_v5', input, signal);
    return verifyReply('Cache refresh service returned a malformed v5 revision manifest.', () =>
      parseManifest(reply, scope, CACHE_REFRESH_V5_COLLECTIONS, 'ignore'),
    );
  }

  readPage(input: SnapshotPageInput, signal?: AbortSignal): Promise<SnapshotPage> {
    return readSnapshotPage(this.#transport, input, signal);
  }

  /**
   * Reads one page of the difference between the base snapshot and the target snapshot. Records
   * and removals have cursors of their own, after and removedAfter, so each can be followed
   * separately.
   */
  async readDiffPage(input: DiffPageInput, signal?: AbortSignal): Promise<DiffPage> {
    validateDiffInput(input);
    const { after } = input;
    // Null cursors turn into undefined and drop out of the call. The record cursor is rebuilt from
    // its two members, so nothing else it may carry is sent. The skip flags go out only when true;
    // false and undefined make the same request.
    const sent = {
      after_cursor: after === null ? undefined : { id: after.id, updatedAt: after.updatedAt },
      base_snapshot_token: input.baseSnapshotToken,
      page_limit: input.limit,
      removed_after: input.removedAfter ?? undefined,
      skip_records: input.skipRecords === true ? true : undefined,
      skip_removals: input.skipRemovals === true ? true : undefined,
      target_collection: input.collection,
      target_snapshot_token: input.snapshotToken,
    };
    const reply = await this.#call('read_cache_refresh_diff_v1', sent, signal).catch((error: unknown) => {
      // Only this code means that the base is gone. Other failures pass through unchanged, among
      // them the protocol error that callProcedure raises for a missing procedure, so a caller can
      // tell the two apart.
      const gone = error instanceof CloudSupabaseError && error.providerCode === POSITION_GONE_CODE;
      throw gone ? new RemoteCacheBaseUnavailableError() : error;
    });
    return verifyReply('Cache refresh service returned a malformed diff page.', () =>
      parseDiffPage(reply, input),
    );
  }

  /**
   * Asks about one known snapshot. The token is checked before the call and given to the parser as
   * well, so that the reply is read against the token that was sent.
   */
  async checkHead(scope: LocalDataScope, snapshotToken: string, signal?: AbortSignal): Promise<SnapshotHead> {
    assertScope(scope);
    assertInput(isUuid(snapshotToken), 'Cache snapshotToken must be a UUID.');
    const input = { known_snapshot_token: snapshotToken, target_organization_id: scope.organizationId };
    const reply = await this.#call('check_cache_refresh_head_v1', input, signal);
    return verifyReply('Cache refresh service returned a malformed head check.', () =>
      parseSnapshotHead(reply, scope, snapshotToken),
    );
  }

  /** The current records of what a command has just changed, so that they are on the device before the next refresh. */
  async readReceipt(
    scope: LocalDataScope,
    targets: ReceiptTargets,
    signal?: AbortSignal,
  ): Promise<CacheReceipt> {
    assertScope(scope);
    // The normalized lists are used both for the call and for parsing. Parsing against the raw
    // targets would refuse an absent id that the caller had written in capitals.
    const normalized = normalizeTargets(targets);
    const input = {
      target_organization_id: scope.organizationId,
      target_task_ids: normalized.taskIds,
      target_workflow_ids: normalized.workflowIds,
    };
    const reply = await this.#call('read_cache_refresh_receipt_v1', input, signal);
    return verifyReply('Cache refresh service returned a malformed receipt.', () =>
      parseReceipt(reply, scope, normalized),
    );
  }

  /**
   * Ties the calls of this class to 'v5', which is the version named in the error if a procedure
   * is missing. The spread makes a fresh plain object from the input.
   */
  #call(rpc: string, input: object, signal: AbortSignal | undefined): Promise<unknown> {
    return callProcedure(this.#transport, 'v5', rpc, { ...input }, signal);
  }
}
