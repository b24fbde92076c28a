/*
 * Reads mail address headers into cleaned names and addresses for display. A header is shortened,
 * split at its separating commas, and each part is divided into name and address. Malformed
 * addresses are kept as they stand; only `domainOf` requires a valid one.
 */
import { isMailAddress, MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import type { ShownAddress } from '../../contracts/mail/mail-records.ts';
import { cleanLine } from './text.ts';

const MAX_HEADER_CHARACTERS = 20_000;

export function shownAddress(name: unknown, address: unknown): ShownAddress {
  return { name: cleanLine(name, LIMITS.name) || null, address: cleanLine(address, LIMITS.address) };
}

/** Whatever is no text holds no address. */
export function parseAddressList(header: unknown): readonly ShownAddress[] {
  if (typeof header !== 'string') return [];
  const parts = splitAtCommas(header.slice(0, MAX_HEADER_CHARACTERS)).map((part) => part.trim());
  return parts
    .filter(Boolean)
    .slice(0, LIMITS.recipients)
    .map((part) => {
      const [, name, address = part] = /^(.*)<([^<>]+)>$/.exec(part) ?? [];
      return shownAddress(
        name
          ?.trim()
          .replace(/^"(.*)"$/, '$1')
          .replaceAll(String.raw`\"`, '"'),
        address,
      );
    });
}

export function firstAddress(header: unknown): ShownAddress {
  // An empty or unusable header gives an entry with a null name instead of undefined.
  return parseAddressList(header)[0] ?? shownAddress(null, null);
}

/** In lower case; null unless the address is well-formed. */
export function domainOf(address: string): string | null {
  return isMailAddress(address) ? address.slice(address.indexOf('@') + 1).toLowerCase() : null;
}

/** Commas inside quotes or angle brackets belong to their address, and an escaped quote ends no quotes. */
function splitAtCommas(header: string): readonly string[] {
  const parts: string[] = [];
  let [start, brackets, isQuoted] = [0, 0, false];
  // An escaped quote or backslash is matched as one two-character mark, which fits none of the
  // branches below and so changes nothing.
  for (const { 0: mark, index } of header.matchAll(/\\[\\"]|[",<>]/g)) {
    // Quotes count only outside angle brackets.
    if (mark === '"' && brackets === 0) isQuoted = !isQuoted;
    if (isQuoted) continue;
    if (mark === '<') brackets += 1;
    else if (mark === '>') brackets = Math.max(brackets - 1, 0);
    else if (mark === ',' && brackets === 0) {
      parts.push(header.slice(start, index));
      start = index + 1;
    }
  }
  // The rest after the last comma is a part too, even if empty; the caller filters blanks out.
  return [...parts, header.slice(start)];
}
