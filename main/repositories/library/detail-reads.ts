import type { CloudTransport } from '../../cloud/transport.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { invalidArgument } from '../shared/replies.ts';
import { equals, organizationAndGlobal, readOne } from '../shared/reads.ts';

const LIBRARY_DETAIL_SET_LIMIT = 500;
const LIBRARY_DETAIL_QUERY_LIMIT = 200;

interface DetailTable<Item> {
  readonly table: string;
  readonly columns: readonly string[];
  /** Holds the branch's id. */
  readonly idColumn: string;
  readonly map: (row: PlainRecord) => Item;
}

export function readDetail<Item>(
  transport: CloudTransport,
  { idColumn, ...source }: DetailTable<Item>,
  organizationId: string,
  id: string,
  signal?: AbortSignal,
): Promise<Item | null> {
  const organizationScope = organizationAndGlobal(organizationId);
  return readOne(transport, { ...source, filters: [equals(idColumn, id)], organizationScope }, signal);
}

/** Reads what belongs to the branches of a whole catalogue page, a few large reads at once. */
export async function readDetails<Item>(
  transport: CloudTransport,
  { idColumn, map, ...source }: DetailTable<Item>,
  organizationId: string,
  branchIds: readonly string[],
  signal?: AbortSignal,
): Promise<readonly Item[]> {
  assertLibraryDetailBranchIds(branchIds);
  const chunks = await Promise.all(
    libraryDetailChunks(branchIds).map((chunk) =>
      transport.select({
        ...source,
        filters: [{ column: idColumn, operator: 'in', value: chunk }],
        organizationScope: organizationAndGlobal(organizationId),
        limit: chunk.length,
        signal,
      }),
    ),
  );
  return chunks.flat().map(map);
}

function assertLibraryDetailBranchIds(branchIds: readonly string[]): readonly string[] {
  if (branchIds.length <= LIBRARY_DETAIL_SET_LIMIT && !hasDuplicates(branchIds) && branchIds.every(isUuid)) {
    return branchIds;
  }
  throw invalidArgument('Library detail branch set is invalid.');
}

function libraryDetailChunks(branchIds: readonly string[]): readonly (readonly string[])[] {
  const count = Math.ceil(branchIds.length / LIBRARY_DETAIL_QUERY_LIMIT);
  return Array.from({ length: count }, (_, index) =>
    branchIds.slice(index * LIBRARY_DETAIL_QUERY_LIMIT, (index + 1) * LIBRARY_DETAIL_QUERY_LIMIT),
  );
}
