/*
 * Fetches the bytes that a file still lacks over HTTPS and writes them at the matching offset.
 * `transfer` gets its response from `request`, which follows redirects by hand, and has `accept`
 * check status, range and size before the file is opened for writing. The chunks then go to disk
 * in order, under a stall timer that each of them restarts.
 */
import { capitalized } from '../../contracts/values/text.ts';
import type { Scheduler } from '../deadline.ts';
import { discardBody } from '../response-body.ts';
import { anySignal } from '../wait.ts';
import { IntegrityError } from './errors.ts';
import { writeFrom } from './files.ts';

export const STALL_TIMEOUT_MS = 60_000;
const MAX_REDIRECTS = 3;
const REDIRECT_STATUSES = new Set([301, 302, 303, 307, 308]);

export type DownloadFetch = (
  url: URL,
  init: { signal: AbortSignal; redirect: 'manual'; headers: Record<string, string> },
) => Promise<Response>;

interface Transfer {
  readonly noun: string;
  readonly url: URL;
  /** Absent: no redirect is followed, not even within the host. */
  readonly redirectHosts: readonly string[] | undefined;
  readonly file: string;
  /** What the file holds already. */
  readonly offset: number;
  readonly bytes: number;
  readonly fetch: DownloadFetch;
  readonly scheduler: Scheduler;
  /** The server may ignore the range and start at 0. */
  readonly onStart: (offset: number) => void;
  readonly onProgress: (length: number) => void;
}

/** Receives the rest of a file. What arrived before a failure stays on disk. */
export async function transfer(options: Transfer, jobSignal: AbortSignal): Promise<void> {
  const { noun, bytes, scheduler } = options;
  const stalled = new AbortController();
  const signal = anySignal(jobSignal, stalled.signal);
  let disarm = () => {};
  const rearm = () => {
    disarm();
    disarm = scheduler.schedule(STALL_TIMEOUT_MS, () =>
      stalled.abort(new Error(`${capitalized(noun)} transfer stalled`)),
    );
  };
  let response: Response | undefined;
  // Armed before the request, so that a server that never answers counts as stalled too.
  rearm();
  try {
    response = await request(options, signal);
    const { body, offset } = accept(response, options);
    let length = offset;
    await writeFrom(options.file, offset, async (append) => {
      options.onStart(offset);
      rearm();
      for await (const chunk of body) {
        signal.throwIfAborted();
        rearm();
        // Checked before the write, so no surplus byte reaches the disk. With 100 bytes expected
        // and 90 held, a chunk of 20 is refused whole and the file stays at 90.
        if (length + chunk.length > bytes) throw new IntegrityError(`Oversized ${noun}`);
        length = await append(chunk);
        options.onProgress(length);
      }
    });
    // If the body just ends after an abort, this throws the abort's reason and not the message
    // about an interruption.
    signal.throwIfAborted();
    if (length !== bytes) throw new Error(`Interrupted ${noun} transfer`);
  } finally {
    disarm();
    if (response) discardBody(response);
  }
}

async function request(
  { noun, url, redirectHosts, offset, fetch }: Transfer,
  signal: AbortSignal,
): Promise<Response> {
  const hosts = [url.host, ...(redirectHosts ?? [])];
  // Offsets and sizes are counted in bytes of the file itself, so a compressed body would not fit
  // them.
  const headers = { 'Accept-Encoding': 'identity', ...(offset > 0 && { Range: `bytes=${offset}-` }) };
  let address = url;
  // Three redirects allow four requests. A redirect in answer to the fourth ends the loop with the
  // error below.
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    // Runs for the first address and again for each redirect target, before anything is sent
    // there.
    if (
      address.protocol !== 'https:' ||
      !hosts.includes(address.host) ||
      address.username ||
      address.password
    ) {
      throw new IntegrityError(`Unexpected ${noun} download host`);
    }
    const response = await fetch(address, { signal, redirect: 'manual', headers });
    if (!redirectHosts || !REDIRECT_STATUSES.has(response.status)) return response;
    discardBody(response);
    const location = response.headers.get('location');
    if (!location) throw new Error(`Invalid ${noun} redirect`);
    // A relative location is resolved against the address that sent it, not against the first one.
    address = new URL(location, address);
  }
  throw new Error(`Too many ${noun} redirects`);
}

function accept({ status, headers, body }: Response, { noun, offset: asked, bytes }: Transfer) {
  const encoding = headers.get('content-encoding') ?? 'identity';
  if (!body || (status !== 200 && status !== 206) || encoding !== 'identity') {
    throw new Error(`Invalid ${noun} response`);
  }
  // With 40 of 100 bytes on disk, only `bytes 40-99/100` is accepted.
  if (status === 206 && headers.get('content-range') !== `bytes ${asked}-${bytes - 1}/${bytes}`) {
    throw new IntegrityError(`Invalid ${noun} range`);
  }
  const offset = status === 206 ? asked : 0;
  const length = headers.get('content-length');
  // With 40 of 100 bytes on disk, a 206 must announce 60 and a 200 the full 100. If the header is
  // absent, the count at the end of `transfer` decides.
  if (length !== null && Number(length) !== bytes - offset)
    throw new IntegrityError(`Invalid ${noun} response size`);
  return { body: body as AsyncIterable<Uint8Array>, offset };
}
