/*
 * Serves one small GIF over HTTPS under a chosen host name, without that name having to resolve.
 * The HTTPS server listens on no port: a CONNECT proxy on loopback hands it the sockets. Proxy
 * address and certificate reach the runtime through the desktop's settings, so this must run
 * before the start that is to use them.
 */
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer as createProxy, type IncomingHttpHeaders } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { createLoopbackCertificate } from '../../standins/update-feed/certificate.ts';
import type { Desktop } from './desktop.ts';

const ONE_PIXEL = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64');

/**
 * Pictures are fetched only from public hosts, so this one stands behind a proxy that the runtime uses from its
 * next start. Returns the headers of the requests, as they come.
 */
export async function hostPictures(desktop: Desktop, host: string): Promise<IncomingHttpHeaders[]> {
  // Returned while still empty. The handler goes on pushing to this same array, so a caller must
  // keep it and not a copy.
  const requests: IncomingHttpHeaders[] = [];
  const identity = createLoopbackCertificate(host);
  const site = createServer(identity, ({ headers }, response) => {
    requests.push(headers);
    response.writeHead(200, { 'content-type': 'image/gif', connection: 'close' }).end(ONE_PIXEL);
  });
  const proxy = createProxy().on('connect', ({ url }, socket) => {
    socket.on('error', () => socket.destroy());
    // CONNECT names a host and a port, not a path. For pics.example, pics.example:443 passes and
    // pics.example:8443 gets the 502, so nothing is forwarded to the real network.
    if (url !== `${host}:443`) return void socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    // The client starts TLS once it has read the 200, so that line has to be written first. The
    // emitted event makes the HTTPS server treat the socket as one it accepted itself.
    site.emit('connection', socket);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  desktop.onDispose(async () => proxy.close());

  const certificate = `${desktop.dataFolder}/pictures.pem`;
  await writeFile(certificate, identity.cert);
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  // Changes the settings object in place and keeps its other entries. Loopback addresses bypass
  // the proxy, which would refuse them.
  Object.assign(desktop.settings, {
    NODE_EXTRA_CA_CERTS: certificate,
    NODE_USE_ENV_PROXY: '1',
    https_proxy: address,
    no_proxy: '127.0.0.1,localhost',
  });
  return requests;
}
