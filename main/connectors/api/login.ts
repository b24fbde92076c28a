import { ApiConnectorError } from './errors.ts';

/** What a request carries. With "transport" it carries nothing: the network session answers the service's challenge. */
export type ApiAuthentication =
  | { readonly kind: 'none' | 'transport' }
  | { readonly kind: 'bearer'; readonly token: string }
  | { readonly kind: 'api_key'; readonly headerName: string; readonly value: string }
  | { readonly kind: 'basic'; readonly username: string; readonly password: string };

/** A shorter secret occurs in ordinary text by chance, so only an equal text counts. */
const MINIMUM_SUBSTRING_SECRET = 6;
const MAX_EXAMINED_NODES = 2_000_001;

function headerSafe(value: string): string {
  if (!/^[^\0\r\n]+$/.test(value)) throw new ApiConnectorError('credential_unavailable');
  return value;
}

/** The headers of a login, and the texts that must never come back in an answer. */
export function apiAuthenticationHeaders(login: ApiAuthentication): {
  headers: Record<string, string>;
  secrets: string[];
} {
  switch (login.kind) {
    case 'bearer':
      return { headers: { authorization: `Bearer ${headerSafe(login.token)}` }, secrets: [login.token] };
    case 'api_key':
      return { headers: { [login.headerName]: headerSafe(login.value) }, secrets: [login.value] };
    case 'basic': {
      if (login.username.includes(':')) throw new ApiConnectorError('credential_unavailable');
      const encoded = Buffer.from(`${headerSafe(login.username)}:${headerSafe(login.password)}`).toString(
        'base64',
      );
      return { headers: { authorization: `Basic ${encoded}` }, secrets: [login.password, encoded] };
    }
    default:
      return { headers: {}, secrets: [] };
  }
}

/** Numbers are compared as JavaScript writes them, and these characters are always escaped. */
const HIDDEN_IN_JSON = /^[-+.\deInfinty]+$|["\\\p{Cc}]/u;

/** True only when a search of what the text says could find nothing. */
function isClean(json: string, secrets: readonly string[]): boolean {
  if (json.length >= MAX_EXAMINED_NODES || json.includes('\\u')) return false;
  const text = json.replaceAll('\\/', '/');
  return !secrets.some((secret) => HIDDEN_IN_JSON.test(secret) || text.includes(secret));
}

/**
 * Whether a decoded answer holds one of the secrets. An answer too large to search counts as one that does. With the
 * text that it was decoded from, most answers need no search.
 */
export function reflectsSecret(value: unknown, secrets: readonly string[], json?: string): boolean {
  if (secrets.length === 0 || (json !== undefined && isClean(json, secrets))) return false;
  const matches = (text: string) =>
    secrets.some((secret) =>
      secret.length < MINIMUM_SUBSTRING_SECRET ? text === secret : text.includes(secret),
    );
  const waiting = [value];
  for (let examined = 0; waiting.length > 0; examined += 1) {
    if (examined === MAX_EXAMINED_NODES) return true;
    const node = waiting.pop();
    if (Array.isArray(node)) {
      for (const item of node) waiting.push(item);
    } else if (typeof node === 'object') {
      for (const [key, member] of Object.entries(node ?? {})) waiting.push(key, member);
    } else if (matches(String(node as string | number | boolean))) return true;
  }
  return false;
}
