import { HTML_PREVIEW_SCHEME } from '../../contracts/ipc/previews.ts';
import { encodeVirtualPath } from '../../contracts/values/virtual-path.ts';

const MAX_PATH_CHARS = 512;

export function buildPreviewUrl(authority: string, virtualPath: string): string {
  return `${HTML_PREVIEW_SCHEME}://${authority}${encodeVirtualPath(virtualPath)}`;
}

/** The virtual path that an address of this run names; null for any other address. */
export function parseAllowedPreviewUrl(address: string, authority: string): string | null {
  const origin = `${HTML_PREVIEW_SCHEME}://${authority}`;
  const path = address.slice(origin.length).replace(/\??#?$/, '');
  return address.startsWith(`${origin}/`) && !/[?#]/.test(path) ? normalizePreviewResourcePath(path) : null;
}

/** Decodes the path of a request. Null unless each segment is a plain name. */
export function normalizePreviewResourcePath(path: string): string | null {
  if (path.length > MAX_PATH_CHARS) return null;
  try {
    const names = path.replace(/^\//, '').split('/').map(decodeURIComponent);
    return names.some((name) => /^\.{0,2}$|[/\\\0-\x1f\x7f]/.test(name)) ? null : names.join('/');
  } catch {
    return null;
  }
}
