import {
  BLOCKED_CLASSES,
  classifyAddress,
  classifyHost,
  type HostClass,
} from '../../../contracts/links/destinations.ts';

export class LocalConnectorNetworkError extends Error {
  override readonly name = 'LocalConnectorNetworkError';
  /** With each of these, the service has not seen the request. */
  readonly code: 'destination_denied' | 'destination_unresolved' | 'connect_failed' | 'certificate_untrusted';

  constructor(code: LocalConnectorNetworkError['code'], cause?: unknown) {
    super(code, cause === undefined ? undefined : { cause });
    this.code = code;
  }
}

type ResolveHost = (hostname: string, signal: AbortSignal) => Promise<readonly string[]>;

/** Returns the addresses that passed. Connect to no others: a second lookup could answer differently. */
export async function assertDesktopReachable(
  { hostname, protocol }: URL,
  resolveHost: ResolveHost,
  signal: AbortSignal,
): Promise<readonly string[]> {
  const named = classifyHost(hostname);
  if (BLOCKED_CLASSES.has(named)) throw new LocalConnectorNetworkError('destination_denied');
  const addresses =
    named === 'hostname'
      ? await resolveHost(hostname, signal).catch((error: unknown) => {
          signal.throwIfAborted();
          throw new LocalConnectorNetworkError('destination_unresolved', error);
        })
      : [hostname.replaceAll(/[[\]]/g, '')];
  if (addresses.length === 0) throw new LocalConnectorNetworkError('destination_unresolved');
  // Plain HTTP never leaves the member's own network.
  const isAllowed = (found: HostClass) =>
    found === 'private' || (found === 'public' && protocol === 'https:');
  if (!addresses.map(classifyAddress).every(isAllowed))
    throw new LocalConnectorNetworkError('destination_denied');
  return addresses;
}
