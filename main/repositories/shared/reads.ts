import type { CloudTransport, SelectFilter, SelectRequest } from '../../cloud/transport.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';

export function equals(column: string, value: string): SelectFilter {
  return { column, operator: 'eq', value };
}

/** All ids stand in one address, of which gateways accept 8 KiB. */
const IDS_PER_READ = 100;

/** The rows of these ids, in as many reads as they need. Their order holds within each read only. */
export async function selectByIds(
  transport: CloudTransport,
  { filters = [], ...source }: Omit<SelectRequest, 'limit' | 'cursor'>,
  idColumn: string,
  ids: readonly string[],
): Promise<readonly PlainRecord[]> {
  const count = Math.ceil(ids.length / IDS_PER_READ);
  const reads = Array.from({ length: count }, (_, index) => {
    const value = ids.slice(index * IDS_PER_READ, (index + 1) * IDS_PER_READ);
    const ofIds = { column: idColumn, operator: 'in', value } as const;
    return transport.select({ ...source, filters: [...filters, ofIds], limit: value.length });
  });
  return (await Promise.all(reads)).flat();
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
