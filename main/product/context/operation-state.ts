import { AsyncLocalStorage } from 'node:async_hooks';
import type { CommitReceipt } from '../../contracts/product/result.ts';

/** What belongs to one operation of the product window, and is never seen by another that runs beside it. */
interface OperationState {
  /** Counts the writes of one command of the window, so that a repeated command sends the same keys again. */
  readonly command?: { readonly id: string; writes: number };
  /** The operation only shows data, and what is saved on this device will do. */
  readonly cachedRead?: boolean;
  /** What was committed, should a later step fail. */
  readonly commit?: { receipt: CommitReceipt | null };
  readonly reads?: Map<string, unknown>;
  /** What its lists leave out. */
  readonly missing?: { readonly unreadable: Set<string>; cut: number };
}

const states = new AsyncLocalStorage<OperationState>();

export function operationState(): OperationState {
  return states.getStore() ?? {};
}

/** Tells the window that a list is longer than what it gets. */
export function reportCut(entries: number): void {
  const { missing } = operationState();
  if (missing && entries > 0) missing.cut += entries;
}

/** Runs within the current operation, with these parts of its state replaced. */
export function withOperationState<Result>(changes: OperationState, run: () => Result): Result {
  return states.run({ ...operationState(), ...changes }, run);
}
