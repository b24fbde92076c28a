import type { CloudTransport } from '../../cloud/transport.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import { invalidArgument } from '../shared/replies.ts';
import { equals, organizationAndGlobal, readOne, selectByIds } from '../shared/reads.ts';

const LIBRARY_DETAIL_SET_LIMIT = 500;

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

/** Reads what belongs to the branches of a whole catalogue page. */
export async function readDetails<Item>(
  transport: CloudTransport,
  { idColumn, map, ...source }: DetailTable<Item>,
  organizationId: string,
  branchIds: readonly string[],
  signal?: AbortSignal,
): Promise<readonly Item[]> {
  assertLibraryDetailBranchIds(branchIds);
  const organizationScope = organizationAndGlobal(organizationId);
  const rows = await selectByIds(transport, { ...source, organizationScope, signal }, idColumn, branchIds);
  return readableEntries(source.table, rows, map);
}

function assertLibraryDetailBranchIds(branchIds: readonly string[]): readonly string[] {
  if (branchIds.length <= LIBRARY_DETAIL_SET_LIMIT && !hasDuplicates(branchIds) && branchIds.every(isUuid)) {
    return branchIds;
  }
  throw invalidArgument('Library detail branch set is invalid.');
}
