import type { DiagnosticAttributes, RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { Clock } from '../../support/clock.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { settlesWithin } from '../../support/wait.ts';
import type { CommitTargets, ProductLocalData } from './local-data.ts';

/** Who reports a committed command. */
export type CommitSource =
  | 'product'
  | 'agent-tool'
  | 'task-agent'
  | 'automation'
  | 'task-attention'
  | 'authoring';

interface ReceiptRead {
  readonly running: Promise<boolean>;
  /** For whoever asks while this one runs: it may have begun before their command committed. */
  next: Promise<boolean> | null;
}

/** The local data's own deadlines end its reads; a commit is never given up. */
const NEVER = new AbortController().signal;
const REFUSAL_PATIENCE_MS = 5_000;
/** A refresh of a large organization takes minutes, and somebody waits for the answer to their command. */
const CATCH_UP_PATIENCE_MS = 10_000;

/**
 * Brings the local copy up to date after a command has committed: first with the command's own records, so that the
 * answer already shows them, then with a refresh. Nothing here fails, since the command stands.
 */
export class ProductSync {
  readonly #localData: ProductLocalData;
  readonly #record: RecordDiagnostic | undefined;
  readonly #now: Clock;
  readonly #reads = new Map<string, ReceiptRead>();

  constructor(options: {
    readonly localData: ProductLocalData;
    readonly onOperationDiagnostic?: RecordDiagnostic | undefined;
    readonly now?: Clock | undefined;
  }) {
    this.#localData = options.localData;
    this.#record = options.onOperationDiagnostic;
    this.#now = options.now ?? (() => performance.now());
  }

  /** Waits a while for the local copy to show the command, and returns whether it does. */
  async committed(source: CommitSource, scope?: LocalDataScope, targets?: CommitTargets): Promise<boolean> {
    if (!this.#accepts(scope)) return false;
    const covered = await this.#readReceipt(source, targets);
    const caughtUp = this.#catchUp(source);
    if (covered) return true;
    // Nothing shows before the first load has ended.
    if (this.#localData.snapshot.cacheGenerationId === null) return false;
    return (await settlesWithin(caughtUp, CATCH_UP_PATIENCE_MS)) && caughtUp;
  }

  /** Waits until the command's own records were applied, and returns whether they covered it. */
  async receipt(source: CommitSource, scope?: LocalDataScope, targets?: CommitTargets): Promise<boolean> {
    if (!this.#accepts(scope)) return false;
    const covered = await this.#readReceipt(source, targets);
    void this.#catchUp(source);
    return covered;
  }

  /** For a command that was refused because of something newer: the member can look at that once this has ended. */
  async refused(source: CommitSource): Promise<void> {
    if (!this.#accepts(undefined)) return;
    await settlesWithin(this.#catchUp(source), REFUSAL_PATIENCE_MS);
  }

  #accepts(scope: LocalDataScope | undefined): boolean {
    const { access } = this.#localData;
    return access !== null && (scope === undefined || scopesEqual(scope, access.scope));
  }

  #readReceipt(source: CommitSource, targets: CommitTargets | undefined): Promise<boolean> | false {
    if (!targets) return false;
    const taskIds = canonicalIds(targets.taskIds);
    const workflowIds = canonicalIds(targets.workflowIds);
    if (taskIds.length + workflowIds.length === 0) return false;
    const key = JSON.stringify([taskIds, workflowIds]);
    const read = () => this.#startReceipt(key, () => this.#applyReceipt(source, { taskIds, workflowIds }));
    const current = this.#reads.get(key);
    if (!current) return read();
    current.next ??= current.running.then(read);
    return current.next;
  }

  #startReceipt(key: string, apply: () => Promise<boolean>): Promise<boolean> {
    const read: ReceiptRead = {
      next: null,
      running: apply().finally(() => {
        if (read.next === null) this.#reads.delete(key);
      }),
    };
    this.#reads.set(key, read);
    return read.running;
  }

  async #applyReceipt(source: CommitSource, targets: CommitTargets): Promise<boolean> {
    const start = this.#now();
    const report = (code: string, level: 'info' | 'warning', attributes: DiagnosticAttributes) =>
      this.#report(code, level, {
        source,
        taskCount: targets.taskIds.length,
        workflowCount: targets.workflowIds.length,
        ...attributes,
        durationMs: Math.round(this.#now() - start),
      });
    try {
      const receipt = await this.#localData.applyReceipt(targets, NEVER);
      if (!receipt) return false;
      const { applied, covered } = receipt;
      report('receipt.applied', 'info', { applied, covered });
      return covered;
    } catch (error) {
      const timedOut = operationFailure(error).reason === 'timeout';
      report('receipt.failed', 'warning', { reason: timedOut ? 'timeout' : 'unavailable' });
      return false;
    }
  }

  async #catchUp(source: CommitSource): Promise<boolean> {
    const start = this.#now();
    const duration = () => ({ durationMs: Math.round(this.#now() - start) });
    try {
      const { phase } = await this.#localData.refresh(NEVER, { afterCurrent: true });
      this.#report('mutation-refresh.settled', 'info', { source, phase, ...duration() });
      return phase === 'fresh';
    } catch {
      this.#report('mutation-refresh.failed', 'warning', { source, ...duration() });
      return false;
    }
  }

  #report(code: string, level: 'info' | 'warning', attributes: DiagnosticAttributes): void {
    emitOperationDiagnostic(this.#record, { component: 'local-data', code, level, attributes });
  }
}

/** Two commands on the same items have the same key, however their lists were written. */
function canonicalIds(ids: readonly string[]): readonly string[] {
  return [...new Set(ids.map((id) => id.toLowerCase()))].toSorted(compareCodeUnits);
}
