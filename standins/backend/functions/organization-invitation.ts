/*
 * Mails an invitation and then marks its row as sent. The invitation is looked up before the
 * caller's rights, because the row names the organization in which the caller must lead.
 */
import { z } from 'zod';
import { type Clock, timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { leadsOrganization } from '../library/branches.ts';
import { Mailbox } from '../sign-in/mailbox.ts';
import type { RowStore } from '../store/rows.ts';

const request = z.object({ inviteId: z.uuid(), inviteToken: z.string().min(1) });

/** Sends the letter of an invitation, for those who may invite. */
export function deliverInvitation(store: RowStore, clock: Clock, member: string, input: unknown): object {
  const { data } = request.safeParse(input);
  // Malformed input leaves this undefined, so it gets the same answer as an unknown invitation.
  const invitation = data && store.find('organization_invites', data.inviteId);
  // An invitation is accepted with its own id.
  if (!invitation || data.inviteToken !== invitation.id) throw refuse.notFound('invitation_not_found');
  const caller = { id: member };
  if (!leadsOrganization({ store, caller }, invitation.organization_id)) throw refuse.notAllowed();
  const organization = store.find('organizations', invitation.organization_id)?.name ?? 'an organization';
  new Mailbox(store.database, clock).send(
    invitation.email,
    `You are invited to ${organization}`,
    `Open Ostrel and sign in as ${invitation.email} to join ${organization}.`,
  );
  // One reading of the clock serves both columns, so they are equal.
  const now = timestamp(clock.now());
  // This follows the sending, so an error thrown there leaves the row unmarked.
  store.save('organization_invites', {
    id: invitation.id,
    delivery_status: 'sent',
    delivery_attempted_at: now,
    email_sent_at: now,
  });
  return { deliveryStatus: 'sent', expiresAt: invitation.expires_at };
}
