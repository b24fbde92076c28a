import type { CloudTransport, SelectFilter, SelectRequest } from '../../cloud/transport.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';

export function equals(column: string, value: string): SelectFilter {
  return { column, operator: 'eq', value };
}

/** The rows of the organization and those that belong to all. */
export function organizationAndGlobal(organizationId: string) {
  return { column: 'organization_id', organizationId, includeGlobal: true } as const;
}

interface SingleRead<Item> extends Omit<SelectRequest, 'limit' | 'cursor' | 'signal'> {
  readonly map: (row: PlainRecord) => Item;
}

/** The first row that fits, as its record, or null. */
export async function readOne<Item>(
  transport: CloudTransport,
  { map, ...source }: SingleRead<Item>,
  signal?: AbortSignal,
): Promise<Item | null> {
  const [row] = await transport.select({ ...source, limit: 1, signal });
  return row ? map(row) : null;
}
