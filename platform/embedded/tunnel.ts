/*
 * Asks an HTTP or HTTPS proxy with a CONNECT request for a connection to a host, and gives back
 * the raw socket once the proxy has answered 200.
 */
import { once } from 'node:events';
import { request, type IncomingMessage } from 'node:http';
import { request as secureRequest } from 'node:https';
import type { Socket } from 'node:net';
import { basicAuthorization } from '../../main/support/bearer.ts';
import type { Endpoint } from '../ports.ts';

/** A connection to the host that an HTTP proxy makes, which also looks up its name. */
export async function openTunnel(
  proxy: string,
  { host, port }: Endpoint,
  signal: AbortSignal,
): Promise<Socket> {
  const url = new URL(proxy);
  // IPv6 hosts need brackets, so ::1 with port 443 becomes [::1]:443.
  const target = `${host.includes(':') ? `[${host}]` : host}:${port}`;
  const { username, password } = url;
  url.username = url.password = '';
  const headers = {
    host: target,
    ...(username !== '' && {
      'proxy-authorization': basicAuthorization(decodeURIComponent(username), decodeURIComponent(password)),
    }),
  };
  const connect = url.protocol === 'https:' ? secureRequest : request;
  const asked = connect(url, {
    method: 'CONNECT',
    path: target,
    headers,
    agent: false,
    signal,
  });
  const [answer, socket, first] = (await once(asked.end(), 'connect', { signal })) as [
    IncomingMessage,
    Socket,
    Buffer,
  ];
  // Node emits 'connect' for a refusal as well, such as a 407, so the socket is closed here.
  if (answer.statusCode !== 200) {
    socket.destroy();
    throw new Error(`The proxy answered HTTP ${answer.statusCode}.`);
  }
  // Bytes that came along with the answer already belong to the host's stream and must be read
  // first.
  if (first.length > 0) socket.unshift(first);
  return socket.setNoDelay();
}
