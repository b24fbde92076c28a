/*
 * Reads a list by following the link that comes with each page, until no link is left or a bound
 * is met. A caller's token is merged into the first URL, and a new token is made from what the
 * next link adds to the operation's own query. The URL and start index of the latest page are kept
 * in step with the collected items, so that a page passing the limit can be given back.
 */
import {
  declaredQueryNames,
  queryEntries,
  type ApiOperation,
} from '../../../contracts/connectors/definition-shape.ts';
import { ApiConnectorError } from '../errors.ts';
import type { ItemPage, PagedRead } from './paging.ts';
import { decodePageToken, encodePageToken } from './tokens.ts';

const OPEN_READING_TOKEN_NOTE =
  'The service returned the same token it was sent: it continues a reading the service keeps open, so each call ' +
  'with it returns the next records. Use it once: a call repeated to re-read or retry a page skips records instead.';

/** The login goes wherever the link leads, so it must stay with the service. */
function resolveLink(text: string, base: URL): URL {
  // Relative links are resolved against the first URL, so "Items?from=3" stays on the same host.
  const link = URL.parse(text, base.href);
  if (link === null) throw new ApiConnectorError('unexpected_response');
  if (link.origin !== base.origin || link.username || link.password || link.pathname.startsWith('//')) {
    throw new ApiConnectorError('destination_denied');
  }
  return link;
}

export async function readByNextLinks(read: PagedRead, operation: ApiOperation): Promise<ItemPage> {
  const { limit, pagination, url } = read;
  const declared = declaredQueryNames(operation);
  if (read.token !== undefined) {
    for (const [name, value] of decodePageToken(read.token, declared)) url.searchParams.set(name, value);
  }
  const limitName = queryEntries(operation).find(
    ({ argument }) => argument === pagination.limitArgument,
  )?.name;
  const tokenOf = (link: URL) => encodePageToken(link, declared);
  const fetched = new Set([url.href]);
  let items: unknown[] = [];
  let pageUrl = url;
  let pageStart = 0;
  /** The service keeps the reading open on its side, and moves on with every request. */
  let isOpen = false;

  function finish(next: URL | null, resumable = true): ItemPage {
    const takesTokens = pagination.pageTokenArgument !== undefined;
    // With a limit of 4 and pages of three, the second page makes six items: the first three are
    // returned, with a token for the second page. If the first page alone is too long, it is cut
    // and no token is given.
    if (items.length > limit) {
      // The last page is dropped whole and read again by the token, so that no item is lost or repeated.
      const again = takesTokens && !isOpen && pageStart > 0 ? tokenOf(pageUrl) : undefined;
      return again === undefined
        ? { items: items.slice(0, limit), hasMore: true }
        : { items: items.slice(0, pageStart), hasMore: true, nextPageToken: again };
    }
    const nextPageToken = next && resumable && takesTokens ? tokenOf(next) : undefined;
    if (nextPageToken === undefined) return { items, hasMore: next !== null };
    return {
      items,
      hasMore: true,
      nextPageToken,
      ...(isOpen && { nextPageTokenNote: OPEN_READING_TOKEN_NOTE }),
    };
  }

  let page = await read.first(url);
  for (let pages = 1; ; pages += 1) {
    items = items.concat(page.rows);
    if (page.nextLink === undefined) return finish(null);
    const next = resolveLink(page.nextLink, url);
    const sent = tokenOf(pageUrl);
    // Once set, this stays set for the rest of the read.
    isOpen ||= sent !== undefined && sent === tokenOf(next);
    if (items.length >= limit || pages >= pagination.maxPages || read.isStopped()) return finish(next);
    // A link that was already fetched would loop for ever, so reading ends without a token.
    if (fetched.has(next.href)) return finish(next, false);
    // Recorded before the limit is rewritten below, so a repeated link is recognised as the
    // service wrote it.
    fetched.add(next.href);
    if (limitName !== undefined && Number.isFinite(limit)) {
      // With a limit of 10 and four items read, the next page is asked for six.
      next.searchParams.set(limitName, String(limit - items.length));
    }
    const followed = await read.follow(next);
    // An open reading may have moved on for the abandoned request.
    if (followed === null) return finish(next, !isOpen);
    page = followed;
    pageUrl = next;
    pageStart = items.length;
  }
}
