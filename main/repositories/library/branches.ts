import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { isUuid, UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { LibraryComponentType } from '../../contracts/work-items/library.ts';
import {
  mapAchievement,
  mapLibraryBranch,
  type LibraryBranch,
  type UserAchievement,
} from '../mappers/library.ts';
import { ACHIEVEMENT_COLUMNS, BRANCH_COLUMNS } from '../shared/columns.ts';
import { readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { asRow, checkedReply, invalidArgument } from '../shared/replies.ts';
import { rowMapper } from '../shared/row-mapper.ts';
import { wholeCount } from '../shared/row-schemas.ts';
import { asJsonObject, asRevision, asText, asTimestamp, type JsonObject } from '../shared/row-values.ts';
import { readDetail, readDetails } from './detail-reads.ts';
import { equals, organizationAndGlobal } from '../shared/reads.ts';

const LIBRARY_USAGE_COUNT_SET_LIMIT = 200;

const branches = {
  table: 'library_branches',
  columns: BRANCH_COLUMNS,
  idColumn: 'id',
  map: mapLibraryBranch,
};

export function loadBranch(
  transport: CloudTransport,
  organizationId: string,
  branchId: string,
  signal?: AbortSignal,
): Promise<LibraryBranch | null> {
  return readDetail(transport, branches, organizationId, branchId, signal);
}

/** The catalogue. Task templates inside a workflow template are read with that template. */
export function listBranches(
  transport: CloudTransport,
  organizationId: string,
  componentType: LibraryComponentType | null,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<LibraryBranch>> {
  return readPage(
    transport,
    {
      table: 'library_branches',
      columns: BRANCH_COLUMNS,
      filters: [
        ...(componentType === null ? [] : [equals('component_type', componentType)]),
        { column: 'branch_kind', operator: 'in', value: ['built_in', 'personal', 'standard'] },
        { column: 'deleted_at', operator: 'is', value: null },
      ],
      organizationScope: organizationAndGlobal(organizationId),
      orderColumn: 'updated_at',
      map: mapLibraryBranch,
    },
    page,
    signal,
  );
}

const mapCreationTime = rowMapper({ id: asText, createdAt: asTimestamp, branchKind: asText });
export type BranchCreationTime = ReturnType<typeof mapCreationTime>;

export function loadBranchCreationTimes(
  transport: CloudTransport,
  organizationId: string,
  branchIds: readonly string[],
  signal?: AbortSignal,
): Promise<readonly BranchCreationTime[]> {
  const source = { ...branches, columns: ['id', 'created_at', 'branch_kind'], map: mapCreationTime };
  return readDetails(transport, source, organizationId, branchIds, signal);
}

/** The number of each branch within its family; a branch without one is absent. */
export async function loadFamilyVersions(
  transport: CloudTransport,
  organizationId: string,
  branchIds: readonly string[],
  signal?: AbortSignal,
): Promise<ReadonlyMap<string, number>> {
  const source = {
    table: 'library_branch_family_versions',
    columns: ['branch_id', 'family_version'],
    idColumn: 'branch_id',
    map: (row: PlainRecord) =>
      [asText(row['branch_id'], 'branch_id'), asRevision(row['family_version'], 'family_version')] as const,
  };
  return new Map(await readDetails(transport, source, organizationId, branchIds, signal));
}

const UsageCountsSchema = z
  .array(z.strictObject({ library_branch_id: UuidSchema, usage_count: wholeCount }))
  .max(LIBRARY_USAGE_COUNT_SET_LIMIT)
  .refine((counts) => !hasDuplicates(counts.map((entry) => entry.library_branch_id)));

export interface LibraryUsageCount {
  readonly branchId: string;
  readonly usageCount: number;
}

export async function loadUsageCounts(
  transport: CloudTransport,
  organizationId: string,
  branchIds: readonly string[],
  signal?: AbortSignal,
): Promise<readonly LibraryUsageCount[]> {
  if (branchIds.length === 0) return [];
  if (
    branchIds.length > LIBRARY_USAGE_COUNT_SET_LIMIT ||
    hasDuplicates(branchIds) ||
    !branchIds.every(isUuid)
  ) {
    throw invalidArgument('Library usage count set is invalid.');
  }
  const input = { target_library_branch_ids: branchIds, target_organization_id: organizationId };
  const reply = await transport.rpc('load_library_branch_usage_counts', input, signal);
  return checkedReply(UsageCountsSchema, reply, 'Library usage counts are malformed.').map((entry) => ({
    branchId: entry.library_branch_id,
    usageCount: entry.usage_count,
  }));
}

export interface BranchArchiving {
  readonly branchId: string;
  readonly expectedRevision: number;
  readonly archived: boolean;
  readonly idempotencyKey: string;
}

export async function setBranchArchived(
  transport: CloudTransport,
  input: BranchArchiving,
  signal?: AbortSignal,
): Promise<LibraryBranch> {
  const command = {
    archived: input.archived,
    command_key: input.idempotencyKey,
    expected_revision: input.expectedRevision,
    target_branch_id: input.branchId,
  };
  return mapLibraryBranch(asRow(await transport.rpc('set_library_branch_archived', command, signal)));
}

export function listAchievements(
  transport: CloudTransport,
  organizationId: string,
  userId: string,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<UserAchievement>> {
  return readPage(
    transport,
    {
      table: 'user_achievements',
      columns: ACHIEVEMENT_COLUMNS,
      filters: [equals('organization_id', organizationId), equals('user_id', userId)],
      orderColumn: 'unlocked_at',
      map: mapAchievement,
    },
    page,
    signal,
  );
}

export async function unlockDesktopAchievement(
  transport: CloudTransport,
  organizationId: string,
  achievementKey: string,
  idempotencyKey: string,
  signal?: AbortSignal,
): Promise<UserAchievement> {
  const command = {
    command_key: idempotencyKey,
    target_achievement_key: achievementKey,
    target_organization_id: organizationId,
  };
  return mapAchievement(asRow(await transport.rpc('unlock_desktop_achievement', command, signal)));
}

/** What a received item needs before it can work here: another subsystem reads the object. */
export type DependencyTargetKind = 'task' | 'workflow' | 'library_share' | 'library_branch';

const RECEIVED = 'Received dependencies';

export async function receivedDependencySource(
  transport: CloudTransport,
  organizationId: string,
  kind: DependencyTargetKind,
  id: string,
): Promise<JsonObject> {
  const input = { target_organization_id: organizationId, target_kind: kind, target_id: id };
  return asJsonObject(await transport.rpc('received_dependency_source', input), RECEIVED);
}

export interface DependencyInstallation {
  readonly organizationId: string;
  readonly kind: DependencyTargetKind;
  readonly id: string;
  readonly expectedHash: string;
  readonly workspaceChoices: unknown;
  readonly commandKey: string;
}

export async function installReceivedDependencies(
  transport: CloudTransport,
  input: DependencyInstallation,
): Promise<JsonObject> {
  const command = {
    target_organization_id: input.organizationId,
    target_kind: input.kind,
    target_id: input.id,
    expected_hash: input.expectedHash,
    workspace_choices: input.workspaceChoices,
    command_key: input.commandKey,
  };
  return asJsonObject(await transport.rpc('install_received_dependencies', command), RECEIVED);
}
