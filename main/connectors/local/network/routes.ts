import { lookup } from 'node:dns/promises';
import { LOOPBACK_HOST } from '../../../support/loopback-server.ts';

export interface Endpoint {
  readonly addresses: readonly string[];
  readonly port: number;
}

/** How this computer reaches other hosts. */
export interface NetworkRoutes {
  resolve(hostname: string): Promise<readonly string[]>;
  /** Where a connection to addresses that passed the check really goes. */
  route(endpoint: Endpoint): Endpoint;
}

export const systemRoutes: NetworkRoutes = {
  resolve: async (hostname) => (await lookup(hostname, { all: true })).map(({ address }) => address),
  route: (endpoint) => endpoint,
};

const PRACTICE_DOMAIN = '.ostrel.test';
const PRACTICE_ADDRESS = '10.0.0.8';

/**
 * For development, where the stand-in services listen on a loopback port that the destination check rightly refuses:
 * their names resolve to a private address, and connections to that address go to the port.
 */
export function practiceRoutes(port: number): NetworkRoutes {
  return {
    resolve: async (hostname) =>
      hostname.endsWith(PRACTICE_DOMAIN) ? [PRACTICE_ADDRESS] : systemRoutes.resolve(hostname),
    route: (endpoint) =>
      endpoint.addresses.includes(PRACTICE_ADDRESS) ? { addresses: [LOOPBACK_HOST], port } : endpoint,
  };
}
