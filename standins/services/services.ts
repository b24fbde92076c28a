import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { LOOPBACK_HOST } from '../../main/support/loopback-server.ts';
import { ServiceLogin } from './login.ts';
import { answerOData } from './odata/service.ts';
import type { Warehouse } from './warehouse.ts';

export interface Services {
  readonly port: number;
  /** Serves as password, token and key. */
  readonly password: string;
  close(): Promise<void>;
}

/** What would stand on a member's network: an OData service and an MCP server, behind one login. */
export async function startServices(password: string): Promise<Services> {
  const login = new ServiceLogin(password);
  let warehouse: Promise<Warehouse> | undefined;

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!login.admit(request, response)) return;
    const url = new URL(request.url ?? '/', `http://${request.headers.host}`);
    if (url.pathname.startsWith('/v2/')) return answerOData(response, url, 2);
    if (url.pathname.startsWith('/v4/')) return answerOData(response, url, 4);
    if (!['/mcp', '/sse', '/messages'].includes(url.pathname)) return void response.writeHead(404).end();
    // The MCP library takes longer to load than the whole backend takes to start.
    warehouse ??= import('./warehouse.ts').then((module) => new module.Warehouse());
    await (await warehouse).answer(request, response, url);
  }

  const server = createServer(
    (request, response) => void answer(request, response).catch(() => response.destroy()),
  );
  await once(server.listen(0, LOOPBACK_HOST), 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    password,
    async close() {
      server.closeAllConnections();
      await once(server.close(), 'close');
    },
  };
}
