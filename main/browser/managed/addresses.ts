import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { isBrowserUrl } from '../../contracts/safety/web-addresses.ts';

/** The normalized address, if the managed browser may go there at all. */
export function browserUrl(text: string): string {
  if (!isBrowserUrl(text)) throw new CapabilityFailure('browser_address_not_permitted');
  return new URL(text).href;
}

export function portOf(address: string): number {
  const { port, protocol } = new URL(address);
  return Number(port || (protocol === 'https:' ? 443 : 80));
}
