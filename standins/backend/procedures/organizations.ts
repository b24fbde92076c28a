/*
 * Creates organizations and brings people into them, by founding one or by accepting an
 * invitation. Both ways end in admitMember, which writes the rows that a membership needs, so a
 * member should not be added by saving a membership alone. The exported functions take a store or
 * a small part of the context, and the procedures at the end call them for the signed-in caller.
 * Invitations are matched by address and by time, and accepting one twice gives the same
 * membership.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import type { Account } from '../sign-in/accounts.ts';
import type { OrganizationRole, RowOf } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';
import { type Context, assertMember, command, procedure, uuid } from './procedure.ts';

/**
 * Caps how many open invitations are returned for one address.
 */
const MAX_INVITATIONS = 100;

type Members = Pick<Context, 'store' | 'clock'>;

/** Makes somebody a member, with the Private project and the policy record that every member has. */
export function admitMember(store: RowStore, organizationId: string, userId: string, role: OrganizationRole) {
  // Nothing here looks for an existing membership, so callers must do that first; a second call
  // would add another Private project and another policy record.
  const member = store.save('organization_members', {
    organization_id: organizationId,
    user_id: userId,
    role,
    status: 'active',
  });
  const project = store.save('projects', {
    id: randomUUID(),
    organization_id: organizationId,
    name: 'Private',
    kind: 'private',
    created_by: userId,
  });
  // The project was just given its id, which this row needs, so the project is saved first.
  store.save('project_members', {
    organization_id: organizationId,
    project_id: project.id,
    user_id: userId,
    role: 'manager',
  });
  // Saved without any changed grants, so the member starts on the policy defaults.
  store.save('managed_configurations', {
    id: randomUUID(),
    organization_id: organizationId,
    user_id: userId,
  });
  return member;
}

interface NewOrganization {
  readonly name: string;
  readonly slug: string;
  readonly websiteDomain: string | null;
}

export function createOrganization(
  { store }: Members,
  owner: Account,
  { name, slug, websiteDomain }: NewOrganization,
): RowOf<'organizations'> {
  // Slugs are unique across all organizations, and a taken one is refused before anything is
  // written.
  if (store.list('organizations', { slug }).length > 0) throw refuse.exists('organization_slug_taken');
  const organization = store.save('organizations', {
    id: randomUUID(),
    name,
    slug,
    website_domain: websiteDomain,
    creator_email_domain: owner.email.split('@')[1] ?? null,
  });
  // The founder is admitted like anybody else, only with the role of owner.
  admitMember(store, organization.id, owner.id, 'owner');
  return organization;
}

/** The organizations somebody can open now, by name. */
export function organizationsOf(store: RowStore, userId: string) {
  return store
    .list('organization_members', { user_id: userId, status: 'active' })
    .flatMap(({ organization_id: id, role }) => {
      // An active membership is not enough: the organization itself must exist and be active, or
      // it is left out.
      const organization = store.find('organizations', id);
      return organization?.status === 'active' ? [{ id, name: organization.name, role }] : [];
    })
    .toSorted((left, right) => left.name.localeCompare(right.name, 'en'));
}

/** The open invitations to an address. */
export function invitationsOf({ store, clock }: Members, email: string): RowOf<'organization_invites'>[] {
  // Dates are compared as text, so this relies on timestamp writing them in a form that sorts by
  // time. An invitation that expires at this very moment no longer counts as open.
  const now = timestamp(clock.now());
  return store
    .list('organization_invites', { email, status: 'pending' })
    .filter(({ expires_at: expiresAt }) => expiresAt > now)
    .slice(0, MAX_INVITATIONS);
}

/** Accepts an invitation, which only the invited address can do. */
export function joinOrganization(members: Members, account: Account, invitationId: string) {
  const { store, clock } = members;
  const invitation = store.find('organization_invites', invitationId);
  // An unknown id and an invitation for another address get the same refusal, so the caller can't
  // learn that the invitation exists.
  if (!invitation || invitation.email !== account.email) throw refuse.notFound('invitation_not_found');
  const member = store.find('organization_members', `${invitation.organization_id}:${account.id}`);
  // Accepting again returns the membership and writes nothing. This must come before the next
  // check, which finds pending invitations only and would refuse an accepted one.
  if (invitation.status === 'accepted' && member) return member;
  if (!invitationsOf(members, account.email).some(({ id }) => id === invitation.id)) {
    throw refuse.state('invitation_expired');
  }
  const now = timestamp(clock.now());
  store.save('organization_invites', {
    id: invitation.id,
    status: 'accepted',
    accepted_at: now,
    completed_at: now,
  });
  // Somebody who is already a member keeps the present row and role; the invitation's role counts
  // for newcomers only.
  return member ?? admitMember(store, invitation.organization_id, account.id, invitation.role);
}

/**
 * Trimmed first, so a name of spaces alone is refused.
 */
const name = z.string().trim().min(1).max(160);

export const ORGANIZATION_PROCEDURES = {
  list_my_organization_invitations: procedure({}, (context) =>
    invitationsOf(context, context.caller.email).map((invitation) => {
      // The inviting organization may not be found, and the reply then falls back on a general
      // name and nulls.
      const organization = context.store.find('organizations', invitation.organization_id);
      return {
        id: invitation.id,
        organizationName: organization?.name ?? 'Organization',
        websiteDomain: organization?.website_domain ?? null,
        creatorEmailDomain: organization?.creator_email_domain ?? null,
      };
    }),
  ),

  record_invitation_desktop_login: procedure({}, ({ store, caller, clock }) => {
    for (const invitation of store.list('organization_invites', {
      email: caller.email,
      status: 'accepted',
    })) {
      // Keeps the time of the first login, so later ones change nothing.
      if (invitation.onboarding_finished_at !== null) continue;
      store.save('organization_invites', {
        id: invitation.id,
        onboarding_finished_at: timestamp(clock.now()),
      });
    }
  }),

  load_organization_profiles: procedure(
    { target_organization_id: uuid, target_user_ids: z.array(uuid).min(1).max(200) },
    (context, { target_organization_id: organizationId, target_user_ids: userIds }) => {
      const { store } = context;
      assertMember(context, organizationId);
      // The reply follows the order of the ids asked for. Those without a profile or a membership
      // here are left out without an error, so it can be shorter than the request.
      return userIds.flatMap((userId) => {
        const profile = store.find('profiles', userId);
        if (!profile || !store.find('organization_members', `${organizationId}:${userId}`)) return [];
        return [{ user_id: userId, display_name: profile.display_name }];
      });
    },
  ),

  create_organization: command(
    'command_idempotency_key',
    {
      command_idempotency_key: uuid,
      organization_name: name,
      organization_slug: z
        .string()
        .regex(/^[a-z0-9]+(-[a-z0-9]+)*$/)
        .max(64),
      organization_website_domain: z.string().max(253).nullish(),
    },
    (context, input) =>
      createOrganization(context, context.caller, {
        name: input.organization_name,
        slug: input.organization_slug,
        websiteDomain: input.organization_website_domain ?? null,
      }),
  ),

  accept_organization_invite: procedure({ invite_token: uuid }, (context, { invite_token: invitationId }) =>
    joinOrganization(context, context.caller, invitationId),
  ),
};
