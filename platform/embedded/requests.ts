/*
 * Pauses a browser's requests through the protocol's Fetch domain and settles them with a failure,
 * an answer from the partition or leave to go on. `filterRequests` subscribes to the events, and
 * `judge` decides on each paused request. A request can pause twice: when its view wants the
 * response, `judge` continues it with a second stop and then hands that stop to the view.
 * `heldResponse` makes a readable `Response` from such a stop.
 */
import { Buffer } from 'node:buffer';
import { BoundedSet } from '../../main/contracts/values/recent-map.ts';
import type { Detail, ProtocolSession } from '../chromium/protocol.ts';
import { toOwnAddress } from '../windows/addresses.ts';
import { fulfil, readRequest } from '../windows/requests.ts';
import type { PartitionOptions, RequestType } from '../ports.ts';
import type { PartitionProxy } from './proxy.ts';
import type { EmbeddedView } from './view.ts';

type Paused = Detail<'Fetch.requestPaused'>;

/** Whose request it is. A service worker's has no view. */
export interface Requester {
  readonly options: PartitionOptions;
  readonly proxy: PartitionProxy | null;
  readonly view: EmbeddedView | undefined;
}

/** The browser itself keeps web pages away from these; only its PDF viewer loads them. */
const BUILT_IN = /^(?:chrome-extension:\/\/mhjfbmdgcfjbbpaeojofohoefgiehjai|chrome:\/\/resources)\//;
/**
 * A resource type without an entry here is judged as 'other'; documents are split into main-frame
 * and sub-frame instead.
 */
const TYPES: Readonly<Record<string, RequestType>> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  Media: 'media',
};
const MAX_ANSWERED_LOGINS = 100;

/** Holds every request of one browser until its partition has judged it. A request of nobody is refused. */
export function filterRequests(
  protocol: ProtocolSession,
  requesterOf: (frameId: string) => Requester | undefined,
): void {
  protocol.post('Fetch.enable', { patterns: [{ urlPattern: '*' }], handleAuthRequests: true });
  protocol.on('Fetch.requestPaused', (paused) => {
    // Whatever goes wrong in `judge`, from an unknown requester to an answer that rejects, must
    // still end in a reply, since a paused request waits until it gets one.
    judge(protocol, paused, requesterOf(paused.frameId)).catch(() => {
      protocol.post('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Failed' });
    });
  });

  const answered = new BoundedSet<string>(MAX_ANSWERED_LOGINS);
  protocol.on('Fetch.authRequired', ({ requestId, frameId, request, resourceType, authChallenge }) => {
    const credentials = requesterOf(frameId)?.view?.rules.login?.({
      address: request.url,
      realm: authChallenge.realm,
      scheme: authChallenge.scheme,
      proxy: authChallenge.source === 'Proxy',
      navigation: resourceType === 'Document',
      firstAttempt: !answered.has(requestId),
    });
    // Remembered by request id, because a refused login challenges the same request again: the
    // first challenge says `firstAttempt` true, the next one false.
    if (credentials) answered.add(requestId);
    protocol.post('Fetch.continueWithAuth', {
      requestId,
      authChallengeResponse: credentials
        ? { response: 'ProvideCredentials', username: credentials.username, password: credentials.password }
        : { response: 'CancelAuth' },
    });
  });
}

async function judge(protocol: ProtocolSession, paused: Paused, requester?: Requester): Promise<void> {
  const { requestId, frameId, request, resourceType } = paused;
  // Comes before the requester check, so the viewer's files load even for a frame that belongs to
  // nobody.
  if (BUILT_IN.test(request.url)) return protocol.post('Fetch.continueRequest', { requestId });
  if (requester === undefined) throw new Error('The request belongs to no partition.');
  const { options, proxy, view } = requester;
  // Either field is present only at the second stop, when the request itself has been judged
  // already.
  if (paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined) {
    return view?.takeResponse?.(paused);
  }
  // The browser asks for this by itself, and nothing shows it.
  if (resourceType === 'Other' && new URL(request.url).pathname === '/favicon.ico') {
    return fulfil(protocol, requestId, new Response(null, { status: 404 }));
  }

  const address = toOwnAddress(request.url);
  const isDocument = resourceType === 'Document';
  const frameType = view === undefined || view.isMainFrame(frameId) ? 'main-frame' : 'sub-frame';
  const type = isDocument ? frameType : (TYPES[resourceType] ?? 'other');
  // `mayNavigate` changes the view's state, so it is asked last and just for documents that the
  // partition allows. Without a view it gives undefined, which counts as a yes.
  const isAllowed =
    options.allowRequest({ address, method: request.method, type }) &&
    (!isDocument || view?.mayNavigate(frameId, request.url) !== false);
  if (!isAllowed) {
    // An aborted navigation leaves the page as it is.
    const errorReason = isDocument ? 'Aborted' : 'BlockedByClient';
    return protocol.post('Fetch.failRequest', { requestId, errorReason });
  }

  const answer = options.answer?.(readRequest(paused, address), type);
  if (answer) return fulfil(protocol, requestId, await answer);
  // An address that has a form of the program's own can be served by `answer` alone, so it must
  // not go on to the network.
  if (address !== request.url) throw new Error('Nobody serves this address.');
  proxy?.expect(address);
  protocol.post('Fetch.continueRequest', {
    requestId,
    ...(view?.takeResponse && { interceptResponse: true }),
    ...(options.rewriteHeaders && { headers: rewritten(paused, options.rewriteHeaders) }),
  });
}

function rewritten({ request }: Paused, rewrite: NonNullable<PartitionOptions['rewriteHeaders']>) {
  const headers = new Headers(request.headers as Record<string, string>);
  rewrite(request.url, headers);
  return [...headers].map(([name, value]) => ({ name, value }));
}

/** The response that the browser holds, with a body that is fetched only as fast as it is read. */
export async function heldResponse(
  protocol: ProtocolSession,
  { requestId, responseStatusCode: status, responseHeaders = [], responseErrorReason }: Paused,
  done: () => void,
): Promise<Response> {
  if (status === undefined) throw new Error(`The request failed: ${responseErrorReason}.`);
  const headers = new Headers();
  // Header values are bytes; the protocol has decoded them as text.
  for (const { name, value } of responseHeaders) headers.append(name, value.replace(/[^ -~]/gu, encodeURI));
  // `Response` throws when given a body with 204, 205 or 304, and a redirect has none to stream,
  // so `done` runs at once.
  if (status >= 300 || status === 204 || status === 205) {
    done();
    return new Response(null, { status, headers });
  }
  const { stream: handle } = await protocol.send('Fetch.takeResponseBodyAsStream', { requestId });
  const end = () => {
    protocol.post('IO.close', { handle });
    done();
  };
  // Zero switches off the check for a cut: a compressed body's length does not match the bytes
  // read here, and a missing header gives Number(null), which is 0. With a length of 1000, an end
  // after 600 bytes is an error.
  const expectedBytes = headers.has('content-encoding') ? 0 : Number(headers.get('content-length'));
  let bytes = 0;
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const { data, base64Encoded, eof } = await protocol.send('IO.read', { handle, size: 256 * 1024 });
        const chunk = Buffer.from(data, base64Encoded ? 'base64' : 'utf8');
        bytes += chunk.length;
        controller.enqueue(chunk);
        if (!eof) return;
        end();
        // The protocol reports a broken connection as the end of the body.
        if (bytes < expectedBytes) controller.error(new Error('The response was cut off.'));
        else controller.close();
      },
      cancel: end,
    },
    { highWaterMark: 0 },
  );
  return new Response(body, { status, headers });
}
