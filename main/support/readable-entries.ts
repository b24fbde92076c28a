import { channel, subscribe, unsubscribe } from 'node:diagnostics_channel';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import { isOpaqueId } from '../contracts/cloud/local-data.ts';
import { isPlainRecord } from '../contracts/values/records.ts';
import { emitOperationDiagnostic } from './request-diagnostics.ts';

const CHANNEL = 'ostrel:unreadable-entry';
const MAX_REMEMBERED = 1000;
const unreadable = channel(CHANNEL);

export interface UnreadableEntry {
  /** The list or catalogue that goes on without it. */
  readonly list: string;
  readonly id: string;
  readonly error: unknown;
}

/**
 * What can be read of a list: an entry that cannot costs only itself, and whoever follows the unreadable ones hears of
 * it. What must refuse the whole list, such as another member's data, is checked outside `read`.
 */
export function readableEntries<Entry, Value>(
  list: string,
  entries: readonly Entry[],
  read: (entry: Entry, index: number) => Value,
  onUnreadable?: (entry: Entry) => void,
): readonly Value[] {
  const values: Value[] = [];
  for (const [index, entry] of entries.entries()) {
    try {
      values.push(read(entry, index));
    } catch (error) {
      reportUnreadable({ list, id: entryId(entry) ?? `#${index}`, error });
      onUnreadable?.(entry);
    }
  }
  return values;
}

/** For an entry that shows as unreadable only later, when something is made of it. */
export function reportUnreadable(entry: UnreadableEntry): void {
  unreadable.publish(entry);
}

/** The listener is called within the operation that has met the entry. */
export function followUnreadableEntries(listener: (entry: UnreadableEntry) => void): () => void {
  const follow = (message: unknown) => listener(message as UnreadableEntry);
  subscribe(CHANNEL, follow);
  return () => void unsubscribe(CHANNEL, follow);
}

/** Lists are read again and again; each of their unreadable entries is recorded once. */
export function recordUnreadableEntries(record: RecordDiagnostic): () => void {
  const recorded = new Set<string>();
  return followUnreadableEntries(({ list, id, error }) => {
    const key = `${list} ${id}`;
    if (recorded.has(key) || recorded.size >= MAX_REMEMBERED) return;
    recorded.add(key);
    emitOperationDiagnostic(record, {
      component: 'data',
      level: 'warning',
      code: 'entry.unreadable',
      attributes: { list, entryId: id, ...safeErrorDetails(error) },
    });
  });
}

function entryId(entry: unknown): string | null {
  const id = isPlainRecord(entry) ? entry['id'] : null;
  return isOpaqueId(id) ? id : null;
}
