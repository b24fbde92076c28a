/*
 * Builds the response headers for one snapshot resource. The content security policy among them is
 * put together from the same hosts that the allow-list uses, so the browser itself blocks most
 * other loads before a request is made.
 */
import type { PreviewResource } from '../snapshots/document.ts';
import type { PreviewHosts } from './allow-list.ts';
import { DIAGRAM_LIBRARY } from './diagram-library.ts';

/** Snapshots hold these as UTF-8, whatever the page declares. */
const TRANSCODED = /^text\/(?:html|css|javascript)$/;

export function previewResponseHeaders(
  hosts: PreviewHosts,
  { mediaType, contentLength, headers }: PreviewResource,
): Record<string, string> {
  // The resource's own headers come first, so a fixed header below replaces one of the same
  // spelling.
  return {
    ...headers,
    'Cache-Control': 'no-store',
    'Content-Security-Policy': contentSecurityPolicy(hosts),
    'Content-Type': TRANSCODED.test(mediaType) ? `${mediaType}; charset=utf-8` : mediaType,
    'Content-Length': String(contentLength),
    'Cross-Origin-Opener-Policy': 'same-origin',
    'Cross-Origin-Resource-Policy': 'same-origin',
    'Referrer-Policy': 'no-referrer',
    'X-Content-Type-Options': 'nosniff',
  };
}

/** The page's own files and the allow-list; no requests from scripts, frames, workers or forms. */
function contentSecurityPolicy(hosts: PreviewHosts): string {
  const at = (host: string | undefined, ...paths: string[]) =>
    host ? paths.map((path) => ` https://${host}${path}`).join('') : '';
  const { folder, aliasFolder } = DIAGRAM_LIBRARY;
  return [
    "default-src 'none'",
    `script-src 'self' 'unsafe-inline'${at(hosts.packages, `${folder}dist/`, `${aliasFolder}dist/`)}`,
    `style-src 'self' 'unsafe-inline'${at(hosts.fontStyles, '/css', '/css2')}`,
    `img-src 'self' data: blob:${at(hosts.photos, '/')}${at(hosts.morePhotos, '/photos/')}`,
    `font-src 'self'${at(hosts.fontFiles, '/s/')}`,
    `media-src 'self' blob:${at(hosts.videos, '/video-files/')}`,
    "connect-src 'none'",
    "frame-src 'none'",
    "child-src 'none'",
    "worker-src 'none'",
    "object-src 'none'",
    "form-action 'none'",
    "base-uri 'none'",
  ].join('; ');
}
