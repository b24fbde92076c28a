/*
 * Lists, creates, resends and opens invitations, and fetches the codes that activate them.
 * Creating and resending take two steps: a database procedure returns the id, token and expiry,
 * then an edge function delivers the invitation. The first step may fail the call; the second just
 * determines the delivery status that is reported. Replies from the procedures are checked against
 * schemas or read field by field before they reach a caller.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { EmailSchema } from '../../contracts/values/email.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import { mapInvite, type InviteRecord } from '../mappers/organization.ts';
import { INVITE_COLUMNS } from '../shared/columns.ts';
import { readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { asRows } from '../shared/replies.ts';
import { asText, asTimestamp, invalidRow } from '../shared/row-values.ts';
import { edgeCall, type RepositoryTransport } from '../shared/transport.ts';
import { equals } from '../shared/reads.ts';

export interface NewInvite {
  readonly organizationId: string;
  readonly email: string;
  readonly role: string;
  readonly departmentLabel?: string | null;
  readonly displayName?: string | null;
  readonly jobTitle?: string | null;
  readonly managerUserId?: string | null;
  readonly teamLabel?: string | null;
  readonly policyGroupIds?: readonly string[];
  /**
   * Typed as unknown because it is passed through to the procedure without a check here.
   */
  readonly lifetime?: unknown;
}

/**
 * What the edge function has to answer. A status outside these three fails the parse and is
 * reported as `unconfirmed`.
 */
const DeliveryReplySchema = z.object({
  deliveryStatus: z.enum(['sent', 'failed', 'unconfirmed']),
  expiresAt: OffsetDateTimeSchema,
});

export interface InviteDelivery {
  readonly inviteId: string;
  /**
   * Returned whatever the delivery status is, so the caller still holds the token when the
   * delivery did not succeed.
   */
  readonly inviteToken: string;
  readonly expiresAt: string;
  readonly deliveryStatus: z.infer<typeof DeliveryReplySchema>['deliveryStatus'];
}

/**
 * Being rate limited is an ordinary result here, not an exception: callers must look for `error`
 * before they read `code`. A code is either 6 characters from A-Z and 0-9 or 16 uppercase
 * hexadecimal digits, so `AB12CD` passes and `ab12cd` does not. Both forms carry `resendAt`.
 */
const ActivationCodeSchema = z.union([
  z.object({
    code: z.string().regex(/^(?:[A-Z0-9]{6}|[0-9A-F]{16})$/),
    expiresAt: OffsetDateTimeSchema,
    resendAt: OffsetDateTimeSchema,
  }),
  z.object({ error: z.literal('rate_limited'), resendAt: OffsetDateTimeSchema }),
]);
export type ActivationCode = z.infer<typeof ActivationCodeSchema>;

/**
 * The status decides which fields exist. An invalid, expired or revoked invitation tells nothing
 * about the organization or the invitee; those details come with `pending` and `accepted` alone,
 * so check the status first.
 */
const InvitationViewSchema = z.discriminatedUnion('status', [
  z.object({ status: z.enum(['invalid', 'expired', 'revoked']), expiresAt: z.string().optional() }),
  z.object({
    status: z.enum(['pending', 'accepted']),
    inviteId: UuidSchema,
    organizationId: UuidSchema,
    organizationName: z.string(),
    email: EmailSchema,
    displayName: z.string().nullable(),
    expiresAt: z.string(),
    accountReady: z.boolean(),
    needsPassword: z.boolean().optional(),
    accountExists: z.boolean().optional(),
  }),
]);
export type InvitationView = z.infer<typeof InvitationViewSchema>;

export function listInvites(
  transport: CloudTransport,
  organizationId: string,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<InviteRecord>> {
  return readPage(
    transport,
    {
      table: 'organization_invites',
      columns: INVITE_COLUMNS,
      filters: [equals('organization_id', organizationId)],
      orderColumn: 'created_at',
      map: mapInvite,
    },
    page,
    signal,
  );
}

export async function createInvite(
  transport: RepositoryTransport,
  input: NewInvite,
  signal?: AbortSignal,
): Promise<InviteDelivery> {
  // What the caller leaves out is absent from the call too: the transport drops keys without a value.
  const reply = await transport.rpc(
    'create_organization_invite',
    {
      invite_email: input.email,
      invite_role: input.role,
      invite_department_label: input.departmentLabel,
      invite_display_name: input.displayName,
      invite_job_title: input.jobTitle,
      invite_manager_user_id: input.managerUserId,
      invite_policy_group_ids: input.policyGroupIds,
      invite_team_label: input.teamLabel,
      target_organization_id: input.organizationId,
      lifetime: input.lifetime,
    },
    signal,
  );
  // Uses the first row of the reply. With an empty reply `invalidRow` throws before a delivery is
  // attempted, as there would be no token to deliver.
  return deliverInvite(
    transport,
    asRows(reply)[0] ?? invalidRow('Invite command returned no result.'),
    signal,
  );
}

export async function resendInvite(
  transport: RepositoryTransport,
  inviteId: string,
  lifetime?: unknown,
  signal?: AbortSignal,
): Promise<InviteDelivery> {
  // Unlike creation, this names an existing invitation by id. The id and token that are delivered
  // are those in the reply, not ones the caller held before.
  const reply = await transport.rpc(
    'resend_organization_invite',
    { target_invite_id: inviteId, lifetime },
    signal,
  );
  return deliverInvite(
    transport,
    asRows(reply)[0] ?? invalidRow('Invite resend returned no result.'),
    signal,
  );
}

/** The invitation exists by now, so a delivery that fails in any way is only an unconfirmed one. */
async function deliverInvite(
  transport: RepositoryTransport,
  row: PlainRecord,
  signal?: AbortSignal,
): Promise<InviteDelivery> {
  // Read outside the try on purpose: a row without an id or token is a broken reply and must
  // throw, not pass as an unconfirmed delivery.
  const invitation = {
    inviteId: asText(row['invite_id'], 'invite_id'),
    inviteToken: asText(row['invite_token'], 'invite_token'),
  };
  // Converted before the delivery starts, so the catch below has an expiry to return and a
  // malformed one is found before anything is sent out.
  const expiresAt = asTimestamp(row['expires_at']);
  try {
    const reply = DeliveryReplySchema.parse(
      await edgeCall(transport, 'deliverInvitation')(invitation, signal),
    );
    // On success the expiry comes from the delivery's reply and replaces the one in the row.
    return { ...invitation, deliveryStatus: reply.deliveryStatus, expiresAt: asTimestamp(reply.expiresAt) };
  } catch {
    // Reached when the edge call rejects or its reply does not fit the schema. The invitation may
    // or may not have arrived, hence `unconfirmed` and not `failed`, which is left for the edge
    // function to report.
    return { ...invitation, deliveryStatus: 'unconfirmed', expiresAt };
  }
}

export async function invitationActivationCode(
  transport: CloudTransport,
  inviteId: string,
  regenerate = false,
  signal?: AbortSignal,
): Promise<ActivationCode> {
  // With `regenerate` false, the default, the caller asks for the code without requesting a new
  // one.
  const input = { target_invite_id: inviteId, regenerate };
  return ActivationCodeSchema.parse(await transport.rpc('manage_invitation_activation_code', input, signal));
}

export async function openInvitation(
  transport: CloudTransport,
  inviteToken: string,
  signal?: AbortSignal,
): Promise<InvitationView> {
  return InvitationViewSchema.parse(
    await transport.rpc('open_organization_invitation', { invite_token: inviteToken }, signal),
  );
}
