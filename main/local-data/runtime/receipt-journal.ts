import type { CacheRecord } from '../../cloud/cache-protocol.ts';
import type { ReceiptChange } from '../cache/receipts.ts';

const MAXIMUM_ENTRIES = 2_000;
/** In UTF-16 units of payload JSON. */
const MAXIMUM_SIZE = 16_777_216;
const MAXIMUM_AGE_MILLISECONDS = 300_000;

interface JournalEntry {
  readonly collection: string;
  readonly record: CacheRecord;
  readonly receiptNumber: number;
  readonly appliedAt: number;
  readonly size: number;
}

/**
 * Remembers what receipts wrote until a refresh has read it from the cloud. A refresh that began before a receipt
 * may build a generation without it; the journal then brings it back.
 */
export class ReceiptJournal {
  /** Oldest first. */
  readonly #entries = new Map<string, JournalEntry>();
  #size = 0;

  add({ collection, record }: ReceiptChange, receiptNumber: number, appliedAt: number): void {
    this.take(collection, record.id);
    const { organizationId, id, revision, updatedAt, payload } = record;
    const size = JSON.stringify(payload).length;
    this.#entries.set(keyOf(collection, id), {
      collection,
      record: { organizationId, id, revision, updatedAt, payload },
      receiptNumber,
      appliedAt,
      size,
    });
    this.#size += size;
  }

  /** Forgets a record and answers what was known of it. */
  take(collection: string, id: string): CacheRecord | null {
    const key = keyOf(collection, id);
    const entry = this.#entries.get(key);
    if (entry === undefined) return null;
    this.#entries.delete(key);
    this.#size -= entry.size;
    return entry.record;
  }

  /** Drops what a refresh has covered, what is too old, and beyond the bounds whole receipts from the oldest. */
  settle(coveredThrough: number, now: number): void {
    for (const { collection, record, receiptNumber, appliedAt } of Array.from(this.#entries.values())) {
      const isOver = receiptNumber <= coveredThrough || now - appliedAt > MAXIMUM_AGE_MILLISECONDS;
      if (isOver) this.take(collection, record.id);
    }
    while (this.#entries.size > MAXIMUM_ENTRIES || this.#size > MAXIMUM_SIZE) {
      const [oldest] = this.#entries.values();
      if (oldest === undefined) return;
      // A part of a receipt must not come back beside newer versions of the rest.
      for (const entry of Array.from(this.#entries.values())) {
        if (entry.receiptNumber !== oldest.receiptNumber) break;
        this.take(entry.collection, entry.record.id);
      }
    }
  }

  /** What receipts later than the given one wrote, by collection. */
  recordsAfter(receiptNumber: number): Readonly<Record<string, readonly CacheRecord[]>> {
    const later = [...this.#entries.values()].filter((entry) => entry.receiptNumber > receiptNumber);
    const byCollection = Map.groupBy(later, ({ collection }) => collection);
    return Object.fromEntries(
      Array.from(byCollection, ([collection, entries]) => [collection, entries.map(({ record }) => record)]),
    );
  }
}

function keyOf(collection: string, id: string): string {
  return JSON.stringify([collection, id]);
}
