/*
 * Downloads remote pictures and hands them back as data URLs. Four workers draw addresses from one
 * queue; each address is judged, asked for, and then either read as a picture or followed to its
 * redirect target, which is judged afresh. A picture that fails is reported and left out, while an
 * abort by the caller ends the whole call.
 */
import { isIPv4 } from 'node:net';
import { INLINE_IMAGE_IDS } from '../../contracts/mail/images.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { discardBody, type HttpFetch, readBodyWithin } from '../../support/response-body.ts';
import { imageDataUrl, imageType, INLINE_IMAGE_MAX_BYTES } from './inline-images.ts';
import { httpsLink } from './links.ts';

const FETCH_TIMEOUT_MS = 10_000;
const FETCHES_AT_ONCE = 4;
const MAX_REDIRECTS = 20;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const LOCAL_NAME = /\.(?:localhost|local|internal|lan|home)$/;
/**
 * Tested against the bracketed host that URL parsing yields: "[::]" and "[::1]", the private and
 * link-local ranges, and IPv4 addresses mapped into IPv6.
 */
const LOCAL_IPV6 = /^\[(?:::1?\]|f[cd]|fe[89ab]|::ffff:)/;

interface RemoteImageOptions {
  readonly fetch: HttpFetch;
  readonly signal: AbortSignal;
  readonly onError?: (error: unknown) => void;
}

/** The pictures that could be had, in the order in which they came. Rejects only when the signal aborts. */
export async function fetchRemoteImages(
  urls: readonly string[],
  { fetch, signal, onError }: RemoteImageOptions,
) {
  const images: { readonly url: string; readonly dataUrl: string }[] = [];
  // Repeats are removed before the cut, so they use up no places. The workers share this one
  // iterator, so no address is handed out twice.
  const queue = [...new Set(urls)].slice(0, INLINE_IMAGE_IDS).values();
  const work = async () => {
    for (const url of queue) {
      const dataUrl = await fetchOne(fetch, url, deadlineSignal(FETCH_TIMEOUT_MS, [signal])).catch(
        (error: unknown) => {
          // A passed deadline leaves the caller's own signal unaborted, so it costs one picture
          // and the worker goes on.
          if (signal.aborted) throw error;
          onError?.(error);
        },
      );
      if (dataUrl) images.push({ url, dataUrl });
    }
  };
  await Promise.all(Array.from({ length: FETCHES_AT_ONCE }, work));
  return images;
}

/** Each address is judged before it is asked, so a sender cannot make this computer call into its own network. */
async function fetchOne(fetch: HttpFetch, first: string, signal: AbortSignal): Promise<string | null> {
  let url = first;
  for (let redirects = 0; redirects <= MAX_REDIRECTS && isPublicImageUrl(url); redirects++) {
    const response = await fetch(url, {
      signal,
      redirect: 'manual',
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      headers: { accept: 'image/png,image/gif,image/jpeg,image/webp' },
    });
    const type = imageType(response.headers.get('content-type') ?? '');
    if (response.ok && type) {
      const bytes = await readBodyWithin(response, INLINE_IMAGE_MAX_BYTES);
      return bytes?.length ? imageDataUrl(type, bytes) : null;
    }
    discardBody(response);
    const location = response.headers.get('location');
    if (location === null || !REDIRECTS.has(response.status)) return null;
    // A relative location is resolved against the address just asked. One that cannot be parsed
    // becomes empty, which the loop condition refuses.
    url = URL.parse(location, url)?.href ?? '';
  }
  return null;
}

function isPublicImageUrl(address: string): boolean {
  const link = httpsLink(address);
  if (link === null) return false;
  const host = new URL(link).hostname.replace(/\.$/, '');
  if (host.startsWith('[')) return !LOCAL_IPV6.test(host);
  return isIPv4(host)
    ? !privateIPv4(host)
    : host.includes('.') && !host.endsWith('.') && !LOCAL_NAME.test(host);
}

function privateIPv4(address: string): boolean {
  const [first = 0, second = 0] = address.split('.').map(Number);
  const within = (network: number, least: number, most: number) =>
    first === network && second >= least && second <= most;
  const isLocalBlock =
    within(100, 64, 127) || within(169, 254, 254) || within(172, 16, 31) || within(192, 168, 168);
  return isLocalBlock || [0, 10, 127].includes(first) || first >= 224;
}
