/*
 * Joins the template and share procedures with those that copy, standardize, archive and count
 * library items. The copying ones share a path: `findSource` checks membership and that the item
 * is still the version the caller looked at, then `fork` hands it to `copyItem` with the caller as
 * owner. They differ in the rights they ask for and in the place the copy gets. Archiving compares
 * a revision alone, and counting writes nothing.
 */
import { z } from 'zod';
import { refuse } from '../http/errors.ts';
import { type Context, assertMember, command, procedure, uuid } from '../procedures/procedure.ts';
import { writableProject } from '../projects/rights.ts';
import { isVisible } from '../tables/sight.ts';
import {
  type Branch,
  assertMayEdit,
  findBranch,
  leadsOrganization,
  mayEdit,
  setArchived,
} from './branches.ts';
import { SHARE_PROCEDURES } from './shares.ts';
import { copyItem } from './steps.ts';
import { TEMPLATE_PROCEDURES } from './templates.ts';

const revision = z.int().min(1);

const source = {
  command_key: uuid,
  expected_source_content_hash: z.string(),
  expected_source_revision: revision,
  source_branch_id: uuid,
  target_organization_id: uuid,
};
type Source = z.output<z.ZodObject<typeof source>>;

function findSource(context: Context, input: Source): Branch {
  assertMember(context, input.target_organization_id);
  const branch = findBranch(context, input.source_branch_id);
  // Answered as not found, so the reply does not tell that the branch belongs to another
  // organization.
  if (branch.organization_id !== input.target_organization_id)
    throw refuse.notFound('library_item_not_found');
  // Both values must match. If the caller looked at revision 4 and the branch now stands at 5, the
  // copy is refused even when the hash is the same.
  const isSeen =
    branch.revision === input.expected_source_revision &&
    branch.content_hash === input.expected_source_content_hash;
  if (!isSeen) throw refuse.stale('The item changed. Look at it again.');
  return branch;
}

/**
 * `place` is spread last and adds only the keys it holds, so a plain fork passes on neither a
 * project nor a kind.
 */
const fork = (
  { store, caller }: Context,
  branch: Branch,
  place: { readonly projectId?: string; readonly kind?: 'standard' } = {},
): Branch =>
  copyItem(store, branch, { organizationId: branch.organization_id, ownerId: caller.id, ...place });

export const LIBRARY_PROCEDURES = {
  ...TEMPLATE_PROCEDURES,
  ...SHARE_PROCEDURES,

  fork_library_branch: command('command_key', source, (context, input) =>
    fork(context, findSource(context, input)),
  ),

  fork_library_branch_in_project: command(
    'command_key',
    { ...source, target_project_id: uuid },
    (context, { target_project_id: projectId, ...input }) => {
      // Checked ahead of the copy, so that a refused project leaves no copy behind.
      writableProject(context, input.target_organization_id, projectId);
      return fork(context, findSource(context, input), { projectId });
    },
  ),

  standardize_library_branch: command('command_key', source, (context, input) => {
    const branch = findSource(context, input);
    // The right to edit the item is not enough: the caller must also lead the organization, and
    // lacking either gives the same refusal.
    if (!mayEdit(context, branch) || !leadsOrganization(context, branch.organization_id)) {
      throw refuse.notAllowed('library_item_not_standardizable');
    }
    return fork(context, branch, { kind: 'standard' });
  }),

  set_library_branch_archived: command(
    'command_key',
    { archived: z.boolean(), command_key: uuid, expected_revision: revision, target_branch_id: uuid },
    (context, input) => {
      const branch = findBranch(context, input.target_branch_id);
      assertMayEdit(context, branch);
      if (branch.container_branch_id !== null) throw refuse.state('This step goes with its workflow.');
      if (branch.revision !== input.expected_revision) throw refuse.stale();
      return setArchived(context, branch, input.archived);
    },
  ),

  /** Counts what was made from a template, and how often agents took up a skill. */
  load_library_branch_usage_counts: procedure(
    { target_library_branch_ids: z.array(uuid).max(200), target_organization_id: uuid },
    (context, input) => {
      const organizationId = input.target_organization_id;
      assertMember(context, organizationId);
      const { store, sight } = context;
      // Ids the caller may not see drop out of the answer instead of failing the request.
      const seen = input.target_library_branch_ids.filter((id) =>
        isVisible(store.database, sight, 'library_branches', id),
      );
      // `UNION ALL` keeps equal ids apart, and the count relies on that: two tasks and three
      // activations of one id give 5, where a plain `UNION` would give 1.
      const rows = store.database.all<{ id: string; count: number }>(
        `SELECT id, count(*) AS count FROM (
           SELECT payload ->> '$.source_library_branch_id' AS id FROM records
           WHERE collection IN ('tasks', 'workflows') AND organization_id = :organizationId
           UNION ALL SELECT event ->> '$.libraryBranchId' FROM library_usage
           WHERE event ->> '$.organizationId' = :organizationId AND event ->> '$.eventType' = 'activated'
         ) WHERE id IN (SELECT value FROM json_each(:ids)) GROUP BY id`,
        { organizationId, ids: JSON.stringify(seen) },
      );
      // `GROUP BY` gives no row for an id without use, so the missing entry becomes 0 below.
      const counts = new Map(rows.map(({ id, count }) => [id, count]));
      return seen.map((id) => ({
        library_branch_id: id,
        usage_count: counts.get(id) ?? 0,
      }));
    },
  ),
};
