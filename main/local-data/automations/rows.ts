/*
 * Turns stored rows back into automation definitions and runs. Both exported parsers give one
 * shared loop a callback, and the loop sorts rows into parsed items and malformed keys instead of
 * throwing. A value is accepted only if its JSON fits the contract and also agrees with the key
 * columns of its row, because SQL finds rows by those columns while readers work from the JSON.
 */
import { z } from 'zod';
import {
  parseAutomationAdmissionFailure,
  type AutomationAdmissionFailure,
} from '../../contracts/automations/admission-failures.ts';
import { parseTaskRecurrence, type TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import { automationInstanceId } from '../../support/occurrence-ids.ts';
import type { CacheRecordView } from '../cache/records.ts';
import type { SqliteRow } from '../sqlite/connection.ts';

/** One run of an automation, made on this device before the cloud knows of it. */
export interface Occurrence {
  /** As it stood when the run fell due. */
  readonly definition: TaskRecurrence;
  readonly nominalAt: string;
  readonly createdAt: string;
  readonly instanceId: string;
  /** The cloud has admitted it. */
  readonly synced: boolean;
  /** Shown in place of the cloud's rows until those are in the cache. */
  readonly records: readonly CacheRecordView[];
  /**
   * Absent until an admission fails, and taken off again by a retry, which leaves the answered
   * number in resolutionRevision.
   */
  readonly admission?: {
    readonly status: 'failed' | 'dismissed';
    readonly revision: number;
    readonly failure: AutomationAdmissionFailure;
  };
  /** The failure that the member's retry answered. */
  readonly resolutionRevision?: number;
}

export interface StoredRows<Item> {
  readonly items: readonly Item[];
  readonly malformed: readonly { readonly automationId: string; readonly nominalAt: string | null }[];
}

const revision = z.int().min(1);

/**
 * The stored JSON may carry a synced flag from the moment it was written. The schema doesn't name
 * it, so zod drops it, and parseOccurrences takes the flag from the column, which acknowledge
 * updates without touching the JSON.
 */
const OccurrenceSchema = z.object({
  definition: z.unknown().transform(parseTaskRecurrence),
  nominalAt: OffsetDateTimeSchema,
  createdAt: OffsetDateTimeSchema,
  instanceId: z.string(),
  records: z.array(
    z.object({
      organizationId: z.string(),
      collection: z.string(),
      id: z.string(),
      revision,
      updatedAt: OffsetDateTimeSchema,
      payload: z.custom<CacheRecordView['payload']>(isPlainRecord),
      optimistic: z.null(),
    }),
  ),
  admission: z
    .object({
      status: z.enum(['failed', 'dismissed']),
      revision,
      failure: z.unknown().transform(parseAutomationAdmissionFailure),
    })
    .exactOptional(),
  resolutionRevision: revision.exactOptional(),
});

export function parseDefinitions(rows: readonly SqliteRow[]): StoredRows<TaskRecurrence> {
  return parseRows(rows, (value, row) => {
    const definition = parseTaskRecurrence(value);
    return definition.id === row['id'] ? definition : null;
  });
}

export function parseOccurrences(rows: readonly SqliteRow[], organizationId: string): StoredRows<Occurrence> {
  return parseRows(rows, (value, { id, nominal, synced }) => {
    const occurrence = OccurrenceSchema.parse(value);
    const { definition, nominalAt, instanceId, records } = occurrence;
    // The instance id is derived again from the definition and the time, so a value stored under
    // another run's key fails here. A single record of another organization makes the whole run
    // malformed.
    const isSound =
      definition.id === id &&
      nominalAt === nominal &&
      instanceId === automationInstanceId(definition.id, nominalAt) &&
      (synced === 0 || synced === 1) &&
      records.every((record) => record.organizationId === organizationId);
    return isSound ? { ...occurrence, synced: synced === 1 } : null;
  });
}

/** A row that cannot be read is reported and left as it is: a later version may have written it. */
function parseRows<Item>(
  rows: readonly SqliteRow[],
  parse: (value: unknown, row: SqliteRow) => Item | null,
): StoredRows<Item> {
  const items: Item[] = [];
  const malformed: StoredRows<Item>['malformed'][number][] = [];
  for (const row of rows) {
    let item: Item | null;
    try {
      item = parse(JSON.parse(String(row['value'])), row);
    } catch {
      item = null;
    }
    // A null from the callback and a thrown error end up here alike. Rows of definitions are read
    // without a nominal column, so they report null for it.
    if (item) items.push(item);
    else malformed.push({ automationId: String(row['id']), nominalAt: row['nominal']?.toString() ?? null });
  }
  return { items, malformed };
}
