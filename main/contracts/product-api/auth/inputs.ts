/*
 * Reads what a person types to sign in, sign up or found an organization, and returns it tidied or
 * throws. Small field readers are joined into records, and the exported input types follow from
 * those parsers, so a changed field changes the type too. Names and websites are normalized, while
 * passwords come back exactly as given.
 */
import { isUuid } from '../../values/identifiers.ts';
import { normalizeCompanyWebsite } from '../../product/company-website.ts';
import {
  ProductContractError,
  named,
  parseAuthEmail,
  parseId,
  record,
  text,
  type Field,
} from '../primitives/index.ts';

export const MAX_PASSWORD_LENGTH = 4096;
const MIN_PASSWORD_CHARACTERS = 8;

/** What every new password holds. Its least length is counted where it is asked for. */
export function isStrongPassword(password: string): boolean {
  // The length is tested first, so the patterns run on at most 4096 units. Only ASCII letters and
  // digits count towards the required kinds, and a line break anywhere refuses the password.
  return (
    password.length <= MAX_PASSWORD_LENGTH &&
    /[a-z]/.test(password) &&
    /[A-Z]/.test(password) &&
    /\d/.test(password) &&
    !/[\n\r\u2028\u2029]/.test(password)
  );
}

function parseCurrentPassword(value: unknown): string {
  // Strength is not asked here, so an existing password without a digit can still be used to sign
  // in.
  if (typeof value !== 'string' || value === '' || value.length > MAX_PASSWORD_LENGTH) {
    throw new ProductContractError('Invalid password input.');
  }
  return value;
}

function parseNewPassword(value: unknown): string {
  // Array.from splits by code point, so an emoji counts as one character though its string length
  // is 2.
  if (
    typeof value !== 'string' ||
    !isStrongPassword(value) ||
    Array.from(value).length < MIN_PASSWORD_CHARACTERS
  ) {
    throw new ProductContractError('Invalid signup password input.');
  }
  return value;
}

function trimmedName(label: string, longest: number): Field<string> {
  const read = named(label, text(longest));
  return (value) => {
    // The limit applies before trimming, so outer spaces use up part of it.
    const name = read(value).trim();
    if (name === '') throw new ProductContractError(`Invalid ${label}.`);
    return name;
  };
}

function parseIdempotencyKey(value: unknown): string {
  const key = parseId(value, 'idempotency key');
  if (!isUuid(key)) throw new ProductContractError('Invalid idempotency key.');
  return key;
}

function parseWebsite(value: unknown): string {
  const host = typeof value === 'string' ? normalizeCompanyWebsite(value) : null;
  if (host === null) throw new ProductContractError('Invalid company website.');
  return host;
}

export const parseEmailOnly = record({ email: parseAuthEmail });
export const parseSignIn = record({ email: parseAuthEmail, password: parseCurrentPassword });
export const parseSignUp = record({
  displayName: trimmedName('display name', 120),
  password: parseNewPassword,
  email: parseAuthEmail,
});
export const parseNewOrganization = record({
  name: trimmedName('organization name', 160),
  idempotencyKey: parseIdempotencyKey,
  websiteDomain: parseWebsite,
});
export type SignUpInput = ReturnType<typeof parseSignUp>;
export type NewOrganizationInput = ReturnType<typeof parseNewOrganization>;
