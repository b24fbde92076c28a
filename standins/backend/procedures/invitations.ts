/*
 * Creates invitations to an organization and renews those still open. Both procedures demand that
 * the caller leads the organization, set the expiry afresh from the clock, and reply in the form
 * that asReply builds. Each address has at most one pending invitation per organization through
 * this code, so a second one is refused and the first is renewed instead.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { EmailSchema } from '../../../main/contracts/values/email.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { leadsOrganization } from '../library/branches.ts';
import { normalEmail } from '../sign-in/accounts.ts';
import type { OrganizationRole } from '../store/collections.ts';
import { type Context, procedure, uuid } from './procedure.ts';

/**
 * Fourteen days in milliseconds, 1,209,600,000, to match the clock's now.
 */
const LIFETIME = 14 * 24 * 60 * 60 * 1000;
/**
 * May be missing or null; both are stored as null.
 */
const text = z.string().max(160).nullish();
const lifetime = z.unknown().optional();

function assertMayInvite(context: Context, organizationId: string): void {
  if (!leadsOrganization(context, organizationId)) throw refuse.notAllowed();
}

/** An invitation is accepted with its own id, by the address that it names. */
const asReply = ({ id, expires_at }: { readonly id: string; readonly expires_at: string }) => [
  { invite_id: id, invite_token: id, expires_at },
];

export const INVITATION_PROCEDURES = {
  create_organization_invite: procedure(
    {
      target_organization_id: uuid,
      invite_email: EmailSchema,
      invite_role: z.enum(['administrator', 'member']),
      invite_department_label: text,
      invite_display_name: text,
      invite_job_title: text,
      invite_manager_user_id: uuid.nullish(),
      invite_policy_group_ids: z.array(uuid).max(128).nullish(),
      invite_team_label: text,
      lifetime,
    },
    (context, input) => {
      const { store, caller, clock } = context;
      assertMayInvite(context, input.target_organization_id);
      // Normalized before the search and the save, so that two spellings with the same normal form
      // count as one address.
      const email = normalEmail(input.invite_email);
      const open = { organization_id: input.target_organization_id, email, status: 'pending' };
      // The status alone decides. An invitation whose date has passed but is still pending blocks
      // a new one too, and resending gives it a new date.
      if (store.list('organization_invites', open).length > 0) throw refuse.exists('invitation_exists');
      return asReply(
        store.save('organization_invites', {
          id: randomUUID(),
          organization_id: input.target_organization_id,
          email,
          role: input.invite_role as OrganizationRole,
          display_name: input.invite_display_name ?? null,
          invited_by: caller.id,
          expires_at: timestamp(clock.now() + LIFETIME),
          delivery_status: 'pending',
          department_label: input.invite_department_label ?? null,
          job_title: input.invite_job_title ?? null,
          manager_user_id: input.invite_manager_user_id ?? null,
          policy_group_ids: input.invite_policy_group_ids ?? [],
          team_label: input.invite_team_label ?? null,
        }),
      );
    },
  ),

  resend_organization_invite: procedure({ target_invite_id: uuid, lifetime }, (context, input) => {
    const { store, clock } = context;
    const invitation = store.find('organization_invites', input.target_invite_id);
    // A missing invitation and one no longer pending get the same answer.
    if (invitation?.status !== 'pending') throw refuse.notFound('invitation_not_found');
    // The organization comes from the invitation found, not from the caller, so this check can't
    // come earlier.
    assertMayInvite(context, invitation.organization_id);
    // The row keeps its id, and the id is the token, so a token handed out earlier goes on working
    // with the new date.
    return asReply(
      store.save('organization_invites', {
        id: invitation.id,
        expires_at: timestamp(clock.now() + LIFETIME),
      }),
    );
  }),
};
