/*
 * Opens the local data of one organization for an operation and ties the operation to the access
 * it began with. `fence` builds on `openAccess` and adds the guard, and `ownBinding` reads a chat
 * through that guard, so a change of access during the read is refused with the code the caller
 * chose.
 */
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import { guardAccess, type MemberGuard } from '../../local-data/member-guard.ts';
import { isSameId } from '../active-access.ts';
import { mapErrors, refusal, type ApplicationErrorCode } from './failures.ts';
import type { ApplicationServices } from './options.ts';

type WithLocalData = Pick<ApplicationServices, 'localData'>;

/**
 * The null test comes first because without an open access there is no organization to compare
 * with.
 */
export function openAccess({ localData: { access } }: WithLocalData, organizationId: string): DeviceAccess {
  if (access === null) throw refusal('not_ready');
  if (!isSameId(access.scope.organizationId, organizationId)) throw refusal('not_authorized');
  return access;
}

/** The access that an operation began with, and the guard that it is still the open one. */
export interface Fence extends DeviceAccess, Pick<MemberGuard, 'check' | 'after'> {}

/**
 * `whenChanged` is the refusal given once the access is no longer the open one; it does not affect
 * the refusals of `openAccess`.
 */
export function fence(
  services: WithLocalData,
  organizationId: string,
  whenChanged: ApplicationErrorCode,
): Fence {
  const access = openAccess(services, organizationId);
  const { check, after } = guardAccess(services.localData, access, () => refusal(whenChanged));
  return { scope: access.scope, deviceState: access.deviceState, check, after };
}

/**
 * Does not compare organizations; `ownBinding` adds that test.
 */
export function readBinding({ bindings }: ApplicationServices, sessionId: string) {
  return mapErrors(() => bindings.get(sessionId));
}

/** The chat, which must be one of the open organization. */
export async function ownBinding(
  services: ApplicationServices,
  guard: Fence,
  sessionId: string,
): Promise<HarnessSessionBinding> {
  // An unknown chat and one of another organization get the same refusal, so the caller can't tell
  // which it was.
  const binding = await guard.after(readBinding(services, sessionId));
  if (binding && isSameId(binding.organizationId, guard.scope.organizationId)) return binding;
  throw refusal('not_authorized');
}
