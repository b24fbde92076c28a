import { normalizeCompanyWebsite } from '../../contracts/product/company-website.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import type { NewOrganizationInput } from '../../contracts/product-api/auth/inputs.ts';
import type { AuthCommandResult } from '../../contracts/product-api/auth/results.ts';
import { passwordCommandFailure, refused, succeeded } from './command-failure.ts';
import type { SessionCore } from './core.ts';
import { loadOrganizationAccess } from './organization-access.ts';
import { DesktopSessionControllerError, type SessionErrorCode } from './session-errors.ts';
import type { SharedValidation } from './shared-validation.ts';
import { restoreSession } from './validation.ts';

const ACCESS_FRESH_MS = 10_000;
const ACCESS_CHECK_TIMEOUT_MS = 2_000;

/**
 * Whether the member has joined an organization, or lost the selected one, since the session was confirmed; false when
 * that cannot be told quickly. Unlike a validation, it holds up no other call.
 */
export async function hasOtherAccess(core: SessionCore): Promise<boolean> {
  const { identity, organizations, validated, accessReadAt } = core.member;
  // What was read at a time to come is from before the computer's clock was set back.
  const isFresh = Math.abs(core.now() - accessReadAt) < ACCESS_FRESH_MS;
  if (!identity || !validated || isFresh) return false;
  core.update({ accessReadAt: core.now() });
  const signal = core.deadline(undefined, ACCESS_CHECK_TIMEOUT_MS);
  const access = await loadOrganizationAccess(core.options.organizations, identity, signal).catch(() => null);
  if (access === null) return false;
  const hasJoined = access.organizations.some(({ id }) => !organizations.some((known) => known.id === id));
  return hasJoined || !core.allowsSelection(access.organizations);
}

/** Enters an organization. The data of the one before is removed first; if that fails, nothing changes. */
export async function selectOrganization(
  core: SessionCore,
  organizationId: string,
): Promise<readonly SessionErrorCode[]> {
  const { identity, organizations, selectedOrganizationId, validated } = core.member;
  if (core.snapshot.validation) throw new DesktopSessionControllerError('cloud_unavailable');
  if (!core.isAuthenticated() || !identity || !validated) {
    throw new DesktopSessionControllerError('session_not_authenticated');
  }
  if (!organizations.some(({ id }) => id === organizationId)) {
    throw new DesktopSessionControllerError('organization_not_authorized');
  }
  if (organizationId === selectedOrganizationId) return [];
  if (selectedOrganizationId !== null) {
    const codes = await core.purges.organizationSwitch(identity.id, selectedOrganizationId);
    if (codes.length > 0) return codes;
  }
  await storeSelection(core, organizationId);
  return [];
}

/** Stores and publishes a selection, or none. */
export async function storeSelection(core: SessionCore, organizationId: string | null): Promise<void> {
  await core.save(organizationId);
  core.update({ selectedOrganizationId: organizationId, restoredPreference: null });
  core.publish('authenticated');
}

/** Founds an organization and enters it. */
export async function createOrganization(
  core: SessionCore,
  validation: SharedValidation,
  input: NewOrganizationInput,
): Promise<AuthCommandResult> {
  const { organizations } = core.options;
  const name = input.name.trim();
  const websiteDomain = normalizeCompanyWebsite(input.websiteDomain);
  if (
    websiteDomain === null ||
    name === '' ||
    !isUuid(input.idempotencyKey) ||
    !organizations.createOrganization
  ) {
    return refused('unavailable');
  }
  const organization = {
    name,
    websiteDomain,
    slug: organizationSlug(name, input.idempotencyKey),
    idempotencyKey: input.idempotencyKey,
  };
  try {
    const { errors } = await validation.request(core.deadline());
    const userId = core.member.identity?.id;
    const isStillSignedIn = () =>
      userId !== undefined && core.member.identity?.id === userId && core.isAuthenticated();
    if (errors.length > 0 || !isStillSignedIn()) return refused('unavailable');
    return await core.exclusive(async () => {
      if (!isStillSignedIn()) return refused('unavailable');
      const signal = core.deadline();
      const created = await core.withOwnToken(signal, async () =>
        organizations.createOrganization?.(organization, signal),
      );
      const codes = await restoreSession(core, core.deadline());
      if (!created || codes.length > 0 || !isStillSignedIn()) return refused('unavailable');
      return (await selectOrganization(core, created.id)).length === 0 ? succeeded : refused('unavailable');
    });
  } catch (error) {
    return refused(passwordCommandFailure(error));
  }
}

const MAX_SLUG_NAME_LENGTH = 48;

/** A readable address part, told apart from equal names by the key of the command. */
export function organizationSlug(name: string, idempotencyKey: string): string {
  const words = name
    .normalize('NFKD')
    .replace(/\p{Mark}/gu, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, MAX_SLUG_NAME_LENGTH)
    .replace(/-$/, '');
  return `${words || 'organization'}-${idempotencyKey.slice(0, 8)}`;
}
