import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { secretsMatch } from './digest.ts';

const SECRET = /^[\w-]{43}$/;

/** The prefix and 32 random bytes as 43 URL-safe characters. */
export function createSecret(prefix = ''): string {
  return prefix + randomBytes(32).toString('base64url');
}

/** Whether the text has the form that `createSecret` gives. */
export function isSecret(text: string, prefix = ''): boolean {
  return text.startsWith(prefix) && SECRET.test(text.slice(prefix.length));
}

export function basicAuthorization(user: string, password: string): string {
  return `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`;
}

/** A header that the request has exactly once; `request.headers` would hide a second one. */
export function singleHeader(request: IncomingMessage, name: string): string | undefined {
  const values = request.headersDistinct[name];
  return values?.length === 1 ? values[0] : undefined;
}

/** The token of the request's one "Authorization: Bearer" header. */
export function bearerToken(request: IncomingMessage): string | undefined {
  return /^Bearer (\S+)$/.exec(singleHeader(request, 'authorization') ?? '')?.[1];
}

/** Compares in constant time. */
export function hasBearer(request: IncomingMessage, token: string): boolean {
  return secretsMatch(bearerToken(request) ?? '', token);
}
