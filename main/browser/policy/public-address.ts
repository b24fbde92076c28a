import { classifyAddress } from '../../contracts/links/destinations.ts';

/** In 2000::/3, as a resolver writes it. */
const GLOBAL_V6 = /^[23][\da-f]{3}:/i;
/** Tunnels to an IPv4 address that may be private (2001::/32, 2002::/16), and documentation (3fff::/20). */
const RESERVED_V6 = /^(?:2001:0{0,4}:|2002:|3fff:0?[\da-f]{0,3}:)/i;

export function isPublicPreviewAddress(address: string): boolean {
  const isRoutable = !address.includes(':') || (GLOBAL_V6.test(address) && !RESERVED_V6.test(address));
  return isRoutable && classifyAddress(address) === 'public';
}
