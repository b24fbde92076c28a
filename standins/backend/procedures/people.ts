/*
 * Two read procedures share one query over an organization's active members: one searches it page
 * by page, the other looks up given identifiers. Both start in `choices`, which checks the
 * caller's membership and the item in question, then hands back the values that the SQL binds and
 * the organization's policy epoch. The search compares that epoch with the one sent along, so
 * paging stops once it has moved; the lookup only reports it.
 */
import { z } from 'zod';
import { foldCase } from '../../../main/contracts/values/text.ts';
import { refuse } from '../http/errors.ts';
import { isVisible } from '../tables/sight.ts';
import { type Context, assertMember, procedure, uuid } from './procedure.ts';

const PAGE = 25;

const purpose = {
  target_organization_id: uuid,
  picker_purpose: z.enum(['workflow_invite', 'library_share', 'member_assignment']),
  /** The workflow or Library item that somebody is looked for; null to give work to somebody. */
  context_id: uuid.nullable(),
};
type Purpose = z.output<z.ZodObject<typeof purpose>>;

/**
 * The field names must stay equal to the column aliases in `CHOICES`, since rows are read under
 * those names.
 */
interface Person {
  readonly userId: string;
  readonly displayName: string;
  readonly email: string;
}

/** Colleagues who can be chosen: everybody at work, and for an item that is shared everybody who lacks it. */
const CHOICES = `
SELECT member.user_id AS userId, profile.payload ->> '$.display_name' AS displayName, account.email
FROM records member
JOIN records profile ON profile.collection = 'profiles' AND profile.id = member.user_id
JOIN accounts account ON account.id = member.user_id
WHERE member.collection = 'organization_members' AND member.organization_id = :organizationId
  AND member.payload ->> '$.status' = 'active'
  AND (:purpose = 'member_assignment' OR member.user_id <> :member)
  AND (:purpose <> 'workflow_invite' OR NOT EXISTS (
    SELECT 1 FROM records joined WHERE joined.collection = 'workflow_members'
    AND joined.id = :contextId || ':' || member.user_id))`;

function choices(context: Context, input: Purpose) {
  const { store, sight } = context;
  const organizationId = input.target_organization_id;
  const { picker_purpose: reason, context_id: contextId } = input;
  assertMember(context, organizationId);
  // Giving work to somebody must come without an item, and the other two purposes must name one:
  // 'library_share' with null gives false !== true and is refused.
  if ((reason === 'member_assignment') !== (contextId === null))
    throw refuse.argument('invalid_people_context');
  if (contextId !== null) {
    const collection = reason === 'workflow_invite' ? 'workflows' : 'library_branches';
    if (!isVisible(store.database, sight, collection, contextId)) {
      throw refuse.notAllowed('people_context_not_visible');
    }
  }
  // An organization without an epoch counts as version 0, which the input schema also accepts
  // back.
  return {
    policyVersion: store.find('organizations', organizationId)?.managed_policy_epoch ?? 0,
    values: { member: sight.member, organizationId, purpose: reason, contextId },
  };
}

export const PEOPLE_PROCEDURES = {
  search_visible_organization_people: procedure(
    {
      ...purpose,
      search_query: z.string().max(120),
      cursor_user_id: uuid.nullable(),
      expected_policy_version: z.int().min(0).nullable(),
    },
    (context, input) => {
      const { policyVersion, values } = choices(context, input);
      const expected = input.expected_policy_version ?? policyVersion;
      // Who may see whom has changed since the first page.
      if (expected !== policyVersion) throw refuse.stale('people_policy_changed');
      // One row more than a page is fetched to learn whether another page follows. Ordering by
      // user id is what lets the cursor resume after the last person shown.
      const people = context.store.database.all<Person>(
        `${CHOICES} AND member.user_id > :after
         AND (instr(fold(displayName), :search) > 0 OR instr(fold(account.email), :search) > 0)
         ORDER BY member.user_id LIMIT ${PAGE + 1}`,
        { ...values, after: input.cursor_user_id ?? '', search: foldCase(input.search_query) },
      );
      // With 26 rows found, 25 are returned and the 25th id becomes the next cursor; with exactly
      // 25, the cursor is null.
      const items = people.slice(0, PAGE);
      return {
        items,
        nextUserId: people.length > PAGE ? (items.at(-1)?.userId ?? null) : null,
        policyVersion,
      };
    },
  ),

  resolve_visible_organization_people: procedure(
    { ...purpose, target_user_ids: z.array(uuid).max(200) },
    (context, input) => {
      const { policyVersion, values } = choices(context, input);
      // Identifiers that fail the conditions in `CHOICES` are missing from the answer rather than
      // refused, and the order is not fixed.
      const items = context.store.database.all<Person>(
        `${CHOICES} AND member.user_id IN (SELECT value FROM json_each(:userIds))`,
        { ...values, userIds: JSON.stringify(input.target_user_ids) },
      );
      return { items, nextUserId: null, policyVersion };
    },
  ),
};
