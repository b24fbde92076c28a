import { isLoopbackHost } from '../contracts/values/loopback-url.ts';

export const APPLICATION_SCHEME = 'ostrel-app';
export const APPLICATION_ORIGIN = `${APPLICATION_SCHEME}://renderer`;

const DEFAULT_ENTRY = 'index.html';
const ENTRY_PATTERN = /^[a-z0-9][a-z0-9._-]*\.html$/;

/** The one page that may reach the main process. */
export interface RendererTarget {
  readonly url: string;
  readonly allowedOrigin: string;
  /** A loopback development server serves the page. */
  readonly development: boolean;
  /** Only this very address counts, not the whole origin. */
  readonly exactDocument: boolean;
}

export function resolveRendererTarget(options: {
  readonly packaged: boolean;
  readonly entryPath?: string;
  readonly developmentUrl?: string | undefined;
}): RendererTarget {
  const entry = options.entryPath ?? DEFAULT_ENTRY;
  if (!ENTRY_PATTERN.test(entry)) throw new Error('Renderer entry path is invalid');
  const exactDocument = entry !== DEFAULT_ENTRY;
  if (options.packaged || options.developmentUrl === undefined) {
    const url = `${APPLICATION_ORIGIN}/${entry}`;
    return Object.freeze({ url, allowedOrigin: APPLICATION_ORIGIN, development: false, exactDocument });
  }
  const server = URL.parse(options.developmentUrl);
  const loopback =
    server !== null &&
    ['http:', 'https:'].includes(server.protocol) &&
    isLoopbackHost(server) &&
    carriesNoCredentials(server);
  if (!loopback) throw new Error('Renderer development URL must be loopback-only');
  const url = new URL(entry, server).href;
  return Object.freeze({ url, allowedOrigin: server.origin, development: true, exactDocument });
}

/** The one rule of which address is the product window's own; guards, requests and pushes all ask it. */
export function isAllowedRendererNavigation(candidate: string, target: RendererTarget): boolean {
  const url = URL.parse(candidate);
  if (!url || !carriesNoCredentials(url)) return false;
  const fits = target.development
    ? url.origin === target.allowedOrigin
    : url.protocol === `${APPLICATION_SCHEME}:` && url.host === 'renderer';
  return fits && (!target.exactDocument || candidate === target.url);
}

function carriesNoCredentials(url: URL): boolean {
  return url.username === '' && url.password === '';
}
