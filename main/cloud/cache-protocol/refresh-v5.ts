import type { LocalDataScope } from '../../contracts/values/local-data.ts';
import type { CloudTransport } from '../transport.ts';
import { assertScope, verifyReply } from './contract.ts';
import { callProcedure } from './procedure.ts';
import { normalizeTargets, parseReceipt, type CacheReceipt, type ReceiptTargets } from './receipt.ts';

/** Version 5 of the cache protocol. Receipts stay on it also while the change feed serves everything else. */
export class CacheRefreshV5Repository {
  readonly #transport: CloudTransport;

  constructor(transport: CloudTransport) {
    this.#transport = transport;
  }

  /** The current records of what a command has just changed, so that they are on the device before the next refresh. */
  async readReceipt(
    scope: LocalDataScope,
    targets: ReceiptTargets,
    signal?: AbortSignal,
  ): Promise<CacheReceipt> {
    assertScope(scope);
    const normalized = normalizeTargets(targets);
    const input = {
      target_organization_id: scope.organizationId,
      target_task_ids: normalized.taskIds,
      target_workflow_ids: normalized.workflowIds,
    };
    const reply = await callProcedure(this.#transport, 'v5', 'read_cache_refresh_receipt_v1', input, signal);
    return verifyReply('Cache refresh service returned a malformed receipt.', () =>
      parseReceipt(reply, scope, normalized),
    );
  }
}
