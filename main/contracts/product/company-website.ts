const MAX_ADDRESS_LENGTH = 2048;
const MAX_HOST_LENGTH = 253;
const LABEL_PATTERN = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;
const PRIVATE_HOST_PATTERN = /\.(?:localhost|local|internal|test|invalid)$/;

/** The public host that a member means by a company website, or null. */
export function normalizeCompanyWebsite(text: string): string | null {
  const address = text.trim();
  if (address === '' || address.length > MAX_ADDRESS_LENGTH || /\s/.test(address)) return null;
  const url = URL.parse(address.includes('://') ? address : `https://${address}`);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password || url.port) return null;
  const host = url.hostname.toLowerCase().replace(/\.$/, '');
  const labels = host.split('.');
  const isPublicName =
    host.length <= MAX_HOST_LENGTH &&
    labels.length > 1 &&
    labels.every((label) => LABEL_PATTERN.test(label)) &&
    !/^[\d.]+$/.test(host) &&
    !PRIVATE_HOST_PATTERN.test(host);
  return isPublicName ? host : null;
}
