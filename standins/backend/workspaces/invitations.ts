/*
 * Lets confirmed members of a shared workspace invite colleagues, and lets the recipients answer.
 * Accepting or declining ends a pending invitation; `found` and `not_found` record how the search
 * for the folder went and leave it pending. A recipient must be confirmed in the workspace before
 * accepting. Each answer raises the revision, and the next answer has to name the new one.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { OpaqueIdSchema } from '../../../main/contracts/values/text-forms.ts';
import { compareCodeUnits, includesFolded } from '../../../main/contracts/values/text.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { assertMember, command, procedure, uuid } from '../procedures/procedure.ts';
import { assertColleague, revision } from '../procedures/task-definition.ts';
import { nameOf } from '../projects/people.ts';
import { confirmedMembers, keysOf, OF_WORKSPACE, organization, target } from './access.ts';

/** One more than a page, so that the caller sees whether another follows. */
const MAX_RECIPIENTS = 51;

/**
 * The columns this code reads. The statements select whole rows, so the list also passes on
 * columns that are not named here.
 */
interface Invitation {
  readonly organization_id: string;
  readonly workspace_id: string;
  readonly sender_id: string;
  readonly recipient_id: string;
  readonly state: string;
  readonly revision: number;
}

/**
 * What each decision writes. A null discovery keeps the stored one: an invitation answered with
 * `not_found` and then declined ends as declined, still with `not_found`.
 */
const OUTCOMES = {
  accept: { state: 'accepted', discovery: 'found' },
  decline: { state: 'declined', discovery: null },
  found: { state: 'pending', discovery: 'found' },
  not_found: { state: 'pending', discovery: 'not_found' },
} as const;

export const WORKSPACE_INVITATION_PROCEDURES = {
  workspace_invitation_recipients: procedure(
    { ...organization, after_user_id: uuid.nullable(), search_text: z.string().max(120) },
    (context, { target_organization_id: organizationId, after_user_id: after, search_text: search }) => {
      assertMember(context, organizationId);
      // Paging rests on filtering and sorting by the same id order; sorting by label would skip or
      // repeat people. If 51 come back, the caller shows 50 and sends the 50th id, and the 51st
      // person opens the next page. The caller is left out of the list.
      return context.store
        .list('organization_members', { organization_id: organizationId, status: 'active' })
        .map(({ user_id: id }) => ({ id, label: nameOf(context, id) }))
        .filter(
          ({ id, label }) => id !== context.caller.id && id > (after ?? '') && includesFolded(label, search),
        )
        .toSorted((left, right) => compareCodeUnits(left.id, right.id))
        .slice(0, MAX_RECIPIENTS);
    },
  ),

  invite_workspace: command(
    'request_key',
    {
      ...target,
      workspace_label: z.string().min(1).max(240),
      recipient_ids: z.array(uuid).min(1).max(50),
      request_key: OpaqueIdSchema,
    },
    (context, input) => {
      const keys = keysOf(context, input);
      // Belonging to the organization is not enough to invite; the sender must have confirmed this
      // workspace.
      if (!confirmedMembers(context, input).includes(keys.userId))
        throw refuse.notAllowed('workspace_member_required');
      for (const recipientId of input.recipient_ids) {
        assertColleague(context, keys.organizationId, recipientId);
        // Inserts nothing while the recipient has a pending invitation to this workspace, whoever
        // sent it. That also covers an id listed twice in one call. An accepted or declined
        // invitation does not stand in the way of a new one.
        context.store.database.run(
          `INSERT INTO workspace_invitations (id, organization_id, workspace_id, sender_id, recipient_id, label, created_at, updated_at)
           SELECT :id, :organizationId, :workspaceId, :userId, :recipientId, :label, :at, :at WHERE NOT EXISTS
             (SELECT 1 FROM workspace_invitations WHERE ${OF_WORKSPACE} AND recipient_id = :recipientId AND state = 'pending')`,
          {
            ...keys,
            id: randomUUID(),
            recipientId,
            label: input.workspace_label,
            at: timestamp(context.clock.now()),
          },
        );
      }
      return null;
    },
  ),

  list_workspace_invitations: procedure(
    organization,
    (context, { target_organization_id: organizationId }) => {
      assertMember(context, organizationId);
      // Covers invitations sent and received, newest first, up to 500. The organization id is
      // taken off each row, as the caller has just named it.
      return context.store.database
        .all<Invitation>(
          `SELECT * FROM workspace_invitations WHERE organization_id = :organizationId AND :userId IN (sender_id, recipient_id)
         ORDER BY created_at DESC LIMIT 500`,
          { organizationId, userId: context.caller.id },
        )
        .map(({ organization_id: _organization, ...invitation }) => ({
          ...invitation,
          sender_name: nameOf(context, invitation.sender_id),
          recipient_name: nameOf(context, invitation.recipient_id),
        }));
    },
  ),

  resolve_workspace_invitation: procedure(
    {
      target_invitation_id: uuid,
      expected_revision: revision,
      decision: z.enum(['accept', 'decline', 'found', 'not_found']),
      reason: z.enum(['missing', 'permission_denied', 'unavailable', 'invalid_marker']).nullable(),
    },
    (context, { target_invitation_id: id, expected_revision: expected, decision, reason }) => {
      const { store, caller, clock } = context;
      const invitation = store.database.get<Invitation>(
        'SELECT * FROM workspace_invitations WHERE id = :id',
        { id },
      );
      // An unknown id and an invitation to someone else get the same answer, so the caller cannot
      // tell them apart.
      if (invitation?.recipient_id !== caller.id) throw refuse.notFound('invitation_not_found');
      // Needed for every decision, not just for accepting: through `keysOf` it also asserts that
      // the caller is a member of the invitation's organization.
      const members = confirmedMembers(context, {
        target_organization_id: invitation.organization_id,
        target_workspace_id: invitation.workspace_id,
      });
      // Checked before the state, so an answer repeated with its old revision is reported as stale
      // rather than as no longer pending.
      if (invitation.revision !== expected) throw refuse.stale();
      if (invitation.state !== 'pending') throw refuse.state('invitation_not_pending');
      if (decision === 'accept' && !members.includes(caller.id))
        throw refuse.state('workspace_not_confirmed');
      // The reason is overwritten each time, so a null clears an earlier failure, whereas a null
      // discovery leaves the column as it was. An answer to revision 3 leaves the row at 4.
      store.database.run(
        `UPDATE workspace_invitations SET state = :state, discovery = coalesce(:discovery, discovery),
           failure_reason = :reason, revision = revision + 1, updated_at = :at WHERE id = :id`,
        { ...OUTCOMES[decision], id, reason, at: timestamp(clock.now()) },
      );
    },
  ),
};
