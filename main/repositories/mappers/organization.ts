/*
 * Turns rows for profiles, organizations, memberships and invitations into typed records. The
 * first three are plain rowMapper tables whose types follow from their readers. An invitation
 * takes a second step: mapInvite runs the column table and then adds the moment of revocation,
 * which it derives from other columns.
 */
import { nullable, nullish } from '../../contracts/values/field-kit.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { column, rowMapper } from '../shared/row-mapper.ts';
import {
  asNumber,
  asOptionalTimestamp,
  asRevision,
  asText,
  asTextList,
  asTextOrNull,
  asTimestamp,
} from '../shared/row-values.ts';

/**
 * Accepts a milestone column that is null or that the row does not have, so an invitation without
 * these columns can still be read.
 */
const sinceMilestones = nullish(asTimestamp);

export type ProfileRecord = ReturnType<typeof mapProfile>;
export const mapProfile = rowMapper({
  avatarPath: asTextOrNull,
  createdAt: asTimestamp,
  displayName: asText,
  revision: asRevision,
  updatedAt: asTimestamp,
  userId: asText,
});

export type OrganizationRecord = ReturnType<typeof mapOrganization>;
export const mapOrganization = rowMapper({
  capabilityRevocationEpoch: asNumber,
  createdAt: asTimestamp,
  creatorEmailDomain: nullish(asText),
  websiteDomain: nullish(asText),
  id: asText,
  name: asText,
  policyEpoch: column('managed_policy_epoch', asNumber),
  revision: asRevision,
  slug: asText,
  status: asText,
  updatedAt: asTimestamp,
});

export type MembershipRecord = ReturnType<typeof mapMembership>;
/**
 * The onboarding value is read from onboarded_at as text or null, not through the timestamp reader
 * that createdAt and updatedAt use.
 */
export const mapMembership = rowMapper({
  capabilityRevocationEpoch: asNumber,
  createdAt: asTimestamp,
  departmentLabel: asTextOrNull,
  jobTitle: asTextOrNull,
  managerUserId: asTextOrNull,
  onboardedOn: column('onboarded_at', asTextOrNull),
  organizationId: asText,
  revision: asRevision,
  role: asText,
  status: asText,
  teamLabel: asTextOrNull,
  updatedAt: asTimestamp,
  userId: asText,
});

/**
 * A null policyGroupIds stays null and is not turned into an empty list, so callers can tell the
 * two apart.
 */
const mapInviteColumns = rowMapper({
  deliveryStatus: asTextOrNull,
  deliveryAttemptedAt: sinceMilestones,
  emailSentAt: sinceMilestones,
  openedAt: sinceMilestones,
  accountCreatedAt: sinceMilestones,
  onboardingFinishedAt: sinceMilestones,
  downloadStartedAt: sinceMilestones,
  completedAt: sinceMilestones,
  acceptedAt: asOptionalTimestamp,
  createdAt: asTimestamp,
  departmentLabel: asTextOrNull,
  displayName: asTextOrNull,
  email: asText,
  expiresAt: asTimestamp,
  id: asText,
  invitedBy: asTextOrNull,
  jobTitle: asTextOrNull,
  managerUserId: asTextOrNull,
  organizationId: asText,
  policyGroupIds: nullable(asTextList),
  role: asText,
  status: asText,
  teamLabel: asTextOrNull,
});

export type InviteRecord = ReturnType<typeof mapInvite>;
/**
 * Needs updated_at in the row besides the columns of the table above, but reads it only for a
 * revoked invitation; with another status revokedAt is null.
 */
export function mapInvite(row: PlainRecord) {
  const invite = mapInviteColumns(row);
  // Nothing changes an invitation after its withdrawal, so its last change is that moment.
  return { ...invite, revokedAt: invite.status === 'revoked' ? asTimestamp(row['updated_at']) : null };
}
