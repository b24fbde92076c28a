// A small web site for the agent's browser. The browser refuses loopback addresses, so it is reached as "shop.test".
import { createHash } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { Readable, type Duplex } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { basicAuthorization } from '../../main/support/bearer.ts';
import {
  LoopbackServer,
  readRequestBody,
  type LoopbackExchange,
} from '../../main/support/loopback-server.ts';
import { sleep } from '../../main/support/wait.ts';
import { html, type Html } from '../backend/sign-in/pages/html.ts';
import { page, PAGES } from './pages.ts';

/** The account page shows this to whoever declines its login box. */
export const SITE_LOGIN = { username: 'guest', password: 'beans' } as const;
export const PRICE_LIST = 'origin,price\nHuila,420\nSidama,465\nTarrazú,510\n';

/**
 * 16 MiB, or 16,777,216 bytes, for the whole request body, attachment included.
 */
const MAX_ORDER_BYTES = 16 * 1024 * 1024;
const SLOW_MS = 40_000;
/**
 * Fixed by the WebSocket protocol. A browser drops the connection if the accept value was not made
 * with it.
 */
const WEBSOCKET_GUID = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11';
const HTML = { 'content-type': 'text/html; charset=utf-8' };
const attachment = (name: string) => ({
  'content-type': 'text/csv',
  'content-disposition': `attachment; filename="${name}"`,
});

export interface Site {
  readonly port: number;
  readonly close: () => Promise<void>;
}

export async function startSite(): Promise<Site> {
  // A failure while answering closes the connection, so the browser does not wait on it and no
  // rejection goes unhandled.
  const handle = (exchange: LoopbackExchange) =>
    answer(exchange).catch(() => void exchange.response.destroy());
  // Requests whose host the server would refuse get the same answers, because the browser comes
  // here under another name than the loopback address.
  const server = await LoopbackServer.start({ handle, refuseHost: (exchange) => void handle(exchange) });
  // Node.js reports an upgrade as an event of its own, so these requests do not pass through the
  // handler above.
  server.http.on('upgrade', sendLivePrice);
  return server;
}

async function answer({ request, response, signal }: LoopbackExchange): Promise<void> {
  // The base only makes a bare path parsable; its host is not used.
  const { pathname, searchParams } = new URL(request.url ?? '/', 'http://shop.test');
  const show = (status: number, title: string, content: Html, headers = {}) =>
    void response.writeHead(status, { ...HTML, ...headers }).end(page(title, content));

  // Comes before the paths, so the order and booking forms share one receipt.
  if (request.method === 'POST') return show(200, 'Order received', await receipt(request));
  switch (pathname) {
    case '/account': {
      const { username, password } = SITE_LOGIN;
      // The first visit brings no such header and gets the 401 below, whose challenge opens the
      // browser's login box. The browser then asks again with the header.
      if (request.headers.authorization === basicAuthorization(username, password)) {
        return show(200, 'Your account', html`<p>Signed in as ${username}.</p>`, {
          'set-cookie': 'customer=guest; Max-Age=86400; HttpOnly',
        });
      }
      return show(401, 'Sign in', html`<p>Sign in as “${username}” with the password “${password}”.</p>`, {
        'www-authenticate': 'Basic realm="Practice Shop"',
      });
    }
    case '/invoice.csv':
      // The cookie comes from the account page, so this download works only after signing in
      // there.
      if (!request.headers.cookie?.includes('customer=')) return show(403, 'Not signed in', html``);
      return void response.writeHead(200, attachment('invoice.csv')).end('invoice,total\n17,4200\n');
    case '/prices.csv':
      // Counted in bytes, since "ú" takes two in UTF-8: the list has 46 characters but 47 bytes.
      response.setHeader('content-length', Buffer.byteLength(PRICE_LIST));
      return void response.writeHead(200, attachment('prices.csv')).end(PRICE_LIST);
    case '/export':
      response.writeHead(200, attachment('orders.csv'));
      // Sent without a length, so the browser cannot tell how much is to come. Pipeline waits
      // whenever the browser reads slowly.
      return pipeline(Readable.from(orderHistory(Number(searchParams.get('kilobytes') ?? 4))), response);
    case '/redirect': {
      const times = Number(searchParams.get('times') ?? 1);
      searchParams.set('times', String(times - 1));
      // With times=3 and to=/terms the browser is sent to times=2, then to times=1, then to
      // /terms: three redirects.
      const location = times > 1 ? `/redirect?${searchParams.toString()}` : (searchParams.get('to') ?? '/');
      return void response.writeHead(302, { location }).end();
    }
    case '/slow':
      await sleep(SLOW_MS, signal);
      return show(200, 'At last', html``);
  }
  const fixed = PAGES[pathname];
  if (fixed === undefined) show(404, 'Not found', html``);
  else response.writeHead(200, HTML).end(fixed);
}

async function receipt(request: IncomingMessage): Promise<Html> {
  const body = await readRequestBody(request, MAX_ORDER_BYTES);
  if (body === null) return html`<p>The attachment is too large.</p>`;
  // The content type carries the boundary between the form's parts, without which the body cannot
  // be parsed.
  const headers = { 'content-type': request.headers['content-type'] ?? '' };
  const form = await new Response(new Uint8Array(body), { headers }).formData();
  // A file is shown by its name and its first 200 bytes.
  const describe = async (value: string | File) =>
    typeof value === 'string' ? value : `${value.name} ${await value.slice(0, 200).text()}`;
  const lines = [...form].map(async ([name, value]) => html`<p>${`${name}: ${await describe(value)}`}</p>`);
  return html`${await Promise.all(lines)}`;
}

function* orderHistory(kilobytes: number): Generator<Buffer> {
  // The row has 16 bytes, so 64 of them fill the kilobyte exactly and no row is cut where two
  // blocks meet.
  const kilobyte = Buffer.alloc(1024, '2026-11,Huila,4\n');
  for (let sent = 0; sent < kilobytes; sent += 1) yield kilobyte;
}

function sendLivePrice(request: IncomingMessage, socket: Duplex): void {
  const key = request.headers['sec-websocket-key'] ?? '';
  const accept = createHash('sha1')
    .update(key + WEBSOCKET_GUID)
    .digest('base64');
  // Nine bytes. A frame states a length below 126 in a single byte, so a much longer text would
  // need another header.
  const text = Buffer.from('Huila 421');
  // Without a listener, an error such as a reset connection would be thrown. Resuming discards
  // what the browser sends.
  socket.on('error', () => {}).resume();
  socket.write('HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n');
  socket.write(`Sec-WebSocket-Accept: ${accept}\r\n\r\n`);
  // One text frame, then the closing frame.
  socket.end(Buffer.concat([Buffer.of(0x81, text.length), text, Buffer.of(0x88, 0)]));
}
