const LONGEST_HOST = 253;
const LABEL_PATTERN = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;

/** The host name that a member means by a typed domain, or null. International names come out in their ASCII form. */
export function normalizeCompanyDomain(typed: string): string | null {
  const text = typed.trim().toLowerCase().replace(/\.$/, '');
  if (text === '' || text.length > LONGEST_HOST || /[\s/\\@:?#]/.test(text)) return null;
  const host = URL.parse(`https://${text}`)?.hostname;
  if (!host || host.length > LONGEST_HOST) return null;
  return host.split('.').every((label) => LABEL_PATTERN.test(label)) ? host : null;
}
