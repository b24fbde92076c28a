/*
 * Turns cached rows of projects and their members into checked records, and answers for one scope
 * which of them its account belongs to. The two parsers throw on a row that breaks their rules,
 * and the readers above them look up or list rows, parse them and attach the people. Membership is
 * a record of its own, found under a key made of project and user. A project from another
 * organization is not handed out by these readers.
 */
import { BUILD_LIST_MAX } from '../../contracts/boards/build-overview.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { DEFAULT_PROJECT_ICON } from '../../contracts/product-api/projects/values.ts';
import {
  taskExecutionPreferences,
  type WorkspaceSelection,
} from '../../contracts/work-items/execution-preferences.ts';
import { ACCESS_ROLES } from '../../contracts/work-items/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import type { CacheRecordView } from '../cache/records.ts';
import type { SqliteLocalCacheRepository } from '../cache/repository.ts';
import {
  booleanValue,
  enumValue,
  jsonRecord,
  malformed,
  nullableString,
  requiredNumber,
  requiredString,
  requiredTimestamp,
} from './fields.ts';
import { PROJECT_ID_PATTERN, type StoredRecord } from './mappers.ts';

const PROJECT_KINDS = ['private', 'shared'] as const;

/** The open local data as the mirrored records are read from it. */
export interface MirrorAccess {
  readonly scope: LocalDataScope;
  readonly cache: Pick<
    SqliteLocalCacheRepository,
    'getRecord' | 'listProjectRecords' | 'listProjectMemberRecords' | 'projectPeople'
  >;
}

/**
 * The type follows what the parser returns, so a field added there reaches the users of the type
 * without a second declaration.
 */
export type MirroredProject = ReturnType<typeof projectFromCache>;
/**
 * The row repeats its id, and the two must agree, so a payload stored under the wrong key is
 * refused. Required fields throw when they are malformed; only icon, brief, memory_enabled and the
 * Build list have something to fall back on.
 */
export function projectFromCache({ id, payload }: StoredRecord) {
  const row = jsonRecord(payload, 'project');
  const text = (key: string) => requiredString(row, key, 'project');
  const kind = enumValue(row['kind'], PROJECT_KINDS, 'project kind');
  if (text('id') !== id || !PROJECT_ID_PATTERN.test(id)) malformed('project data');
  return {
    id,
    organizationId: text('organization_id'),
    kind,
    name: text('name'),
    icon: nullableString(row, 'icon', 'project') ?? DEFAULT_PROJECT_ICON,
    // Rows from before the switch existed leave it out.
    memoryEnabled: booleanValue(row['memory_enabled'] ?? true, 'project memory_enabled'),
    brief: nullableString(row, 'brief', 'project') ?? '',
    workspace: workspaceOf(row['workspace'] ?? null, kind),
    createdBy: text('created_by'),
    revision: requiredNumber(row, 'revision', 'project'),
    createdAt: requiredTimestamp(row, 'created_at', 'project'),
    updatedAt: requiredTimestamp(row, 'updated_at', 'project'),
    buildWorkflowFamilies: buildWorkflowFamilies(row['build_workflow_families']),
  };
}

/** What a project's Build list names, as far as it names anything. */
export function buildWorkflowFamilies(value: unknown): readonly string[] {
  // This field is lenient where the others are strict: a value that is no array gives an empty
  // list, and entries that are no ids drop out without refusing the project.
  const ids = Array.isArray(value)
    ? value.filter((id): id is string => typeof id === 'string' && PROJECT_ID_PATTERN.test(id))
    : [];
  // Lowercasing comes before the Set, so one id in two spellings counts once, in the place where
  // it first stood. The cut comes last, so repeats use up no places: with a limit of 10, eleven
  // entries of which two are the same id all fit.
  return [...new Set(ids.map((id) => id.toLowerCase()))].slice(0, BUILD_LIST_MAX);
}

export type MirroredProjectMember = ReturnType<typeof projectMemberFromCache>;
export function projectMemberFromCache({ id, payload }: StoredRecord) {
  const row = jsonRecord(payload, 'project member');
  const projectId = requiredString(row, 'project_id', 'project member');
  const userId = requiredString(row, 'user_id', 'project member');
  // The key must be the one that lookups build from the same two ids; otherwise a membership could
  // be found for a person or project its row does not name.
  if (id !== memberRecordId(projectId, userId)) malformed('project member data');
  // Who added the member is optional: a value that is no string reads as null and does not refuse
  // the row.
  const addedBy = row['added_by'];
  return {
    projectId,
    userId,
    role: enumValue(row['role'], ACCESS_ROLES, 'project role'),
    createdAt: requiredTimestamp(row, 'created_at', 'project member'),
    addedBy: typeof addedBy === 'string' ? addedBy : null,
  };
}

export interface MirrorProjects {
  /** The Private project first, then the last changed. */
  readonly projects: readonly MirroredProject[];
  readonly members: ReadonlyMap<string, readonly MirroredProjectMember[]>;
}

/** Those of the member's projects that are named, with everybody in them. */
export function readMirrorProjects(access: MirrorAccess, ids: readonly string[]): MirrorProjects {
  const { cache, scope } = access;
  // The membership is looked up first. An id without one, or without a project record, becomes an
  // empty array, which flatMap removes.
  const records = ids.flatMap((id) => {
    const isMember = cache.getRecord(scope, 'project_members', memberRecordId(id, scope.accountId));
    return (isMember && cache.getRecord(scope, 'projects', id)) ?? [];
  });
  const projects = readProjects(access, records);
  // Each project that was read starts with an empty list, so it has an entry even when no member
  // row can be read. The keys also name the projects whose people are fetched.
  const members = new Map(projects.map(({ id }): [string, MirroredProjectMember[]] => [id, []]));
  const people = cache.listProjectMemberRecords({ scope, projectIds: [...members.keys()] });
  for (const member of readableEntries('project_members', people, projectMemberFromCache)) {
    // A member whose project is not among the keys is passed over.
    members.get(member.projectId)?.push(member);
  }
  return { projects, members };
}

export interface ListedProjects extends MirrorProjects {
  /** How many people are in each project; only a few of them are among its members here. */
  readonly memberCounts: ReadonlyMap<string, number>;
}

const LISTED_MEMBERS = 20;

/** The member's projects, with themselves and a few others in each: an organization has more people than a list shows. */
export function listMirrorProjects(access: MirrorAccess): ListedProjects {
  const { cache, scope } = access;
  const projects = readProjects(access, memberProjectRecords(access));
  const projectIds = projects.map(({ id }) => id);
  const people = cache.projectPeople({ scope, actorId: scope.accountId, projectIds, shown: LISTED_MEMBERS });
  // The count comes from the cache's own answer and not from the length of this list, which holds
  // only the records handed over for showing.
  const members = [...people].map(([id, { records }]) => {
    const read = readableEntries('project_members', records, projectMemberFromCache);
    return [id, read.toSorted((left, right) => compareCodeUnits(left.createdAt, right.createdAt))] as const;
  });
  const memberCounts = new Map([...people].map(([id, { count }]) => [id, count]));
  return { projects, members: new Map(members), memberCounts };
}

function readProjects(
  { scope }: MirrorAccess,
  records: readonly CacheRecordView[],
): readonly MirroredProject[] {
  const projects = readableEntries('projects', records, projectFromCache);
  // One project of another organization ends the whole read with an error, where
  // mirrorProjectEntry answers null for the same case.
  if (projects.every(({ organizationId }) => organizationId === scope.organizationId)) return projects;
  throw new Error('Mirrored project crossed its organization scope.');
}

export function memberProjectRecords(
  { cache, scope }: MirrorAccess,
  limit?: number,
): readonly CacheRecordView[] {
  return cache.listProjectRecords({ scope, actorId: scope.accountId, ...(limit !== undefined && { limit }) });
}

export type ProjectEntry = NonNullable<ReturnType<typeof mirrorProjectEntry>>;

/** A project with the member's own role in it; null when they have none. */
export function mirrorProjectEntry({ cache, scope }: MirrorAccess, projectId: string) {
  const record = cache.getRecord(scope, 'projects', projectId);
  const membership = cache.getRecord(scope, 'project_members', memberRecordId(projectId, scope.accountId));
  // A missing record gives null, but a malformed one throws in the parsers below, so callers that
  // must not fail have to catch it, as the project directory does.
  if (!record || !membership) return null;
  const { id, organizationId, kind, name, brief, memoryEnabled, workspace } = projectFromCache(record);
  const { role } = projectMemberFromCache(membership);
  if (organizationId !== scope.organizationId) return null;
  return { id, organizationId, kind, name, brief, memoryEnabled, role, workspace };
}

/**
 * Lookups and the check in projectMemberFromCache share this format; a change here must match the
 * ids under which the rows are stored.
 */
function memberRecordId(projectId: string, userId: string): string {
  return `${projectId}:${userId}`;
}

/** Only a shared project has a folder, and always one. */
function workspaceOf(value: unknown, kind: (typeof PROJECT_KINDS)[number]): WorkspaceSelection | null {
  // A private project that carries a folder is refused, not read without it.
  if (kind === 'private') return value === null ? null : malformed('project workspace');
  try {
    // For a shared project, a missing folder and one the preferences parser rejects end in the
    // same error, because the catch replaces whatever was thrown.
    return taskExecutionPreferences({ workspace: value }).workspace ?? malformed('project workspace');
  } catch {
    return malformed('project workspace');
  }
}
