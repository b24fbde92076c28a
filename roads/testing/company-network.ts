import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer, request, type RequestListener } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { pipeline } from 'node:stream';
import { createLoopbackCertificate } from '../../standins/update-feed/certificate.ts';

export const DOMAIN = 'northfold.example';

interface CompanyNetwork {
  /** What a runtime on this network finds in its environment. */
  readonly settings: Readonly<Record<string, string>>;
  /** Everything that the proxy was asked to reach, as "HOST:PORT" or a whole address. */
  readonly asked: readonly string[];
  /** From now on the proxy lets nothing out, until it is told null. */
  refuse(status: number | null): void;
  close(): void;
}

/** A network that lets programs out only through a proxy. It alone knows the given hosts, whose certificate is the company's own. */
export async function startCompanyNetwork(
  certificateFile: string,
  /** From the first part of a host's name to the server on this computer that stands for it. */
  hosts: Readonly<Record<string, string>>,
): Promise<CompanyNetwork> {
  const asked: string[] = [];
  let refusal: number | null = null;
  const identity = createLoopbackCertificate(`*.${DOMAIN}`);
  const sites = createSecureServer(identity, forward(hosts));
  const proxy = createServer((incoming, response) => {
    asked.push(incoming.url ?? '');
    response.writeHead(403).end();
  });
  proxy.on('connect', ({ url = '' }, socket) => {
    asked.push(url);
    socket.on('error', () => socket.destroy());
    if (refusal !== null) return void socket.end(`HTTP/1.1 ${refusal} Denied\r\n\r\n`);
    if (!url.endsWith(`.${DOMAIN}:443`)) return void socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    sites.emit('connection', socket);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  await writeFile(certificateFile, identity.cert);
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  return {
    settings: { HTTPS_PROXY: address, HTTP_PROXY: address, SSL_CERT_FILE: certificateFile },
    asked,
    refuse(status) {
      refusal = status;
    },
    close() {
      proxy.close();
      proxy.closeAllConnections();
    },
  };
}

function forward(hosts: Readonly<Record<string, string>>): RequestListener {
  return (incoming, response) => {
    const { method, url = '', headers } = incoming;
    const target = hosts[headers.host?.split('.')[0] ?? ''];
    if (target === undefined) return void response.writeHead(404).end();
    const { host } = new URL(target);
    const outgoing = request(target + url, { method, headers: { ...headers, host } }, (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers);
      // An answer that breaks off must break off there, too.
      pipeline(answer, response, () => undefined);
    });
    outgoing.on('error', () => response.destroy());
    response.on('close', () => outgoing.destroy());
    incoming.pipe(outgoing);
  };
}
