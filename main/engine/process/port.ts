import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { LOOPBACK_HOST } from '../../support/loopback-server.ts';

/** A port that was free a moment ago. The supervisor checks that the engine really got it. */
export async function allocateLoopbackPort(): Promise<number> {
  const server = createServer().listen({ host: LOOPBACK_HOST, port: 0, exclusive: true });
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await once(server.close(), 'close');
  return port;
}
