import { isPlainRecord } from '../../../main/contracts/values/records.ts';
import { type Clock, timestamp } from '../clock.ts';
import { COLLECTIONS, type Collection, type RowOf, recordId } from './collections.ts';
import type { Database, Values } from './database.ts';

export type NewRow<Name extends Collection> = Partial<RowOf<Name>>;
type Condition<Name extends Collection> = Partial<Record<keyof RowOf<Name>, string>>;

/** The rows of every collection. Each write gives a row its next revision, its time and its place in the change log. */
export class RowStore {
  readonly database: Database;
  readonly #clock: Clock;

  constructor(database: Database, clock: Clock) {
    this.database = database;
    this.#clock = clock;
  }

  find<Name extends Collection>(collection: Name, id: string): RowOf<Name> | undefined {
    const row = this.database.get<{ payload: string }>(
      'SELECT payload FROM records WHERE collection = :collection AND id = :id',
      { collection, id: id.toLowerCase() },
    );
    return row && read<Name>(row.payload);
  }

  get now(): number {
    return this.#clock.now();
  }

  /** All rows whose columns have these values, oldest change first. */
  list<Name extends Collection>(collection: Name, where: Condition<Name>): RowOf<Name>[] {
    const columns = Object.keys(where);
    const conditions = columns.map((column) => ` AND ${columnOf(column)} = :${column}`).join('');
    return this.database
      .all<{ payload: string }>(
        `SELECT payload FROM records WHERE collection = :collection${conditions} ORDER BY updated_at, id`,
        { collection, ...(where as Values) },
      )
      .map(({ payload }) => read<Name>(payload));
  }

  /** Adds a row, or replaces the columns given of the one with the same identity. A `revision` given is the least. */
  save<Name extends Collection>(collection: Name, values: NewRow<Name>): RowOf<Name> {
    const id = recordId(collection, values);
    const before = this.find(collection, id);
    const now = timestamp(this.#clock.now());
    const row = {
      ...(before ?? { ...COLLECTIONS[collection], created_at: now }),
      ...values,
      revision: Math.max((before?.revision ?? 0) + 1, values.revision ?? 0),
      updated_at: now,
    } as RowOf<Name>;
    this.database.run(
      `INSERT INTO records (collection, id, organization_id, revision, updated_at, payload)
       VALUES (:collection, :id, :organization, :revision, :updatedAt, :payload)
       ON CONFLICT DO UPDATE SET revision = :revision, updated_at = :updatedAt, payload = :payload`,
      {
        collection,
        id,
        organization: 'organization_id' in row ? String(row.organization_id) : null,
        revision: row.revision,
        updatedAt: now,
        payload: JSON.stringify(row),
      },
    );
    return row;
  }

  remove(collection: Collection, id: string): void {
    this.database.run('DELETE FROM records WHERE collection = :collection AND id = :id', { collection, id });
  }
}

/** Columns of their own answer from an index, all others from the JSON text. */
const INDEXED = new Set([
  'id',
  'organization_id',
  'project_id',
  'workflow_id',
  'task_id',
  'user_id',
  'updated_at',
]);

export function columnOf(column: string, alias = 'records'): string {
  return INDEXED.has(column) ? `${alias}.${column}` : `(${alias}.payload ->> '$.${column}')`;
}

export function read<Name extends Collection>(payload: string): RowOf<Name> {
  const row: unknown = JSON.parse(payload);
  if (!isPlainRecord(row)) throw new Error('A stored row is no JSON object.');
  return row as RowOf<Name>;
}
