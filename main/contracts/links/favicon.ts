const MAX_HOST_LENGTH = 253;
const LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;

/** The host name that a text names, in its one written form; null for whatever names none or names more. */
export function normalizeCompanyDomain(text: string): string | null {
  const name = text.trim().toLowerCase().replace(/\.$/, '');
  if (name === '' || name.length > MAX_HOST_LENGTH || /[\s/@:?#\\]/.test(name)) return null;
  const host = URL.parse(`https://${name}`)?.hostname ?? '';
  return host.length <= MAX_HOST_LENGTH && host.split('.').every((label) => LABEL.test(label)) ? host : null;
}

/** Where the favicon service keeps a website's icon. */
export function googleFaviconUrl(domain: string | null, endpoint: string): string | null {
  const host = domain === null ? null : normalizeCompanyDomain(domain);
  if (host === null) return null;
  const url = new URL(endpoint);
  url.search = new URLSearchParams({
    client: 'SOCIAL',
    drop_404_icon: 'true',
    type: 'FAVICON',
    fallback_opts: 'TYPE,SIZE,URL',
    url: `https://${host}`,
    size: '64',
    min_size: '32',
  }).toString();
  return url.href;
}

export const CACHED_FAVICON_PREFIX = 'ostrel-favicon://icon/';

/** The address at which the window gets the same icon from this computer's cache. Any other icon keeps its own. */
export function cachedFaviconUrl(address: string): string {
  const site = URL.parse(URL.parse(address)?.searchParams.get('url') ?? '');
  return site ? CACHED_FAVICON_PREFIX + site.hostname : address;
}
