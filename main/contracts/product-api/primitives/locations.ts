/*
 * Parses web addresses, which come back in normal form, and package paths, which come back
 * unchanged.
 */
import { ProductContractError } from './refusal.ts';
import { boundedString, isLink } from './text.ts';

export function parseHttpsUrl(value: unknown, label: string): string {
  const url = URL.parse(boundedString(value, label, 2048));
  // `URL.parse` gives null for text that is no URL; `url?.protocol` is then undefined and fails
  // the same test.
  if (url?.protocol !== 'https:' || url.username !== '' || url.password !== '') {
    throw new ProductContractError(`${label} is invalid`);
  }
  return url.href;
}

export function parseLibraryPath(value: unknown): string {
  const path = boundedString(value, 'library path', 512);
  // `/a`, `a/` and `a//b` each yield an empty segment and are refused.
  const staysInside = path
    .split('/')
    .every((segment) => segment !== '' && segment !== '.' && segment !== '..' && !segment.includes('\\'));
  if (!staysInside || isLink(path)) throw new ProductContractError('Library path must be package-relative');
  return path;
}
