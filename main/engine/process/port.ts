import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { LOOPBACK_HOST } from '../../support/loopback-server.ts';

/** Odd ports above the registered ones: Linux gives them to other programs last, so the engine still finds its port free. */
const randomPort = () => 2 * randomInt(24_576, 30_500) + 1;
const MAX_ATTEMPTS = 10;

/** A port that was free a moment ago. The supervisor checks that the engine really got it. */
export async function allocateLoopbackPort(): Promise<number> {
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt += 1) {
    const port = await probe(randomPort()).catch(() => null);
    if (port !== null) return port;
  }
  return probe(0);
}

async function probe(wanted: number): Promise<number> {
  const server = createServer().listen({ host: LOOPBACK_HOST, port: wanted, exclusive: true });
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await once(server.close(), 'close');
  return port;
}
