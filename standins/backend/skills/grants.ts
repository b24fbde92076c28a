import type { Branch } from '../library/branches.ts';
import { GrantChangesSchema } from '../policy/grants.ts';
import type { Context } from '../procedures/procedure.ts';
import type { RowOf } from '../store/collections.ts';
import { read } from '../store/rows.ts';
import { seen } from '../tables/sight.ts';

type PolicyRecord = RowOf<'managed_configurations'>;

/** The skills that the member sees. A policy that lists skills narrows those of the organization, never their own. */
export function permittedSkills({ store, sight }: Context, record: PolicyRecord): Branch[] {
  const listed = GrantChangesSchema.parse(record.effective_config).libraryBranchIds;
  const rows = store.database.all<{ payload: string }>(
    `SELECT payload FROM records WHERE collection = 'library_branches' AND organization_id = :organizationId
     AND payload ->> '$.component_type' = 'skill' AND payload ->> '$.deleted_at' IS NULL
     AND ${seen('library_branches', 'records')} ORDER BY id`,
    { ...sight, organizationId: record.organization_id },
  );
  return rows
    .map(({ payload }) => read<'library_branches'>(payload))
    .filter(({ id, branch_kind: kind }) => kind === 'personal' || (listed?.includes(id) ?? true));
}

/** The record gets a new revision whenever its member has gained or lost a skill, or one of theirs has changed. */
export function withCurrentSkills(context: Context, record: PolicyRecord): PolicyRecord {
  const { database } = context.store;
  const { id } = record;
  const versions = permittedSkills(context, record)
    .map((branch) => `${branch.id}@${branch.revision}`)
    .join();
  const known = database.get<{ versions: string }>(
    'SELECT versions FROM skill_grants WHERE configuration_id = :id',
    { id },
  );
  if (known?.versions === versions) return record;
  database.run('DELETE FROM skill_grants WHERE configuration_id = :id', { id });
  database.run('INSERT INTO skill_grants VALUES (:id, :versions)', { id, versions });
  return known ? context.store.save('managed_configurations', { id }) : record;
}
