/*
 * Starts a backend for gateway tests and signs in a member whose organization is granted all
 * gateway models. The order matters: the policy can be published only once the control listener
 * runs and the sign-in has given the organization's id. Nothing here closes the backend, so that
 * is left to the caller.
 */
import { BackendControl } from '../../backend/control/listener.ts';
import { type Backend, type BackendOptions, startBackend } from '../../backend/main.ts';
import { Desktop } from '../../backend/testing/desktop.ts';
import { GATEWAY_MODELS } from '../models.ts';

export interface GatewayMember {
  readonly backend: Backend;
  readonly control: BackendControl;
  readonly desktop: Desktop;
  readonly organizationId: string;
  readonly userId: string;
  readonly capability: (kind?: string) => Promise<string>;
}

/** A backend of its own, and a seeded member who is signed in to it. */
export async function startGateway(options: BackendOptions = {}): Promise<GatewayMember> {
  // `control` comes after the caller's options, so they cannot switch off the listener that the
  // policy change needs.
  const backend = await startBackend({ ...options, control: true });
  if (!backend.control) throw new Error('The backend has no control listener.');
  const desktop = await Desktop.signedIn(backend, 'mara');
  const organizationId = await desktop.organizationId();
  const control = new BackendControl(backend.control);
  // The tests go over every route, of which members are offered one.
  const grants = { modelIds: GATEWAY_MODELS.map(({ id }) => id) };
  await control.change({ change: 'publish_policy', organizationId, grants });
  return {
    backend,
    control,
    desktop,
    organizationId,
    userId: (await desktop.call('GET', '/auth/v1/user')).body.id,
    // Requests a token on each call and keeps none, so a test can ask for several, also of
    // different kinds.
    capability: async (kind = 'llm') =>
      (await desktop.call('POST', '/functions/v1/gateway-capability', { kind, organizationId })).body.token,
  };
}
