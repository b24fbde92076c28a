import { setGlobalProxyFromEnv } from 'node:http';
import process from 'node:process';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';

const VARIABLES = ['HTTPS_PROXY', 'HTTP_PROXY', 'NO_PROXY'] as const;

/** As the environment's variables of these names. */
export type ProxySettings = Readonly<Partial<Record<(typeof VARIABLES)[number], string>>>;

/** What runs on this computer is never reached through a proxy. */
const LOOPBACK = 'localhost,127.0.0.1,::1,[::1]';

/** The environment's own settings, or else the system's, in the one form that all HTTP clients read. */
export function readProxySettings(environment: NodeJS.ProcessEnv, system: ProxySettings = {}): ProxySettings {
  const read = (name: (typeof VARIABLES)[number]) =>
    environment[name.toLowerCase()] || environment[name] || system[name] || '';
  const plain = proxyAddress(read('HTTP_PROXY'));
  const secure = proxyAddress(read('HTTPS_PROXY')) ?? plain;
  if (secure === null) return {};
  return {
    HTTPS_PROXY: secure,
    ...(plain !== null && { HTTP_PROXY: plain }),
    NO_PROXY: [read('NO_PROXY'), LOOPBACK].filter(Boolean).join(','),
  };
}

/** Null for an address that is no HTTP proxy's. It may leave out its "http://". */
function proxyAddress(text: string): string | null {
  const url = text === '' ? null : URL.parse(/^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `http://${text}`);
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url.href : null;
}

/** Every call of this process to the outside now goes through the proxy, and so do the programs that it starts. */
export function useProxies(system?: ProxySettings): void {
  const settings = readProxySettings(process.env, system);
  if (settings.HTTPS_PROXY === undefined) return;
  // Some programs read only the one spelling, some only the other.
  for (const name of VARIABLES.flatMap((variable) => [variable, variable.toLowerCase()])) {
    const value = settings[name.toUpperCase() as keyof ProxySettings];
    if (value === undefined) delete process.env[name];
    else process.env[name] = value;
  }
  setGlobalProxyFromEnv(process.env);
}

/** A company's own certificates stand beside those that came with the runtime. */
export function trustSystemCertificates(): void {
  const known = getCACertificates('default');
  const more = new Set(getCACertificates('system')).difference(new Set(known));
  if (more.size > 0) setDefaultCACertificates([...known, ...more]);
}

/** The proxy on the way to an address, for what makes its own connections; null where the way is direct. */
export function proxyFor(
  address: URL,
  { HTTPS_PROXY, HTTP_PROXY, NO_PROXY = '' }: Readonly<Record<string, string | undefined>>,
): URL | null {
  const proxy = address.protocol === 'https:' ? HTTPS_PROXY : HTTP_PROXY;
  const port = address.port || (address.protocol === 'https:' ? '443' : '80');
  const isDirect = NO_PROXY.split(/[\s,]+/).some((entry) => {
    const [, host = '', onlyPort = port] = /^(?:\*?\.)?(.+?)(?::(\d+))?$/.exec(entry.toLowerCase()) ?? [];
    const isHost = host === '*' || address.hostname === host || address.hostname.endsWith(`.${host}`);
    return host !== '' && isHost && onlyPort === port;
  });
  return proxy === undefined || isDirect ? null : new URL(proxy);
}
