/*
 * Lets administrators create, change and delete policy groups. Apart from creation, each command
 * goes through findGroup, which checks that the group exists, that the caller leads its
 * organization and that the caller saw its latest revision. Only then does the command write.
 * Membership lies in rows of its own, which setMembers brings into line with a wanted list, while
 * quotas and permitted resources are fields of the group.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { WeeklyQuotaRulesSchema } from '../../../main/contracts/usage/quota.ts';
import { refuse } from '../http/errors.ts';
import { leadsOrganization } from '../library/branches.ts';
import { type Context, command, uuid } from '../procedures/procedure.ts';
import { assertColleague, revision } from '../procedures/task-definition.ts';
import type { RowOf } from '../store/collections.ts';

const key = { command_idempotency_key: uuid };
/**
 * The organization is not asked for, because the group's own row names it.
 */
const target = { ...key, expected_revision: revision, target_group_id: uuid };
/**
 * Trimming comes before the length check, so a name of nothing but spaces is refused.
 */
const name = z.string().trim().min(1).max(120);
const ids = z.array(uuid).max(5_000);
const model = uuid.nullable();

function assertAdministrator(context: Context, organizationId: string): void {
  if (!leadsOrganization(context, organizationId)) throw refuse.notAllowed('administrator_required');
}

/**
 * The order of the checks matters: the organization is known only once the group is found, and
 * only an administrator learns whether a revision is stale.
 */
function findGroup(
  context: Context,
  input: { readonly target_group_id: string; readonly expected_revision: number },
): RowOf<'policy_groups'> {
  const group = context.store.find('policy_groups', input.target_group_id);
  if (!group) throw refuse.notFound('policy_group_not_found');
  assertAdministrator(context, group.organization_id);
  // Any difference is refused, higher or lower. If two administrators both read revision 4 and the
  // first one's change moves it on, the second must read again.
  if (group.revision !== input.expected_revision) throw refuse.stale();
  return group;
}

/**
 * Writes just the differences, so a member who stays keeps the existing row. With A and B in the
 * group and B and C wanted, A is removed, B is left alone and C is added.
 */
function setMembers({ store }: Context, group: RowOf<'policy_groups'>, userIds: readonly string[]): void {
  // The set also folds duplicate ids into one.
  const wanted = new Set(userIds);
  for (const { user_id: userId } of store.list('policy_group_members', { policy_group_id: group.id })) {
    // The delete does two jobs: it tells whether this member is still wanted, and it strikes off
    // those already present, so that only newcomers remain for the second loop.
    if (!wanted.delete(userId)) store.remove('policy_group_members', `${group.id}:${userId}`);
  }
  for (const userId of wanted) {
    const place = { organization_id: group.organization_id, policy_group_id: group.id };
    store.save('policy_group_members', { ...place, user_id: userId });
  }
}

export const POLICY_GROUP_PROCEDURES = {
  create_policy_group: command(
    'command_idempotency_key',
    { ...key, group_name: name, target_organization_id: uuid },
    (context, { group_name: groupName, target_organization_id: organizationId }) => {
      // No group exists yet to name an organization, so the right is checked against the one in
      // the input.
      assertAdministrator(context, organizationId);
      const group = { id: randomUUID(), organization_id: organizationId, name: groupName };
      return context.store.save('policy_groups', group);
    },
  ),

  update_policy_group: command('command_idempotency_key', { ...target, group_name: name }, (context, input) =>
    context.store.save('policy_groups', { id: findGroup(context, input).id, name: input.group_name }),
  ),

  replace_policy_group_members: command(
    'command_idempotency_key',
    { ...target, member_user_ids: ids },
    (context, input) => {
      const group = findGroup(context, input);
      // Everybody is checked before the first row changes. An empty list passes and empties the
      // group.
      for (const id of input.member_user_ids) assertColleague(context, group.organization_id, id);
      setMembers(context, group, input.member_user_ids);
      // No field of the group changes here; the save names the group alone and gives its row as
      // the reply.
      return context.store.save('policy_groups', { id: group.id });
    },
  ),

  replace_policy_group_quotas: command(
    'command_idempotency_key',
    { ...target, quota_rules: WeeklyQuotaRulesSchema },
    (context, input) =>
      context.store.save('policy_groups', {
        id: findGroup(context, input).id,
        weekly_quotas: input.quota_rules,
      }),
  ),

  replace_policy_group_resources: command(
    'command_idempotency_key',
    {
      ...target,
      allow_personal_skills: z.json(),
      managed_ui_capabilities: z.json(),
      library_branch_ids: ids,
      mcp_server_ids: ids,
      mcp_tool_ids: ids,
      model_ids: ids,
      managed_default_model_id: model,
      managed_reasoning_model_id: model,
      managed_small_model_id: model,
      managed_writing_model_id: model,
    },
    (context, input) =>
      context.store.save('policy_groups', {
        id: findGroup(context, input).id,
        personal_skills: input.allow_personal_skills,
        ui_capabilities: input.managed_ui_capabilities,
        permitted_library_branch_ids: input.library_branch_ids,
        permitted_mcp_server_ids: input.mcp_server_ids,
        permitted_mcp_tool_ids: input.mcp_tool_ids,
        permitted_model_ids: input.model_ids,
        default_model_id: input.managed_default_model_id,
        reasoning_model_id: input.managed_reasoning_model_id,
        small_model_id: input.managed_small_model_id,
        writing_model_id: input.managed_writing_model_id,
      }),
  ),

  delete_policy_group: command('command_idempotency_key', target, (context, input) => {
    const group = findGroup(context, input);
    // The member rows go first, since their keys are built from the group's id and nothing else
    // here would remove them later.
    setMembers(context, group, []);
    context.store.remove('policy_groups', group.id);
  }),
};
