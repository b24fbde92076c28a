/*
 * Describes the app's own URL schemes and serves the renderer's files under one of them. A
 * request's address is turned into a path below the renderer folder, read within a size limit and
 * answered with fixed headers; a refused address and a failed read both end as a 404. Handlers are
 * counted per session, so several windows can share one and the last release removes it.
 */
import { open } from 'node:fs/promises';
import path from 'node:path';
import { APPLICATION_SCHEME } from '../../ipc/renderer-target.ts';
import { isInside } from '../../support/contained-path.ts';
import type { SchemeTraits, WebSession } from '../../../platform/ports.ts';
import { HTML_PREVIEW_SCHEME } from '../../contracts/ipc/previews.ts';

/**
 * The same name is written out in the img-src of the content policy below, so the two must change
 * together.
 */
export const CONNECTOR_FAVICON_SCHEME = 'ostrel-favicon';

export const APPLICATION_SCHEMES: readonly SchemeTraits[] = [
  {
    scheme: CONNECTOR_FAVICON_SCHEME,
    standard: true,
    secure: true,
    supportsFetch: false,
    corsEnabled: false,
  },
  {
    scheme: APPLICATION_SCHEME,
    standard: true,
    secure: true,
    supportsFetch: true,
    corsEnabled: false,
    stream: true,
    codeCache: true,
  },
  {
    scheme: HTML_PREVIEW_SCHEME,
    standard: true,
    secure: true,
    supportsFetch: false,
    corsEnabled: true,
    stream: true,
    codeCache: false,
  },
];

/**
 * Scripts, styles and fonts come from the app's own scheme alone, and connect-src 'none' leaves
 * the page no fetch or socket of its own.
 */
const APPLICATION_CONTENT_SECURITY_POLICY =
  "default-src 'self'; script-src 'self'; style-src 'self'; img-src 'self' data: blob: https: ostrel-favicon:; font-src 'self'; media-src 'self'; connect-src 'none'; frame-src blob:; object-src 'none'; base-uri 'none'; form-action 'none'";

/**
 * This is 16,777,216 bytes; a file of exactly that size is still served.
 */
const MAX_APPLICATION_RESOURCE_BYTES = 16 * 1024 * 1024;

const CONTENT_TYPES: ReadonlyMap<string, string> = new Map([
  ['.aac', 'audio/aac'],
  ['.css', 'text/css; charset=utf-8'],
  ['.html', 'text/html; charset=utf-8'],
  ['.js', 'text/javascript; charset=utf-8'],
  ['.json', 'application/json; charset=utf-8'],
  ['.mjs', 'text/javascript; charset=utf-8'],
  ['.png', 'image/png'],
  ['.svg', 'image/svg+xml'],
  ['.woff', 'font/woff'],
  ['.woff2', 'font/woff2'],
]);

/**
 * Matches a whole segment of one or two dots, plain or percent-encoded: "/a/%2E%2e/b" matches,
 * "/a..b" does not.
 */
const DOT_SEGMENT = /(?:^|\/)(?:\.|%2e){1,2}(?:\/|$)/i;

interface Registration {
  readonly rendererRoot: string;
  readonly remove: () => void;
  count: number;
}

/**
 * Weak keys let a session be collected even if a release was not called.
 */
const registrations = new WeakMap<WebSession, Registration>();

/** Serves the window's files in a session for as long as one of its windows holds the release. */
export function installPackagedRendererProtocol(session: WebSession, rendererRoot: string): () => void {
  let registration = registrations.get(session);
  if (registration && registration.rendererRoot !== rendererRoot) {
    // One handler serves one folder, so a second folder for the same session is an error and not a
    // silent switch.
    throw new Error('Packaged renderer protocol roots do not match.');
  }
  if (!registration) {
    const remove = session.serve(APPLICATION_SCHEME, (request) => serve(rendererRoot, request.url));
    registration = { rendererRoot, remove, count: 0 };
    registrations.set(session, registration);
  }
  const held = registration;
  held.count += 1;
  let released = false;
  return () => {
    // A repeated release must not count twice, or it would take away the hold of another window.
    if (released) return;
    released = true;
    held.count -= 1;
    // With two holders the count goes from 2 to 1 and the handler stays; at 0 it is removed, and a
    // later install starts afresh.
    if (held.count > 0) return;
    registrations.delete(session);
    held.remove();
  };
}

/** The file that an address names below the folder, or null for any address that tries to name something else. */
export function resolveApplicationResourcePath(rendererRoot: string, address: string): string | null {
  // Tested on the raw text, because URL parsing folds dot segments away and would hide them.
  if (DOT_SEGMENT.test(address)) return null;
  const url = URL.parse(address);
  if (url?.protocol !== `${APPLICATION_SCHEME}:` || url.host !== 'renderer') return null;
  if (url.username !== '' || url.password !== '') return null;
  const name = decode(url.pathname);
  // The name is checked after decoding, so "%5C" and "%00" are caught too. A backslash would be a
  // separator on Windows.
  if (name === null || /[\0\\]/.test(name)) return null;
  const root = path.resolve(rendererRoot);
  // Leading slashes are cut because path.resolve would take the name as absolute. An encoded slash
  // can still climb: "/a%2F..%2F..%2Fx" resolves beside the root, which the next check is there to
  // refuse.
  const file = path.resolve(root, name === '/' ? 'index.html' : name.replace(/^\/+/, ''));
  return isInside(root, file) ? file : null;
}

async function serve(rendererRoot: string, address: string): Promise<Response> {
  const file = resolveApplicationResourcePath(rendererRoot, address);
  const bytes = file === null ? null : await readResource(file).catch(() => null);
  if (file === null || bytes === null) return new Response(null, { status: 404 });
  return new Response(bytes, {
    headers: {
      'Cache-Control': 'no-store',
      'Content-Length': String(bytes.byteLength),
      'Content-Type': CONTENT_TYPES.get(path.extname(file).toLowerCase()) ?? 'application/octet-stream',
      'Content-Security-Policy': APPLICATION_CONTENT_SECURITY_POLICY,
      'Cross-Origin-Opener-Policy': 'same-origin',
      'Referrer-Policy': 'no-referrer',
      'X-Content-Type-Options': 'nosniff',
    },
  });
}

async function readResource(file: string): Promise<Uint8Array<ArrayBuffer> | null> {
  // Size and content are read through one handle, so both concern the same opened file, and the
  // handle is closed on every way out.
  await using handle = await open(file, 'r');
  const facts = await handle.stat();
  if (!facts.isFile() || facts.size > MAX_APPLICATION_RESOURCE_BYTES) return null;
  return new Uint8Array(await handle.readFile());
}

function decode(text: string): string | null {
  try {
    // Throws on a malformed escape such as "%zz", which then counts as no name.
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
