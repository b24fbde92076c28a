import { z } from 'zod';

const LOOPBACK_HOSTS: ReadonlySet<string> = new Set(['127.0.0.1', 'localhost', '[::1]']);

/** Whether a URL leads to this computer, by address or by name. */
export function isLoopbackHost({ hostname }: URL): boolean {
  return LOOPBACK_HOSTS.has(hostname);
}

export function hasOnlyOriginAndPath(url: URL): boolean {
  return !url.username && !url.password && !url.search && !url.hash;
}

/** Plain HTTP on the numeric loopback address: a name could be made to resolve elsewhere. */
export function parseLoopbackUrl(text: string): URL | null {
  const url = URL.parse(text);
  return url?.protocol === 'http:' && url.hostname === '127.0.0.1' && hasOnlyOriginAndPath(url) ? url : null;
}

/** One route of the main process, and the bearer token that opens it. */
export function loopbackEndpoint(path: string) {
  return z.strictObject({
    url: z
      .string()
      .max(2048, { abort: true })
      .refine((text) => parseLoopbackUrl(text)?.pathname === path, `Expected the loopback endpoint ${path}.`),
    token: z.string().min(32).max(256),
  });
}
