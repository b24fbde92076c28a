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
  try {
    const names = path.replace(/^\//, '').split('/').map(decodeURIComponent);
    // Counted decoded: an address takes up to nine characters for one of many alphabets.
    const decoded = names.join('/');
    const isPlain = !names.some((name) => /^\.{0,2}$|[/\\\0-\x1f\x7f]/.test(name));
    return isPlain && decoded.length <= MAX_PATH_CHARS ? decoded : null;
  } catch {
    return null;
  }
}
