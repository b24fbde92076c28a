/*
 * Gives scripts a fetch function that returns a plain object with the whole body as text, not a
 * Response. The address and options are checked first, then a place among the parallel requests is
 * taken, and the request runs under a deadline that also ends with the script.
 */
import { isPlainRecord } from '../../contracts/values/records.ts';
import type { ScriptGrant } from '../../scripts/script-runner.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { readBodyWithin } from '../../support/response-body.ts';
import { fetchFailure, webFetch, type WebFetch } from '../../support/web-fetch.ts';

const SCRIPT_FETCH_MAX_BYTES = 5 * 1024 * 1024;
const SCRIPT_FETCH_TIMEOUT_MS = 30_000;
const SCRIPT_FETCH_MAX_PARALLEL = 8;
const MAX_URL_LENGTH = 8192;

/** One for each run: it counts the run's requests. */
export function scriptFetchGlobal(request: WebFetch = webFetch): ScriptGrant {
  // Shared by all calls of this grant. A call over the limit is refused at once, not queued.
  let running = 0;
  return {
    name: 'fetch',
    async call(input, ended) {
      // Several arguments arrive as an array, a single one as itself.
      const [address, options] = Array.isArray(input) ? input : [input];
      const url = urlOf(address);
      const init = requestOf(options ?? {});
      if (running >= SCRIPT_FETCH_MAX_PARALLEL) {
        throw new Error('Too many fetches at once; await some before starting more.');
      }
      const signal = deadlineSignal(SCRIPT_FETCH_TIMEOUT_MS, [ended]);
      // Counted only after the checks above, which may throw; from here on, finally gives the
      // place back on success and failure alike.
      running += 1;
      const answer = await send(request, url, { ...init, signal })
        .catch((cause: unknown) => {
          // When the script itself has ended, its own reason is thrown, not a message about the
          // address. This must come first, because the deadline signal is then aborted too and
          // would look like a timeout.
          ended.throwIfAborted();
          const outcome = signal.aborted ? 'took longer than 30 s' : `failed: ${fetchFailure(cause)}`;
          throw new Error(`Fetching ${url} ${outcome}.`, { cause });
        })
        .finally(() => (running -= 1));
      if (!answer) throw new Error('The response is larger than 5 MiB.');
      return answer;
    },
  };
}

/** Null when the body is too large. */
async function send(request: WebFetch, url: string, init: RequestInit) {
  const response = await request(url, init);
  // A response without a body gives empty text.
  const body = response.body ? await readBodyWithin(response, SCRIPT_FETCH_MAX_BYTES) : new Uint8Array();
  if (!body) return null;
  const { status, statusText, ok, redirected } = response;
  const headers = Object.fromEntries(response.headers);
  return {
    url: response.url || url,
    status,
    statusText,
    ok,
    redirected,
    headers,
    text: new TextDecoder().decode(body),
  };
}

/**
 * Returns the normalized address, which is the one used in error messages.
 */
function urlOf(address: unknown): string {
  if (typeof address !== 'string' || address.length > MAX_URL_LENGTH)
    throw new Error('fetch() takes a URL as text.');
  const url = URL.parse(address);
  if (!url) throw new Error(`Not a valid URL: ${address}`);
  if (!/^https?:$/.test(url.protocol) || url.username || url.password) {
    throw new Error('fetch() takes an HTTP(S) URL without credentials in it.');
  }
  return url.href;
}

function requestOf(options: unknown): RequestInit {
  if (!isPlainRecord(options))
    throw new Error('fetch() options must be an object: { method, headers, body }.');
  const { method = 'GET', headers = {}, body } = options;
  if (typeof method !== 'string' || !/^[A-Za-z]{1,16}$/.test(method)) {
    throw new Error('fetch() method must be a word such as GET or POST.');
  }
  if (body !== undefined && typeof body !== 'string') {
    throw new Error('fetch() body must be text; use JSON.stringify for JSON.');
  }
  // Headers may be an object or a list of pairs. Both become pairs, so one check covers them, and
  // a number as a value is refused rather than converted.
  const pairs = isPlainRecord(headers) ? Object.entries(headers) : headers;
  if (!Array.isArray(pairs) || !pairs.every(isTextPair)) {
    throw new Error('fetch() headers must be an object of text values.');
  }
  // The method is put in capitals, so "post" is sent as "POST".
  return { method: method.toUpperCase(), headers: pairs, body: body ?? null };
}

function isTextPair(pair: unknown): pair is [string, string] {
  return Array.isArray(pair) && pair.length === 2 && pair.every((part) => typeof part === 'string');
}
