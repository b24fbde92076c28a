/*
 * Keeps each library item as two rows: a branch with its ownership, lineage and digest, and a
 * content row that points to it through `library_branch_id`. A member's read goes through
 * `findBranch` or `findTemplate`, which apply the member's sight, and ends in `contentOf`, which
 * does not. Writes save the branch first and copy its digest or revision to the content. The
 * writing functions do not ask about rights themselves, so a caller runs `assertMayEdit` or a
 * check of its own beforehand. The steps of a workflow template are branches too, tied to it by
 * `container_branch_id`.
 */
import { randomUUID } from 'node:crypto';
import { sha256 } from '../../../main/support/digest.ts';
import { approvalAfterChange } from '../automations/state.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import type { Context } from '../procedures/procedure.ts';
import type { RowOf } from '../store/collections.ts';
import { type RowStore, read } from '../store/rows.ts';
import { isVisible, seen } from '../tables/sight.ts';

export type Branch = RowOf<'library_branches'>;
type Skill = RowOf<'skills'>;
export type TaskTemplate = RowOf<'task_templates'>;
export type WorkflowTemplate = RowOf<'workflow_templates'>;

/**
 * Leads from a branch's `component_type` to the collection of its content. `as const` keeps the
 * literal names, which the typed store calls rely on.
 */
const CONTENT = {
  skill: 'skills',
  task_template: 'task_templates',
  workflow_template: 'workflow_templates',
} as const;
type ContentOf = { skill: Skill; task_template: TaskTemplate; workflow_template: WorkflowTemplate };
type Type = Branch['component_type'];

/** An item that the member sees; all others do not exist for them. */
export function findBranch({ store, sight }: Context, id: string): Branch {
  const branch = isVisible(store.database, sight, 'library_branches', id)
    ? store.find('library_branches', id)
    : undefined;
  // Hidden, absent and archived items give one answer, so the caller cannot learn that a hidden
  // item exists.
  if (!branch || branch.deleted_at !== null) throw refuse.notFound('library_item_not_found');
  return branch;
}

/**
 * Searches by the branch's id, not by the content's own. Neither sight nor archiving is looked at,
 * so for a member's request the branch must have passed `findBranch` first.
 */
export function contentOf<Of extends Type>(store: RowStore, branchId: string, type: Of): ContentOf[Of] {
  const row = store.database.get<{ payload: string }>(
    `SELECT payload FROM records WHERE collection = :collection AND payload ->> '$.library_branch_id' = :branchId`,
    { collection: CONTENT[type], branchId },
  );
  if (!row) throw refuse.notFound('library_content_not_found');
  return read(row.payload) as ContentOf[Of];
}

/** A template that the member may use, by its own identifier. */
export function findTemplate<Of extends 'task_template' | 'workflow_template'>(
  context: Context,
  type: Of,
  id: string,
): Of extends 'task_template' ? TaskTemplate : WorkflowTemplate {
  // Both allowed types become their collection by an added `s`: `task_template` gives
  // `task_templates`.
  const collection = `${type}s` as const;
  const row = context.store.database.get<{ branch: string }>(
    `SELECT payload ->> '$.library_branch_id' AS branch FROM records
     WHERE collection = :collection AND id = :id AND ${seen(collection, 'records')}`,
    { ...context.sight, collection, id },
  );
  if (!row) throw refuse.notFound('template_not_found');
  // Called for its refusal alone. The query above does not look at `deleted_at`, so without this
  // line the template of an archived branch could still be used.
  findBranch(context, row.branch);
  return contentOf(context.store, row.branch, type) as never;
}

/**
 * The first rule that fits decides: archived or built in, then the container, the owner, the
 * project, and last the organization.
 */
export function mayEdit({ store, caller }: Context, branch: Branch): boolean {
  if (branch.deleted_at !== null || branch.branch_kind === 'built_in') return false;
  // A step has no rights of its own. The question climbs to the outermost container, and a
  // container that cannot be found means no.
  if (branch.container_branch_id !== null) {
    const container = store.find('library_branches', branch.container_branch_id);
    return container !== undefined && mayEdit({ store, caller } as Context, container);
  }
  if (branch.owner_user_id === caller.id) return true;
  // Inside a project only its managers pass, apart from the owner above. Someone who leads the
  // organization but does not manage the project is turned down here and never reaches the last
  // rule.
  if (branch.project_id !== null) {
    return store.find('project_members', `${branch.project_id}:${caller.id}`)?.role === 'manager';
  }
  return (
    branch.owner_organization_id !== null && leadsOrganization({ store, caller }, branch.organization_id)
  );
}

export function leadsOrganization(
  { store, caller }: { readonly store: RowStore; readonly caller: { readonly id: string } },
  organizationId: string,
): boolean {
  const member = store.find('organization_members', `${organizationId}:${caller.id}`);
  // Any role other than `member` leads, so a newly added role would lead as well unless it is
  // excluded here.
  return member?.status === 'active' && member.role !== 'member';
}

export function assertMayEdit(context: Context, branch: Branch): void {
  if (!mayEdit(context, branch)) throw refuse.notAllowed('library_item_not_editable');
}

export interface Origin {
  readonly organizationId: string;
  /**
   * Becomes the branch's owner only for the kind `personal`, but is written to the content of a
   * template whatever the kind.
   */
  readonly ownerId: string;
  readonly projectId?: string | undefined;
  /** What it was made from. */
  readonly parent?: Branch | undefined;
  /**
   * Counts as `personal` when left out.
   */
  readonly kind?: Branch['branch_kind'];
  readonly container?: { readonly branchId: string; readonly nodeId: string };
}

/** Puts an item on the shelf. Its branch and its content are two rows of one version. */
export function addItem<Of extends Type>(
  store: RowStore,
  type: Of,
  content: Partial<ContentOf[Of]>,
  origin: Origin,
  hash: string = contentHash(content),
): Branch {
  // The branch has to exist first, because the content row takes its id, organization, project and
  // digest from it.
  const branch = addBranch(store, type, hash, origin);
  addContent(store, branch, content, origin.ownerId);
  return branch;
}

export function addBranch(
  store: RowStore,
  type: Type,
  hash: string,
  { organizationId, ownerId, projectId, parent, kind = 'personal', container }: Origin,
): Branch {
  // Made here rather than by the store, because an item without a parent is the root of its own
  // lineage and needs the id twice. A copy of B, itself a copy of A, gets A as its root and B as
  // its parent, with B's revision and digest at that moment.
  const id = randomUUID();
  return store.save('library_branches', {
    id,
    organization_id: organizationId,
    project_id: projectId ?? null,
    component_type: type,
    branch_kind: kind,
    lineage_root_id: parent?.lineage_root_id ?? id,
    content_hash: hash,
    owner_user_id: kind === 'personal' ? ownerId : null,
    owner_organization_id: kind === 'standard' ? organizationId : null,
    container_branch_id: container?.branchId ?? null,
    container_node_id: container?.nodeId ?? null,
    parent_branch_id: parent?.id ?? null,
    parent_revision_at_fork: parent?.revision ?? null,
    parent_content_hash_at_fork: parent?.content_hash ?? null,
  });
}

/**
 * Expects a saved branch and writes the row that belongs to it.
 */
export function addContent(store: RowStore, branch: Branch, content: object, ownerId: string): void {
  const { id: branchId, component_type: type, organization_id, project_id, content_hash } = branch;
  const row = { ...content, organization_id, library_branch_id: branchId };
  // A skill row gets no owner or digest here; those stand on its branch.
  if (type === 'skill') store.save('skills', row);
  else {
    const owned = { ...row, id: randomUUID(), owner_id: ownerId, content_hash };
    // Of the content rows, only a workflow template gets a project.
    store.save(CONTENT[type], type === 'workflow_template' ? { ...owned, project_id } : owned);
  }
}

/** Writes the next version of a template. Both rows always have the same revision. */
export function saveTemplate<Of extends 'task_template' | 'workflow_template'>(
  store: RowStore,
  type: Of,
  template: ContentOf[Of],
  content: Partial<ContentOf[Of]>,
): ContentOf[Of] {
  // Covers exactly the fields in `content`, in their order. The same text with fewer fields or
  // another order gives another digest.
  const hash = contentHash(content);
  // The branch decides the number: when this save returns revision 8, the content below is written
  // with 8 too.
  const { revision } = store.save('library_branches', { id: template.library_branch_id, content_hash: hash });
  return store.save(CONTENT[type], {
    ...content,
    id: template.id,
    content_hash: hash,
    revision,
  } as never) as unknown as ContentOf[Of];
}

/** A member's change. Whoever else runs the template on their computer must agree to it again. */
export function editTemplate<Of extends 'task_template' | 'workflow_template'>(
  { store, caller }: Context,
  type: Of,
  template: ContentOf[Of],
  content: Partial<ContentOf[Of]>,
): ContentOf[Of] {
  const saved = saveTemplate(store, type, template, content);
  // The same digest means that the text did not change, so agreements given earlier stay valid.
  // The new revision is saved all the same.
  if (saved.content_hash === template.content_hash) return saved;
  const automations = store.list('template_automations', { template_branch_id: template.library_branch_id });
  for (const { id, owner_id: runner } of automations) {
    // The caller knows their own change, so their own automations keep their approval.
    if (runner !== caller.id)
      store.save('template_automations', { id, ...approvalAfterChange(caller.id, runner) });
  }
  return saved;
}

/**
 * Archives or restores a branch. The content row itself has no archive mark here; its state is
 * that of the branch.
 */
export function setArchived({ store, clock, caller }: Context, branch: Branch, archived: boolean): Branch {
  const changed = store.save('library_branches', {
    id: branch.id,
    deleted_at: archived ? timestamp(clock.now()) : null,
  });
  // Saving the branch may have moved its revision, and a template's content must follow it. A
  // skill's row is left alone.
  if (branch.component_type !== 'skill') {
    const { id } = contentOf(store, branch.id, branch.component_type);
    store.save(CONTENT[branch.component_type], { id, revision: changed.revision });
  }
  if (!archived) return changed;
  // Goes down through the contained items. `stepsOf` leaves out those already archived, so they
  // keep their earlier time.
  for (const step of stepsOf(store, branch.id)) setArchived({ store, clock, caller } as Context, step, true);
  return changed;
}

/** The task templates inside a workflow template. */
export const stepsOf = (store: RowStore, branchId: string): Branch[] =>
  store
    .list('library_branches', { container_branch_id: branchId })
    .filter(({ deleted_at: deleted }) => deleted === null);

/** What they say, by their branches. */
export function stepContents(store: RowStore, branchId: string): ReadonlyMap<string, TaskTemplate> {
  // Unlike `stepsOf`, this does not filter by `deleted_at`, so the contents of archived steps are
  // in the map too.
  const rows = store.database.all<{ payload: string }>(
    `SELECT payload FROM records WHERE collection = 'task_templates' AND payload ->> '$.library_branch_id' IN (
       SELECT id FROM records WHERE collection = 'library_branches'
       AND payload ->> '$.container_branch_id' = :branchId)`,
    { branchId },
  );
  const templates = rows.map(({ payload }) => read<'task_templates'>(payload));
  return new Map(templates.map((template) => [template.library_branch_id, template]));
}

/** Two versions with the same text have the same digest, whichever branches their steps lie in. */
export function contentHash(content: object): string {
  // A key whose value becomes undefined is dropped at any depth: `{"a":1,"task_branch":"x"}` and
  // `{"a":1,"task_branch":"y"}` are both hashed as `{"a":1}`.
  return sha256(
    JSON.stringify(content, (key, value: unknown) => (key === 'task_branch' ? undefined : value)),
  );
}

/** Tells everybody's copy again of an item that somebody gained or lost without a change to it. */
export function announce(store: RowStore, branchId: string): void {
  // `AND` binds before `OR`, so this takes the branch by its id and its content by the reference
  // to it. The rows in `records` stay as they are, and the copies carry their old revision and
  // time.
  store.database.run(
    `INSERT INTO changes (organization_id, collection, id, revision, updated_at, payload)
     SELECT organization_id, collection, id, revision, updated_at, payload FROM records
     WHERE collection = 'library_branches' AND id = :branchId
       OR collection IN ('skills', 'task_templates', 'workflow_templates')
         AND payload ->> '$.library_branch_id' = :branchId`,
    { branchId },
  );
}
