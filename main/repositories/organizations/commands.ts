/*
 * Sends the commands that change profiles, organizations and invitations, one remote procedure per
 * function. The inputs are renamed from camel case to the parameter names of the procedure and are
 * not validated on this side. Where the caller needs the new state, the reply is reduced to one
 * row and mapped to a record; otherwise the function resolves to nothing and success is the
 * absence of an error.
 */
import type { CloudTransport } from '../../cloud/transport.ts';
import {
  mapMembership,
  mapOrganization,
  mapProfile,
  type MembershipRecord,
  type OrganizationRecord,
  type ProfileRecord,
} from '../mappers/organization.ts';
import { asRow } from '../shared/replies.ts';

export interface ProfileChange {
  /**
   * The revision that the caller takes the profile to be at, sent along so that the procedure can
   * compare it with the stored one.
   */
  readonly expectedRevision: number;
  readonly avatarPath: string | null;
  readonly displayName: string;
}

export interface NewOrganization {
  /**
   * Made by the caller, not here. A retry of the same creation has to pass the same key again,
   * since a new key makes it look like a separate request.
   */
  readonly idempotencyKey: string;
  readonly name: string;
  readonly slug: string;
  /**
   * When left out, the value is undefined and the transport drops the key from the call.
   */
  readonly websiteDomain?: string;
}

export interface OrganizationChange {
  readonly organizationId: string;
  readonly expectedRevision: number;
  readonly name: string;
  readonly slug: string;
}

export async function updateProfile(
  transport: CloudTransport,
  input: ProfileChange,
  signal?: AbortSignal,
): Promise<ProfileRecord> {
  // Both fields go out on each update, so a caller who changes just the name must pass the present
  // avatar path too; null is sent as null.
  const change = {
    expected_revision: input.expectedRevision,
    profile_avatar_path: input.avatarPath,
    profile_display_name: input.displayName,
  };
  return mapProfile(asRow(await transport.rpc('update_profile', change, signal)));
}

export async function createOrganization(
  transport: CloudTransport,
  input: NewOrganization,
  signal?: AbortSignal,
): Promise<OrganizationRecord> {
  const organization = {
    command_idempotency_key: input.idempotencyKey,
    organization_name: input.name,
    organization_slug: input.slug,
    organization_website_domain: input.websiteDomain,
  };
  return mapOrganization(asRow(await transport.rpc('create_organization', organization, signal)));
}

export async function updateOrganization(
  transport: CloudTransport,
  input: OrganizationChange,
  signal?: AbortSignal,
): Promise<OrganizationRecord> {
  // The organization to change is named by `target_organization_id`, and its name and slug are
  // sent together even if one of them stays the same.
  const change = {
    expected_revision: input.expectedRevision,
    organization_name: input.name,
    organization_slug: input.slug,
    target_organization_id: input.organizationId,
  };
  return mapOrganization(asRow(await transport.rpc('update_organization', change, signal)));
}

export async function completeInvitationAccount(
  transport: CloudTransport,
  inviteToken: string,
  displayName: string,
  expectedProfileRevision: number,
  signal?: AbortSignal,
): Promise<void> {
  // The revision here belongs to the profile, not to the invitation, although the token is what
  // identifies the invitation.
  const account = {
    invite_token: inviteToken,
    display_name: displayName,
    expected_profile_revision: expectedProfileRevision,
  };
  await transport.rpc('complete_invitation_account', account, signal);
}

export async function recordInvitationDownload(
  transport: CloudTransport,
  organizationId: string,
  signal?: AbortSignal,
): Promise<void> {
  const input = { target_organization_id: organizationId };
  await transport.rpc('record_invitation_download', input, signal);
}

export async function recordInvitationDesktopLogin(
  transport: CloudTransport,
  signal?: AbortSignal,
): Promise<void> {
  // Takes no arguments, so the call itself says nothing about which invitation or organization is
  // meant.
  await transport.rpc('record_invitation_desktop_login', {}, signal);
}

export async function revokeInvite(
  transport: CloudTransport,
  inviteId: string,
  signal?: AbortSignal,
): Promise<void> {
  await transport.rpc('revoke_organization_invite', { target_invite_id: inviteId }, signal);
}

export async function acceptInvite(
  transport: CloudTransport,
  inviteToken: string,
  signal?: AbortSignal,
): Promise<MembershipRecord> {
  const input = { invite_token: inviteToken };
  // The reply is the membership that results, so the caller can show the new organization without
  // reading the memberships again.
  return mapMembership(asRow(await transport.rpc('accept_organization_invite', input, signal)));
}
