import type {
  CapabilityDiagnosticAnswer,
  CapabilityDiagnostics,
} from '../../contracts/agents/operation-diagnostics.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import type { Clock } from '../../support/clock.ts';

const MAX_RECEIPTS = 512;
const RECEIPT_LIFETIME_MS = 15 * 60_000;

type ReceiptStatus = 'pending' | 'succeeded' | 'failed';

interface Receipt {
  readonly sessionId: string;
  readonly createdAt: number;
  status: ReceiptStatus;
  diagnostics: CapabilityDiagnostics;
}

/** What became of recent capability requests, for a plugin that lost an answer and must not simply ask again. */
export class CapabilityDiagnosticStore {
  readonly #receipts = new BoundedMap<string, Receipt>(MAX_RECEIPTS);
  readonly #now: Clock;

  constructor(now: Clock) {
    this.#now = now;
  }

  /** Returns false when the request id has been used. */
  start(requestId: string, sessionId: string, diagnostics: CapabilityDiagnostics): boolean {
    if (this.#live(requestId)) return false;
    this.#receipts.set(requestId, { sessionId, createdAt: this.#now(), status: 'pending', diagnostics });
    return true;
  }

  /** A finished receipt never changes, so a late success cannot overwrite a reported failure. */
  update(requestId: string, status: ReceiptStatus, diagnostics: CapabilityDiagnostics): void {
    const receipt = this.#receipts.get(requestId);
    if (receipt?.status === 'pending') Object.assign(receipt, { status, diagnostics });
  }

  read(requestId: string, sessionId: string): CapabilityDiagnosticAnswer {
    const receipt = this.#live(requestId);
    return receipt?.sessionId === sessionId
      ? { status: receipt.status, diagnostics: receipt.diagnostics }
      : { status: 'unknown' };
  }

  #live(requestId: string): Receipt | undefined {
    const receipt = this.#receipts.get(requestId);
    if (!receipt || this.#now() - receipt.createdAt < RECEIPT_LIFETIME_MS) return receipt;
    this.#receipts.delete(requestId);
    return undefined;
  }
}
