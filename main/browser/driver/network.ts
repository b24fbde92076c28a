import { lookup } from 'node:dns/promises';
import { isIPv6 } from 'node:net';
import process from 'node:process';
import type { Endpoint, PartitionOptions } from '../../../platform/ports.ts';
import { isBrowserUrl } from '../../contracts/safety/web-addresses.ts';
import { proxyFor } from '../../support/system-network.ts';
import { portOf } from '../managed/addresses.ts';

export interface SiteRouting {
  /** Where a name leads that no name server knows. Only for development, since it may lead to this computer. */
  readonly knownSite?: ((target: Endpoint) => Endpoint | undefined) | undefined;
  readonly resolveHost?: (host: string) => Promise<readonly string[]>;
}

const systemResolver = async (host: string) =>
  (await lookup(host, { all: true })).map(({ address }) => address);
const addressOf = ({ host, port }: Endpoint) =>
  `${port === 80 ? 'http' : 'https'}://${isIPv6(host) ? `[${host}]` : host}:${port}/`;
const isPermittedHost = (host: string) => isBrowserUrl(addressOf({ host, port: 80 }));

/** Keeps web sites away from this computer: by address, by port, and by what a name resolves to. */
export function siteNetwork(
  protectedPorts: ReadonlySet<number>,
  { knownSite, resolveHost = systemResolver }: SiteRouting,
): Pick<PartitionOptions, 'allowRequest' | 'connect'> {
  return {
    allowRequest: ({ address }) => isBrowserUrl(address) && !protectedPorts.has(portOf(address)),
    async connect(target) {
      const { host, port } = target;
      if (protectedPorts.has(port) || !isPermittedHost(host)) return [];
      const known = knownSite?.(target);
      if (known) return [known];
      const proxy = proxyFor(new URL(addressOf(target)), process.env);
      // Behind a proxy this computer need not know the name, but what it does know still counts.
      const addresses = await resolveHost(host).catch((error: unknown) => {
        if (proxy === null) throw error;
        return [];
      });
      if (!addresses.every(isPermittedHost)) return [];
      return proxy
        ? [{ ...target, proxy: proxy.href }]
        : addresses.map((address) => ({ host: address, port }));
    },
  };
}
