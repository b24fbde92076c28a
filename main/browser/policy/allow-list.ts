/*
 * Decides whether a preview may load a remote address and, if so, under which limits. The address
 * is first screened as text and as a parsed URL, then matched against the rows by service host,
 * path and query keys. An address on the packages host that fits no row is looked up among the
 * pinned files of the diagram library instead. The resulting rule carries its own normalised
 * address, so differently spelled requests for one resource share one fetch and one count.
 */
import { isIP } from 'node:net';
import type { RequestType } from '../../../platform/ports.ts';
import { DIAGRAM_LIBRARY, diagramModule } from './diagram-library.ts';

const MEBI = 1024 * 1024;
const MAX_ADDRESS_CHARS = 4096;
const QUERY_VALUE = /^[^\0-\x1f\x7f]{0,512}$/;

/** The hosts of the services that previews may load from. One that is not set matches nothing. */
export type PreviewHosts = {
  readonly [Service in 'fontStyles' | 'fontFiles' | 'photos' | 'morePhotos' | 'videos' | 'packages']?:
    | string
    | undefined;
};

export interface RemoteResourceRule {
  /** The one address under which the resource is fetched and counted. */
  readonly url: string;
  readonly kind: RequestType;
  readonly maxBytes: number;
  readonly mimeTypes: readonly string[];
  /** The SHA-256 that the body must have. */
  readonly hash?: string;
}

interface Row extends Omit<RemoteResourceRule, 'url'> {
  readonly service: keyof PreviewHosts;
  readonly path: RegExp;
  readonly queryKeys: readonly string[];
}

const IMAGE = {
  kind: 'image',
  maxBytes: 25 * MEBI,
  mimeTypes: ['image/png', 'image/jpeg', 'image/webp', 'image/avif', 'image/gif'],
} as const;

const ROWS: readonly Row[] = [
  {
    service: 'fontStyles',
    path: /^\/css2?$/i,
    queryKeys: ['family', 'display', 'subset', 'text'],
    kind: 'stylesheet',
    maxBytes: 4 * MEBI,
    mimeTypes: ['text/css'],
  },
  {
    service: 'fontFiles',
    path: /^\/s\/[\w/-]+\.(?:woff2?|ttf)$/i,
    queryKeys: [],
    kind: 'font',
    maxBytes: 4 * MEBI,
    mimeTypes: ['font/woff2', 'font/woff', 'font/ttf', 'application/font-woff', 'application/x-font-ttf'],
  },
  {
    service: 'photos',
    path: /^\/(?:premium_)?photo-[a-z\d-]+$/i,
    queryKeys: ['auto', 'fit', 'crop', 'w', 'h', 'q', 'fm', 'ixid', 'ixlib', 'dpr'],
    ...IMAGE,
  },
  {
    service: 'morePhotos',
    path: /^\/photos\/\d+\/[\w-]+\.(?:jpe?g|png|webp)$/i,
    queryKeys: ['auto', 'cs', 'w', 'h', 'fit', 'crop', 'dpr', 'q'],
    ...IMAGE,
  },
  {
    service: 'videos',
    path: /^\/video-files\/\d+\/[\w-]+\.mp4$/i,
    queryKeys: [],
    kind: 'media',
    maxBytes: 256 * MEBI,
    mimeTypes: ['video/mp4'],
  },
];

/** Null for whatever a preview may not load, or not as this kind of resource. */
export function remoteResourceRule(
  hosts: PreviewHosts,
  address: string,
  kind?: RequestType,
): RemoteResourceRule | null {
  // Escaped slashes, backslashes and NULs are looked for in the raw text, because a parsed
  // pathname keeps them escaped. The query is covered too: `?text=%2F` is refused although `text`
  // is a permitted key.
  const url =
    address.length > MAX_ADDRESS_CHARS || /%(?:2f|5c|00)/i.test(address) ? null : URL.parse(address);
  // Parsing drops the default port, so `:443` passes and `:8443` does not. An address that cannot
  // be parsed is null and leaves here as well.
  if (url?.protocol !== 'https:' || url.port || url.username || url.password || url.hash) return null;
  // A parsed IPv6 host keeps its brackets, which isIP does not accept, hence the second test.
  if (isIP(url.hostname) || url.hostname.startsWith('[')) return null;
  const row = ROWS.find(
    ({ service, path, queryKeys }) =>
      url.hostname === hosts[service] &&
      path.test(url.pathname) &&
      [...url.searchParams].every(([key, value]) => queryKeys.includes(key) && QUERY_VALUE.test(value)),
  );
  const rule = row ? { ...row, url: url.href } : url.hostname === hosts.packages ? moduleRule(url) : null;
  return kind === undefined || rule?.kind === kind ? rule : null;
}

function moduleRule({ origin, pathname, search }: URL): RemoteResourceRule | null {
  const { folder, aliasFolder, entry, unminifiedEntry } = DIAGRAM_LIBRARY;
  const prefix = [folder, aliasFolder].find((candidate) => pathname.startsWith(candidate));
  if (prefix === undefined || search !== '') return null;
  const asked = pathname.slice(prefix.length);
  // The unminified entry is served as the regular one, so a page that names either gets the same
  // pinned bytes.
  const path = asked === unminifiedEntry ? entry : asked;
  const module = diagramModule(path);
  if (!module) return null;
  const mimeTypes = ['text/javascript', 'application/javascript'];
  // The address is rebuilt on `folder` even when the alias was asked for.
  return {
    url: origin + folder + path,
    kind: 'script',
    maxBytes: module.bytes,
    mimeTypes,
    hash: module.hash,
  };
}
