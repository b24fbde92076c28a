/*
 * Reads workflow and task templates from the local cache and turns them into the versions and
 * tasks that the process map is built from. Both paths load branches in batches and join each
 * template row to its branch by canonical id. Rows of another organization, of the wrong component
 * type or with unusable fields drop out one by one and do not fail the whole read. Families keep
 * hidden versions as well; shownVersion later picks the one to display, while the others remain
 * available to the caller.
 */
import type { BuildTask } from '../../../contracts/boards/build-overview.ts';
import {
  workflowBoardDefinition,
  workflowTemplateLinks,
  type WorkflowBoardDefinition,
  type WorkflowTemplateLink,
} from '../../../contracts/boards/definition.ts';
import { ProductBoundaryError } from '../../../contracts/product/boundary-error.ts';
import { isPlainRecord, isWholeNumberWithin, type PlainRecord } from '../../../contracts/values/records.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { taskRetryLimit } from '../../../contracts/work-items/execution-preferences.ts';
import { templateConnectorIds } from '../../../contracts/product-api/templates/connectors.ts';
import { DATABASE_EXECUTION_TYPES } from '../../../contracts/work-items/records.ts';
import { CACHE_RECORD_BATCH_MAX_IDS, type CacheRecordView } from '../../../local-data/cache.ts';
import type { LocalDataAccess } from '../../context/local-data.ts';

const MAX_TEMPLATES = 10_000;
const MAX_TITLE_LENGTH = 240;
const MAX_CONNECTORS = 50;
/**
 * Typed as unknown so that includes accepts the raw payload value without a cast. A branch of
 * another kind counts as hidden.
 */
const LISTED_BRANCH_KINDS: readonly unknown[] = ['built_in', 'personal', 'standard'];

type Access = Pick<LocalDataAccess, 'scope' | 'cache'>;

interface Branch {
  /**
   * In canonical form, as is familyId, so both can serve as map keys and be compared directly.
   */
  readonly id: string;
  /** Names all versions of one item. */
  readonly familyId: string;
  readonly componentType: string;
  /**
   * False for a deleted branch or an unlisted kind. Such a version stays in its family but is not
   * chosen for display.
   */
  readonly isShown: boolean;
  /**
   * Milliseconds since the epoch, or 0 when the date is missing or cannot be parsed, which sorts
   * the branch as the oldest.
   */
  readonly updatedAt: number;
}

/** The version of a workflow template that one branch holds. */
export interface WorkflowVersion {
  readonly templateId: string;
  readonly branch: Branch;
  /**
   * Canonical, or null when the template names no project.
   */
  readonly projectId: string | null;
  readonly title: string;
  readonly revision: number;
  readonly definition: WorkflowBoardDefinition;
  readonly links: readonly WorkflowTemplateLink[];
}

/** All boards by family, each family with its newest version first. */
export function workflowFamilies(
  access: Access,
  templates: readonly CacheRecordView[],
): ReadonlyMap<string, readonly WorkflowVersion[]> {
  const rows = templateRows(access, templates);
  const branches = cachedBranches(access, rows.map(branchIdOf));
  const newest = new Map<string, WorkflowVersion>();
  for (const row of rows) {
    const branch = branches.get(branchIdOf(row));
    const version = branch?.componentType === 'workflow_template' ? versionOf(row, branch) : null;
    // Several rows may belong to one branch. The highest revision wins, and on a tie the first row
    // read stays. Valid revisions start at 1, so the fallback of 0 lets the first row in.
    if (version && version.revision > (newest.get(version.branch.id)?.revision ?? 0)) {
      newest.set(version.branch.id, version);
    }
  }
  // Equal dates fall back to the id, so the order does not depend on how the cache returned the
  // rows.
  const versions = [...newest.values()].toSorted(
    ({ branch: left }, { branch: right }) =>
      right.updatedAt - left.updatedAt || right.id.localeCompare(left.id),
  );
  // Grouping keeps the sorted order, which is what puts the newest version first in each family.
  return Map.groupBy(versions, ({ branch }) => branch.familyId);
}

/** The project's own version, else the newest that the member can see. */
export function shownVersion(
  versions: readonly WorkflowVersion[],
  projectId: string,
): WorkflowVersion | undefined {
  const shown = versions.filter(({ branch }) => branch.isShown);
  // The list is newest first, so find returns the newest visible version of this project, and
  // shown[0] the newest of any. Both are undefined when every version is hidden.
  return shown.find((version) => version.projectId === canonical(projectId)) ?? shown[0];
}

/** The task templates that these branches hold, as far as the member can see them. */
export function cachedTasks(access: Access, branchIds: readonly string[]): ReadonlyMap<string, BuildTask> {
  const branches = cachedBranches(access, branchIds);
  // Hidden branches are removed before any template is read, so their tasks are not even asked
  // for.
  const shown = [...branches.values()].filter(
    ({ componentType, isShown }) => isShown && componentType === 'task_template',
  );
  const tasks = new Map<string, BuildTask>();
  for (const batch of batches(shown.map(({ id }) => id))) {
    const { cache, scope } = access;
    const records = cache.libraryContentRecords({ scope, collection: 'task_templates', branchIds: batch });
    for (const { payload } of records) {
      // The row is matched back to its branch here because a batch returns records for many
      // branches at once.
      const branch = isInScope(payload, access) ? branches.get(branchIdOf(payload)) : undefined;
      const task = branch && taskOf(payload as PlainRecord, branch);
      if (task) tasks.set(task.branchId, task);
    }
  }
  return tasks;
}

/** Identifiers are compared in this form. */
export function canonical(id: unknown): string {
  // Anything but a string becomes the empty string. cachedBranches drops that value from its
  // request, and versionOf turns it into a null project.
  return typeof id === 'string' ? id.toLowerCase() : '';
}

function templateRows(access: Access, templates: readonly CacheRecordView[]): readonly PlainRecord[] {
  // Refuses outright, since cutting the list would silently lose workflows. The limit counts all
  // rows, before those of other organizations are filtered out.
  if (templates.length > MAX_TEMPLATES) {
    throw new ProductBoundaryError('unavailable', 'This organization has too many workflows.');
  }
  return templates.map(({ payload }) => payload).filter((payload) => isInScope(payload, access));
}

function cachedBranches(access: Access, ids: readonly string[]): ReadonlyMap<string, Branch> {
  const { cache, scope } = access;
  const branches = new Map<string, Branch>();
  // The set merges ids that differ only in case. Removing the empty string keeps rows without a
  // branch id from being looked up.
  const wanted = new Set(ids.map(canonical));
  wanted.delete('');
  for (const batch of batches([...wanted])) {
    const records = cache.recordsByIds({ scope, collection: 'library_branches', ids: batch });
    for (const { id: recordId, payload } of records.values()) {
      if (!isInScope(payload, access)) continue;
      const { id, component_type: componentType, updated_at: updatedAt } = payload;
      // The id inside the payload must agree with the id the cache filed the record under,
      // otherwise the record is skipped.
      if (canonical(id) !== canonical(recordId) || typeof componentType !== 'string') continue;
      const branchId = canonical(id);
      // A branch without a lineage root is a family of its own. A missing deleted_at counts the
      // same as null.
      branches.set(branchId, {
        id: branchId,
        familyId: canonical(payload['lineage_root_id']) || branchId,
        componentType,
        isShown:
          (payload['deleted_at'] ?? null) === null && LISTED_BRANCH_KINDS.includes(payload['branch_kind']),
        updatedAt: typeof updatedAt === 'string' ? Date.parse(updatedAt) || 0 : 0,
      });
    }
  }
  return branches;
}

function versionOf(row: PlainRecord, branch: Branch): WorkflowVersion | null {
  const { id, title, revision, definition: content, project_id: projectId } = row;
  if (typeof id !== 'string' || typeof title !== 'string') return null;
  // Rejects 0, fractions and strings, which workflowFamilies relies on when it compares revisions.
  if (!isWholeNumberWithin(revision, 1, Number.MAX_SAFE_INTEGER)) return null;
  // Missing or malformed settings are passed on as null. When no definition comes back, the row is
  // dropped.
  const settings = isPlainRecord(content) && isPlainRecord(content['settings']) ? content['settings'] : null;
  const definition = workflowBoardDefinition(settings);
  return (
    definition && {
      templateId: canonical(id),
      branch,
      projectId: canonical(projectId) || null,
      title,
      revision,
      definition,
      links: workflowTemplateLinks(settings),
    }
  );
}

function taskOf(row: PlainRecord, { id, familyId }: Branch): BuildTask | null {
  const { title, agent_configuration: configuration } = row;
  // Looking the type up in the known list both checks it and narrows its type. A task with an
  // unknown type is left out.
  const execution = DATABASE_EXECUTION_TYPES.find((type) => type === row['execution_type']);
  if (typeof title !== 'string' || !execution) return null;
  return {
    familyId,
    branchId: id,
    title: cutWhole(title, MAX_TITLE_LENGTH),
    execution,
    retryLimit: retryLimitOf(configuration),
    connectorIds: templateConnectorIds('task_template', configuration, null).slice(0, MAX_CONNECTORS),
  };
}

/** Settings that cannot be read must not hide the map. */
function retryLimitOf(configuration: unknown): number | null {
  try {
    return taskRetryLimit(configuration);
  } catch {
    return null;
  }
}

function branchIdOf(payload: unknown): string {
  return isPlainRecord(payload) ? canonical(payload['library_branch_id']) : '';
}

/** What comes with the product belongs to no organization. */
function isInScope(payload: unknown, { scope }: Access): payload is PlainRecord {
  if (!isPlainRecord(payload)) return false;
  // A missing owner and a null owner are treated alike.
  const owner = payload['organization_id'] ?? null;
  return owner === null || canonical(owner) === canonical(scope.organizationId);
}

function* batches(ids: readonly string[]): Generator<readonly string[]> {
  // With a limit of 100, 250 ids would give batches of 100, 100 and 50. An empty list yields
  // nothing, so the cache is not queried.
  for (let start = 0; start < ids.length; start += CACHE_RECORD_BATCH_MAX_IDS) {
    yield ids.slice(start, start + CACHE_RECORD_BATCH_MAX_IDS);
  }
}
