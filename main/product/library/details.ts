/*
 * Gathers what library cards show beyond their branch rows: title, description, connectors, icon
 * and skill metadata, returned as a map keyed by branch id. `loadLibraryDetails` checks the page's
 * size and ownership first, then `savedDetails` fills the map from the local pages during a cached
 * read, or `cloudDetails` from the repository otherwise. Both sort the branches by component type,
 * fetch the content of a type in one call and match the rows back by branch id. A row that matches
 * no requested branch, or a second row for the same one, counts as inconsistent data.
 */
import { WorkflowEntityIconSchema, type WorkflowEntityIcon } from '../../contracts/boards/elements.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { fieldsOf, isPlainRecord } from '../../contracts/values/records.ts';
import {
  parseLibrarySkillMetadata,
  type LibrarySkillMetadata,
} from '../../contracts/product-api/library/branches.ts';
import { templateConnectorIds } from '../../contracts/product-api/templates/connectors.ts';
import type { LibraryComponentType } from '../../contracts/work-items/library.ts';
import { jsonRecord, nullableString, requiredString } from '../../local-data/records.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import type { LibraryBranch } from '../../repositories/records.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { libraryAccessUnavailable } from './readable-branch.ts';

/**
 * A page of 100 branches passes; 101 is refused before any content is read.
 */
const MAX_BRANCHES = 100;

/** What a card shows beside what its branch says. */
export interface LibraryDetail {
  readonly title: string;
  /**
   * Empty when a saved row holds null, so a card has a string either way.
   */
  readonly description: string;
  /** The project that a template is filed in; absent when this was not read. */
  readonly projectId?: string | null;
  /**
   * Set only for a workflow template whose definition holds a valid icon; otherwise the key itself
   * is absent.
   */
  readonly entityIcon?: WorkflowEntityIcon;
  readonly connectorIds: readonly string[];
  /** The content is that of the branch, so a task or workflow can be made from it. */
  readonly materializable: boolean;
  /**
   * Filled from cloud rows only. Details read from the saved pages leave it out, so a reader must
   * cope without it.
   */
  readonly skillMetadata?: LibrarySkillMetadata;
}

export type LibraryDetails = ReadonlyMap<string, LibraryDetail>;

/**
 * Component type, saved collection and the column that holds the title. Skills keep theirs in
 * `display_name`, unlike the two kinds of template.
 */
const COLLECTIONS = [
  ['skill', 'skills', 'display_name'],
  ['task_template', 'task_templates', 'title'],
  ['workflow_template', 'workflow_templates', 'title'],
] as const;

/** Reads the content of a whole page at once. Items without content are absent. */
export async function loadLibraryDetails(
  context: CloudProductContext,
  cloud: LibraryRepository,
  { organizationId }: ActiveMember,
  branches: readonly LibraryBranch[],
): Promise<LibraryDetails> {
  if (branches.length > MAX_BRANCHES) {
    throw new ProductBoundaryError('unavailable', 'Library page is too large.');
  }
  // A single branch of another organization refuses the whole page, and does so before its content
  // is asked for.
  for (const branch of branches) assertOwn(branch.organizationId, organizationId);
  return context.cachedRead()
    ? savedDetails(context, organizationId, branches)
    : cloudDetails(cloud, organizationId, branches);
}

function savedDetails(
  { pages }: CloudProductContext,
  organizationId: string,
  branches: readonly LibraryBranch[],
): LibraryDetails {
  const details = new Map<string, LibraryDetail>();
  for (const [componentType, collection, titleColumn] of COLLECTIONS) {
    // Serves twice: its keys are the ids to fetch, and its entries lead from a content row back to
    // the branch.
    const own = new Map(ofType(branches, componentType).map((branch) => [branch.id, branch]));
    if (own.size === 0) continue;
    const records = pages.cacheLibraryContent(collection, [...own.keys()]);
    // This pass over the raw records stands apart from the parsing below, so a foreign owner
    // throws straight out of the function instead of being handled as one unreadable entry. A
    // record whose owner is not a string passes.
    for (const { payload } of records) {
      const { organization_id: owner } = fieldsOf(payload);
      if (typeof owner === 'string') assertOwn(owner, organizationId);
    }
    // Whoever shows an item without its content finds that it cannot be read, and leaves it out.
    readableEntries(collection, records, ({ payload }) => {
      const row = jsonRecord(payload, collection);
      const branch = own.get(requiredString(row, 'library_branch_id', collection));
      // Guards the one-to-one match: a row must belong to a branch that was asked for, and that
      // branch must not have its details yet.
      if (!branch || details.has(branch.id)) throw inconsistentDetails();
      details.set(branch.id, {
        title: requiredString(row, titleColumn, collection),
        description: nullableString(row, 'description', collection) ?? '',
        projectId: typeof row['project_id'] === 'string' ? row['project_id'] : null,
        ...templateEntityIcon(componentType, row['definition']),
        connectorIds: templateConnectorIds(componentType, row['agent_configuration'], row['definition']),
        materializable: isMaterializable(branch, row['revision'], row['content_hash']),
      });
    });
  }
  return details;
}

async function cloudDetails(
  cloud: LibraryRepository,
  organizationId: string,
  branches: readonly LibraryBranch[],
): Promise<LibraryDetails> {
  // Deleted branches are never requested from the cloud, so they get no entry. The saved path has
  // no such filter.
  const present = branches.filter(({ deletedAt }) => deletedAt === null);
  const details = new Map<string, LibraryDetail>();
  // Holds the matching rules once for the three kinds of content. A caller supplies only how to
  // load the rows and how to turn one into a detail.
  const read = async <
    Row extends { readonly libraryBranchId: string; readonly organizationId: string | null },
  >(
    componentType: LibraryComponentType,
    load: (ids: readonly string[]) => Promise<readonly Row[]>,
    detailOf: (row: Row, branch: LibraryBranch) => LibraryDetail,
  ) => {
    const own = new Map(ofType(present, componentType).map((branch) => [branch.id, branch]));
    if (own.size === 0) return;
    for (const row of await load([...own.keys()])) {
      const branch = own.get(row.libraryBranchId);
      // Owners are compared strictly: a branch without an organization needs a row without one
      // too. The throw rejects the `Promise.all` below, so one bad row fails the whole page.
      if (!branch || details.has(branch.id) || branch.organizationId !== row.organizationId) {
        throw inconsistentDetails();
      }
      details.set(branch.id, detailOf(row, branch));
    }
  };
  // The three reads run side by side and write to one map. Their keys cannot clash, because a
  // branch has one component type and so falls to one read.
  await Promise.all([
    read(
      'skill',
      (ids) => cloud.loadSkills(organizationId, ids),
      (skill) => ({
        title: skill.displayName,
        description: skill.description,
        connectorIds: [],
        materializable: false,
        skillMetadata: parseLibrarySkillMetadata({
          slug: skill.slug,
          status: skill.status,
          packageHash: skill.packageHash,
          storageObjectPath: skill.storageObjectPath,
          packageManifest: skill.packageManifest,
          compatibility: skill.compatibility,
        }),
      }),
    ),
    read(
      'task_template',
      (ids) => cloud.loadTaskTemplatesByBranches(organizationId, ids),
      ({ title, description, agentConfiguration, revision, contentHash }, branch) => ({
        title,
        description,
        connectorIds: templateConnectorIds('task_template', agentConfiguration, null),
        materializable: isMaterializable(branch, revision, contentHash),
      }),
    ),
    read(
      'workflow_template',
      (ids) => cloud.loadWorkflowTemplatesByBranches(organizationId, ids),
      ({ title, description, definition, revision, contentHash }, branch) => ({
        title,
        description,
        ...templateEntityIcon('workflow_template', definition),
        connectorIds: templateConnectorIds('workflow_template', null, definition),
        materializable: isMaterializable(branch, revision, contentHash),
      }),
    ),
  ]);
  return details;
}

/** The icon of what the items on a template's board are. */
function templateEntityIcon(
  componentType: LibraryComponentType,
  definition: unknown,
): { readonly entityIcon?: WorkflowEntityIcon } {
  if (componentType !== 'workflow_template') return {};
  let value = definition;
  // Walks down `settings.workflow_board.entity.icon`. As soon as a level is not a plain record the
  // value becomes undefined and stays so, which spares a check for each level.
  for (const key of ['settings', 'workflow_board', 'entity', 'icon']) {
    value = isPlainRecord(value) ? value[key] : undefined;
  }
  // `safeParse` does not throw, so a malformed icon leaves the card without one rather than
  // failing its details.
  const { data: entityIcon } = WorkflowEntityIconSchema.safeParse(value);
  return entityIcon ? { entityIcon } : {};
}

function ofType(branches: readonly LibraryBranch[], componentType: LibraryComponentType) {
  return branches.filter((branch) => branch.componentType === componentType);
}

/**
 * True only if the content row is at the same revision and hash as the branch. With the branch at
 * revision 4 and the row still at 3, the card can be shown but nothing can be made from it. The
 * comparison is strict because saved cells arrive unchecked: the text "4" does not equal the
 * number 4.
 */
function isMaterializable(branch: LibraryBranch, revision: unknown, contentHash: unknown): boolean {
  return (
    branch.componentType !== 'skill' &&
    branch.branchKind !== 'workflow_scoped' &&
    branch.revision === revision &&
    branch.contentHash === contentHash
  );
}

/** What belongs to no organization is everybody's. */
function assertOwn(owner: string | null, organizationId: string): void {
  if (owner !== null && owner !== organizationId) throw libraryAccessUnavailable();
}

function inconsistentDetails(): ProductBoundaryError {
  return new ProductBoundaryError('unavailable', 'Library detail data is inconsistent.');
}
