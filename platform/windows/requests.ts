import { Buffer } from 'node:buffer';
import type { Detail, ProtocolSession } from '../chromium/protocol.ts';
import { schemeOf, toOwnAddress } from './addresses.ts';
import { iconResponse, isIconAddress } from './icon.ts';

type Paused = Detail<'Fetch.requestPaused'>;
export type Handler = (request: Request) => Promise<Response>;

interface RequestRules {
  handlerOf(scheme: string): Handler | undefined;
  /** Asked for the document of every frame. */
  mayNavigate(frameId: string, address: string): boolean;
  /** Whether an address that nobody serves may be asked for over the network. */
  mayFetch(address: string, resourceType: string): boolean;
  failed(frameId: string): void;
}

/** The engine itself refuses what this leaves out: other windows, downloads, leaving the frame. */
const SANDBOX = 'sandbox allow-scripts allow-same-origin allow-modals allow-forms';
/** What the browser would otherwise ask the member about in a box of its own. */
const CLOSED_FEATURES = [
  'bluetooth camera display-capture fullscreen geolocation hid idle-detection local-fonts midi payment',
  'publickey-credentials-get serial usb window-management',
]
  .flatMap((names) => names.split(' '))
  .map((name) => `${name}=()`)
  .join(', ');

const DOCUMENT_HEADERS = [
  { name: 'Content-Security-Policy', value: SANDBOX },
  { name: 'Permissions-Policy', value: CLOSED_FEATURES },
];

const MAX_BYTES = 64 * 1024 * 1024;
const PATIENCE_MS = 30_000;
/** The answer crosses decoded and whole, and its cookies belong to no session here. */
const DROPPED_HEADERS = ['content-encoding', 'content-length', 'transfer-encoding', 'set-cookie'];

/** Answers every request of one browser: none reaches the network by itself. */
export function answerRequests(protocol: ProtocolSession, rules: RequestRules): void {
  protocol.post('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
  protocol.on('Fetch.requestPaused', (paused) => void answer(protocol, rules, paused));
}

async function answer(protocol: ProtocolSession, rules: RequestRules, paused: Paused): Promise<void> {
  const { requestId, frameId, resourceType } = paused;
  const address = toOwnAddress(paused.request.url);
  if (schemeOf(address) === 'devtools') return protocol.post('Fetch.continueRequest', { requestId });
  const isDocument = resourceType === 'Document';
  // An aborted navigation leaves the page as it is.
  if (isDocument && !rules.mayNavigate(frameId, address)) {
    return protocol.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }
  try {
    const handler = isIconAddress(address) ? async () => iconResponse() : rules.handlerOf(schemeOf(address));
    if (!handler && !rules.mayFetch(address, resourceType)) throw new Error('Nobody serves this address.');
    const response = await (handler ? handler(readRequest(paused, address)) : fetchOutside(paused, address));
    await fulfil(protocol, requestId, response, isDocument ? DOCUMENT_HEADERS : []);
  } catch {
    if (isDocument) rules.failed(frameId);
    protocol.post('Fetch.failRequest', { requestId, errorReason: 'Failed' });
  }
}

export async function fulfil(
  protocol: ProtocolSession,
  requestId: string,
  response: Response,
  moreHeaders: readonly { readonly name: string; readonly value: string }[] = [],
): Promise<void> {
  const headers = [...response.headers].map(([name, value]) => ({ name, value }));
  protocol.post('Fetch.fulfillRequest', {
    requestId,
    responseCode: response.status,
    responseHeaders: [...headers, ...moreHeaders],
    body: Buffer.from(await response.arrayBuffer()).toString('base64'),
  });
}

export function readRequest({ request }: Paused, address: string): Request {
  const parts = (request.postDataEntries ?? []).map(({ bytes }) => Buffer.from(bytes ?? '', 'base64'));
  return new Request(address, {
    method: request.method,
    headers: request.headers as Record<string, string>,
    ...(parts.length > 0 && { body: Buffer.concat(parts) }),
  });
}

async function fetchOutside({ request }: Paused, address: string): Promise<Response> {
  const accept = Object.entries(request.headers).find(([name]) => name.toLowerCase() === 'accept')?.[1];
  const response = await fetch(address, {
    headers: accept === undefined ? {} : { accept: String(accept) },
    // The browser follows a redirect itself, so that the page's policy sees every step.
    redirect: 'manual',
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of response.body ?? []) {
    size += piece.byteLength;
    if (size > MAX_BYTES) throw new Error('The answer is too long.');
    pieces.push(piece);
  }
  const headers = new Headers(response.headers);
  for (const name of DROPPED_HEADERS) headers.delete(name);
  const { status } = response;
  return new Response(size > 0 ? Buffer.concat(pieces) : null, { status, headers });
}
