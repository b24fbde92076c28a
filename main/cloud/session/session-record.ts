/*
 * Checks the session and converts it between three shapes: the stored record with its expiry as
 * text, the one in memory in milliseconds, and the cloud's answer in seconds. Bad stored fields
 * end in a TypeError, a bad cloud answer in an InternalSessionFailure. The selected organization
 * exists only in the stored shape, so whoever turns a private session into a record has to hand it
 * in again.
 */
import { isUuid } from '../../contracts/values/identifiers.ts';
import { hasExactKeys, isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { UtcTimestampSchema } from '../../contracts/values/times.ts';
import type { CloudAuthSession } from '../auth/cloud-session.ts';
import { DesktopSessionControllerError, InternalSessionFailure } from './session-errors.ts';

const DESKTOP_AUTH_SESSION_SCHEMA_VERSION = 2;
const MIN_TOKEN_CHARACTERS = 8;
const MAX_TOKEN_CHARACTERS = 65_536;
/** The last second that a date can name. */
const LAST_SECOND = 8_640_000_000_000;

/** The session as it is stored. The order of the keys is that of the encrypted text. */
export interface DesktopAuthSession {
  readonly schemaVersion: 2;
  readonly userId: string;
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly expiresAt: string;
  readonly selectedOrganizationId: string | null;
  readonly authenticationMethod?: 'password';
}

/** The credential in memory. It never enters a snapshot, a result or a diagnostic. */
export interface PrivateSession {
  readonly userId: string;
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly expiresAtMilliseconds: number;
  readonly authenticationMethod?: 'password';
}

export interface AuthSessionStore {
  /** Null when no session is stored; it fails when one is stored that cannot be read or trusted. */
  load(): Promise<DesktopAuthSession | null>;
  save(session: DesktopAuthSession): Promise<void>;
  clear(): Promise<void>;
}

/**
 * The keys of version 1, which had no selected organization. Version 2 requires that key even when
 * its value is null.
 */
const FIRST_KEYS = ['accessToken', 'expiresAt', 'refreshToken', 'schemaVersion', 'userId'];
const KEYS = [...FIRST_KEYS, 'selectedOrganizationId'];

/** Checks a stored record and answers it in its current version. */
export function parseDesktopAuthSession(value: unknown): DesktopAuthSession {
  if (!isPlainRecord(value)) throw new TypeError('Desktop auth session envelope is invalid.');
  const { schemaVersion, userId, accessToken, refreshToken, expiresAt } = value;
  // The default fills in what a version 1 record lacks; the key check below still refuses a
  // version 2 record without the key.
  const { selectedOrganizationId = null, authenticationMethod } = value;
  const byPassword = authenticationMethod === 'password';
  // The keys must match exactly, so an unexpected one fails the whole record. An
  // authenticationMethod other than 'password' is refused this way too: byPassword is then false,
  // and the key is one too many for KEYS. So is any authenticationMethod in version 1.
  const known =
    schemaVersion === 1
      ? hasExactKeys(value, FIRST_KEYS)
      : schemaVersion === DESKTOP_AUTH_SESSION_SCHEMA_VERSION &&
        hasExactKeys(value, byPassword ? [...KEYS, 'authenticationMethod'] : KEYS);
  if (
    !known ||
    !isUuid(userId) ||
    !isToken(accessToken) ||
    !isToken(refreshToken) ||
    !isTimestamp(expiresAt) ||
    !(selectedOrganizationId === null || isUuid(selectedOrganizationId))
  ) {
    throw new TypeError('Desktop auth session fields are invalid.');
  }
  // Built anew with the current version number, so a valid version 1 record comes out as version 2
  // with a null organization.
  return Object.freeze({
    schemaVersion: DESKTOP_AUTH_SESSION_SCHEMA_VERSION,
    userId,
    accessToken,
    refreshToken,
    expiresAt,
    selectedOrganizationId,
    ...(byPassword ? { authenticationMethod } : {}),
  });
}

function isToken(value: unknown): value is string {
  return (
    typeof value === 'string' && value.length >= MIN_TOKEN_CHARACTERS && value.length <= MAX_TOKEN_CHARACTERS
  );
}

function isTimestamp(value: unknown): value is string {
  return UtcTimestampSchema.safeParse(value).success;
}

/**
 * Throws a RangeError when the milliseconds lie outside what a Date can hold. Without a method the
 * key is left out entirely, which the exact key check in parseDesktopAuthSession depends on.
 */
export function storedSessionFromPrivate(
  { userId, accessToken, refreshToken, expiresAtMilliseconds, authenticationMethod }: PrivateSession,
  selectedOrganizationId: string | null,
): DesktopAuthSession {
  return {
    schemaVersion: DESKTOP_AUTH_SESSION_SCHEMA_VERSION,
    userId,
    accessToken,
    refreshToken,
    expiresAt: new Date(expiresAtMilliseconds).toISOString(),
    selectedOrganizationId,
    ...(authenticationMethod ? { authenticationMethod } : {}),
  };
}

export function privateSessionFromStored(stored: DesktopAuthSession): PrivateSession {
  const { userId, accessToken, refreshToken, authenticationMethod } = stored;
  const expiresAtMilliseconds = Date.parse(stored.expiresAt);
  // Date.parse answers NaN for text it cannot read, and any later comparison with NaN would be
  // false without a warning.
  if (Number.isNaN(expiresAtMilliseconds)) throw new DesktopSessionControllerError('session_invalid');
  return {
    userId,
    accessToken,
    refreshToken,
    expiresAtMilliseconds,
    ...(authenticationMethod ? { authenticationMethod } : {}),
  };
}

/**
 * The cloud counts whole seconds: 1_700_000_000 becomes 1_700_000_000_000 milliseconds. The upper
 * bound keeps that product within the range of a Date, so that storedSessionFromPrivate can write
 * it. The method comes from the caller, since the answer is not asked for it.
 */
export function privateSessionFromCloud(cloud: CloudAuthSession, method?: 'password'): PrivateSession {
  const { user, accessToken, refreshToken, expiresAt } = cloud;
  if (
    !isUuid(user.id) ||
    !isToken(accessToken) ||
    !isToken(refreshToken) ||
    !isWholeNumberWithin(expiresAt, 1, LAST_SECOND)
  ) {
    throw new InternalSessionFailure('invalid_cloud_response');
  }
  return {
    userId: user.id,
    accessToken,
    refreshToken,
    expiresAtMilliseconds: expiresAt * 1000,
    ...(method ? { authenticationMethod: method } : {}),
  };
}
