const ATTRIBUTE =
  /\s*([A-Za-z][A-Za-z0-9.-]*)\s*= *(?:"((?:""|\\.|[^"\\])*)" *|(?!["\x20])((?:\\.|[^,+\\])*))(?:[,+]|$)/sy;

/** Attribute types in upper case with their values, or null for a text that is no distinguished name. */
function parseDistinguishedName(text: string): ReadonlyMap<string, string> | null {
  const attributes = new Map<string, string>();
  const reader = new RegExp(ATTRIBUTE);
  while (reader.lastIndex < text.length) {
    const [, name, quoted, plain = ''] = reader.exec(text) ?? [];
    const type = name?.toUpperCase();
    if (type === undefined || attributes.has(type)) return null;
    const value = quoted?.replace(/"(")|\\(.)/gs, '$1$2') ?? plain.replace(/\\(.)/gs, '$1').trim();
    attributes.set(type, value);
  }
  return attributes.size > 0 ? attributes : null;
}

/** A plain name must be the subject's "CN"; a distinguished one must be part of the subject. */
export function publisherMatches(publisher: string, subject: string): boolean {
  const signer = parseDistinguishedName(subject);
  const expected = parseDistinguishedName(publisher) ?? new Map([['CN', publisher]]);
  return signer !== null && [...expected].every(([type, value]) => signer.get(type) === value);
}
