/** What the member typed into the address field as a web address, or null. */
export function typedAddress(text: string): string | null {
  const typed = text.trim();
  if (typed === '' || /\s/.test(typed.split('/')[0] ?? '')) return null;
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(typed)) return URL.parse(typed)?.href ?? null;
  const url = URL.parse(`https://${typed}`);
  // No certificate is issued for a name of the local network.
  if (url && /^[^.]+$|\.(?:test|local|internal)$|^[\d.]+$/.test(url.hostname)) url.protocol = 'http:';
  return url?.href ?? null;
}
