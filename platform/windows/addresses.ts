// The browser opens pages only at schemes it knows. So a page at "ostrel-app://renderer/index.html" lives at a reserved
// secure address there that no network can answer. Everything outside this file sees only the application's own form.
const OWN = /^(ostrel-[a-z]+):\/\/([^/?#]+)/;
const RESERVED = /^https:\/\/([^/?#]+)\.(ostrel-[a-z]+)\.invalid(?=[/?#]|$)/;

export function toBrowserAddress(address: string): string {
  return address.replace(OWN, 'https://$2.$1.invalid');
}

export function toOwnAddress(address: string): string {
  return address.replace(RESERVED, '$2://$1');
}

export function schemeOf(address: string): string {
  return address.slice(0, Math.max(0, address.indexOf(':')));
}

/** The request for a document names no fragment. */
export function sameDocumentAddress(expected: string, requested: string): boolean {
  const bare = (address: string) => {
    const { href } = new URL(toBrowserAddress(address));
    return href.replace(/#.*$/, '');
  };
  return bare(expected) === bare(requested);
}
