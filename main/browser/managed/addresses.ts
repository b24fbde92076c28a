import { CapabilityFailure } from '../../contracts/agents/failures.ts';

/** This computer, and the address at which cloud machines hand out their credentials. Intranet addresses pass. */
const REFUSED_HOST = /^(?:localhost|.*\.localhost|\[::1?\]|(?:127\.|0\.|\[::ffff:).*|169\.254\.169\.254)$/;

export function isBrowserUrl(text: string): boolean {
  const url = URL.parse(text);
  if (url === null || !['http:', 'https:'].includes(url.protocol)) return false;
  return url.username === '' && url.password === '' && !REFUSED_HOST.test(url.hostname.replace(/\.$/, ''));
}

/** The normalized address, if the managed browser may go there at all. */
export function browserUrl(text: string): string {
  if (!isBrowserUrl(text)) throw new CapabilityFailure('browser_address_not_permitted');
  return new URL(text).href;
}

export function portOf(address: string): number {
  const { port, protocol } = new URL(address);
  return Number(port || (protocol === 'https:' ? 443 : 80));
}
