import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import { isSameId } from '../active-access.ts';
import { mapErrors, refusal, type ApplicationErrorCode } from './failures.ts';
import type { ApplicationServices } from './options.ts';

type WithLocalData = Pick<ApplicationServices, 'localData'>;

export function openAccess({ localData: { access } }: WithLocalData, organizationId: string): DeviceAccess {
  if (access === null) throw refusal('not_ready');
  if (!isSameId(access.scope.organizationId, organizationId)) throw refusal('not_authorized');
  return access;
}

/** The access that an operation began with. */
export interface Fence extends DeviceAccess {
  /** Throws when another account or organization has been opened since. */
  readonly check: () => void;
  /** Waits for a step, then checks. */
  readonly after: <Value>(step: Promise<Value>) => Promise<Value>;
}

export function fence(
  services: WithLocalData,
  organizationId: string,
  whenChanged: ApplicationErrorCode,
): Fence {
  const access = openAccess(services, organizationId);
  const check = () => {
    if (services.localData.access !== access) throw refusal(whenChanged);
  };
  return {
    scope: access.scope,
    deviceState: access.deviceState,
    check,
    after: (step) => step.finally(check),
  };
}

export function readBinding({ bindings }: ApplicationServices, sessionId: string) {
  return mapErrors(() => bindings.get(sessionId));
}

/** The chat, which must be one of the open organization. */
export async function ownBinding(
  services: ApplicationServices,
  guard: Fence,
  sessionId: string,
): Promise<HarnessSessionBinding> {
  const binding = await guard.after(readBinding(services, sessionId));
  if (binding && isSameId(binding.organizationId, guard.scope.organizationId)) return binding;
  throw refusal('not_authorized');
}
