// What kind of place a host is, for whoever sends requests to addresses that came from outside.

type AddressClass = 'link_local' | 'loopback' | 'private' | 'public' | 'reserved' | 'unspecified';
export type HostClass = AddressClass | 'blocked_name' | 'hostname';

/** This computer itself, cloud metadata services, and addresses that name no host. */
export const BLOCKED_CLASSES: ReadonlySet<HostClass> = new Set([
  'blocked_name',
  'link_local',
  'loopback',
  'reserved',
  'unspecified',
]);

const BLOCKED_NAMES = new Set(['localhost', 'metadata.google.internal']);

function classifyOctets([a = 0, b = 0, c = 0]: readonly number[]): AddressClass {
  if (a === 0) return 'unspecified';
  if (a === 127) return 'loopback';
  if (a === 169 && b === 254) return 'link_local';
  if (a === 10 || (a === 172 && b >= 16 && b <= 31) || (a === 192 && b === 168)) return 'private';
  if (a === 100 && b >= 64 && b <= 127) return 'private';
  const isReserved =
    a >= 224 ||
    (a === 192 && b === 0 && (c === 0 || c === 2)) ||
    (a === 198 && (b === 18 || b === 19)) ||
    (a === 198 && b === 51 && c === 100) ||
    (a === 203 && b === 0 && c === 113);
  return isReserved ? 'reserved' : 'public';
}

function classifyIpv4(host: string): AddressClass | null {
  const parts = host.split('.');
  const isOctet = (part: string) => /^(?:0|[1-9]\d{0,2})$/.test(part) && Number(part) <= 255;
  return parts.length === 4 && parts.every(isOctet) ? classifyOctets(parts.map(Number)) : null;
}

function expandIpv6(text: string): number[] | null {
  const sides = text.split('::').map((side) => (side === '' ? [] : side.split(':')));
  const [head = [], tail = []] = sides;
  const missing = 8 - head.length - tail.length;
  if (sides.length > 2 || (sides.length === 2 ? missing < 1 : missing !== 0)) return null;
  const groups = [...head, ...Array.from({ length: missing }, () => '0'), ...tail];
  return groups.every((group) => /^[0-9a-f]{1,4}$/.test(group))
    ? groups.map((group) => parseInt(group, 16))
    : null;
}

function classifyIpv6(host: string): AddressClass | null {
  if (!host.startsWith('[') || !host.endsWith(']')) return null;
  const groups = expandIpv6(host.slice(1, -1));
  if (groups === null) return 'reserved';
  const [first = 0, second, , , , sixth, seventh = 0, last = 0] = groups;
  const zeros = groups.findIndex((group) => group !== 0);
  if (zeros === -1) return 'unspecified';
  if (zeros === 7 && last === 1) return 'loopback';
  if (zeros === 5 && sixth === 0xffff) return classifyOctets([seventh >> 8, seventh & 0xff, last >> 8]);
  if ((first & 0xffc0) === 0xfe80) return 'link_local';
  if ((first & 0xfe00) === 0xfc00) return 'private';
  if ((first & 0xff00) === 0xff00 || (first === 0x2001 && second === 0x0db8)) return 'reserved';
  return 'public';
}

/** The class of a host as a URL writes it: an IPv6 address stands in brackets. */
export function classifyHost(host: string): HostClass {
  const name = host.toLowerCase();
  if (BLOCKED_NAMES.has(name) || name.endsWith('.localhost')) return 'blocked_name';
  return classifyIpv6(name) ?? classifyIpv4(name) ?? 'hostname';
}

/** The class of an address as a resolver writes it, without brackets. */
export function classifyAddress(address: string): HostClass {
  return classifyHost(address.includes(':') ? `[${address}]` : address);
}

export function parseHttpUrl(text: string): URL | null {
  const url = URL.parse(text);
  return url?.protocol === 'https:' || url?.protocol === 'http:' ? url : null;
}

/** Null unless the text is exactly the serialization of an HTTP or HTTPS origin. */
export function parseApiOrigin(text: string): { protocol: string; hostClass: HostClass } | null {
  const url = parseHttpUrl(text);
  return url?.origin === text ? { protocol: url.protocol, hostClass: classifyHost(url.hostname) } : null;
}
