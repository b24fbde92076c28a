/*
 * Settles where the desktop takes its settings from and turns them into checked values. The
 * embedded file is read first, then the mode chooses between it and the process environment, and
 * the resulting map of names to strings is what the readers for the backend and the development
 * sign-in take. These return frozen objects or throw. Nothing is remembered between calls, so each
 * call judges what it is given afresh.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { isUuid } from '../contracts/values/identifiers.ts';
import { isPlainRecord } from '../contracts/values/records.ts';
import { isMissing } from '../support/missing-file.ts';
import { decodeJwtPayload } from './http/credential.ts';
import { isLoopbackHttp } from './http/origin.ts';

export type DesktopEnvironment = Readonly<Record<string, string | undefined>>;
export type DesktopMode = 'development' | 'production';

/** What a build may fix. All of it is public: it ships inside the runtime. */
const DESKTOP_PUBLIC_BUILD_ENVIRONMENT_KEYS = [
  'SUPABASE_URL',
  'SUPABASE_PUBLISHABLE_KEY',
  'OSTREL_DESKTOP_BUILD_FLAVOR',
  'OSTREL_DESKTOP_OAUTH_CLIENT_ID',
  'OSTREL_INFERENCE_GATEWAY_URL',
  'OSTREL_MODEL_CATALOG_URL',
  'OSTREL_PREVIEW_PHOTO_HOST',
  'OSTREL_PREVIEW_SECOND_PHOTO_HOST',
  'OSTREL_PREVIEW_VIDEO_HOST',
  'OSTREL_PREVIEW_PACKAGE_HOST',
  'OSTREL_UPDATER_ENABLED',
  'OSTREL_UPDATE_FEED_BASE_URL',
  'OSTREL_UPDATE_PUBLISHER',
  'OSTREL_PRODUCTION_INSTALLER_GUID',
] as const;

export class DesktopBuildEnvironmentError extends Error {
  override readonly name = 'DesktopBuildEnvironmentError';

  constructor() {
    super('The embedded desktop public configuration is invalid.');
  }
}

/** The configuration that a packed build carries in its application folder; a build without one has an empty one. */
export function readEmbeddedDesktopPublicEnvironment(applicationFolder: string): unknown {
  // Reading and parsing share one try, so a file that cannot be opened and a file that is cut off
  // end in the same error. Only a missing file is no error.
  try {
    return JSON.parse(readFileSync(path.join(applicationFolder, 'public-configuration.json'), 'utf8'));
  } catch (error) {
    if (isMissing(error)) return {};
    throw new DesktopBuildEnvironmentError();
  }
}

/** Development reads the process environment; a packed runtime only what its build fixed, whatever the shell holds. */
export function readDesktopApplicationEnvironment(input: {
  readonly mode: DesktopMode;
  readonly runtimeEnvironment: DesktopEnvironment;
  readonly embeddedEnvironment?: unknown;
}): DesktopEnvironment {
  // Development returns before the embedded value is looked at, so a broken one does no harm
  // there.
  if (input.mode === 'development') return input.runtimeEnvironment;
  // The default stands in for undefined only; any other value, null included, has to pass the
  // check below.
  const { embeddedEnvironment: embedded = {} } = input;
  const keys: readonly string[] = DESKTOP_PUBLIC_BUILD_ENVIRONMENT_KEYS;
  // One wrong entry refuses the whole configuration instead of being dropped: {"PATH":"/bin"}
  // throws for its key, {"OSTREL_UPDATER_ENABLED":1} for its value. The cast in the return rests
  // on this check.
  if (
    !isPlainRecord(embedded) ||
    !Object.entries(embedded).every(([key, value]) => keys.includes(key) && typeof value === 'string')
  ) {
    throw new DesktopBuildEnvironmentError();
  }
  // A frozen copy, so later changes to the object passed in do not reach the runtime.
  return Object.freeze({ ...embedded } as Record<string, string>);
}

type CloudConfigurationProblem =
  | 'privileged_credential_present'
  | 'missing_supabase_url'
  | 'missing_publishable_key'
  | 'invalid_desktop_oauth_client_id'
  | 'invalid_publishable_key'
  | 'invalid_supabase_url'
  | 'unsafe_supabase_url';

/** Says what is wrong and never repeats the refused value. */
class DesktopCloudRuntimeConfigurationError extends Error {
  override readonly name = 'DesktopCloudRuntimeConfigurationError';
  readonly code: CloudConfigurationProblem;

  /**
   * The code is also the message, and it comes from a fixed set.
   */
  constructor(code: CloudConfigurationProblem) {
    super(code);
    this.code = code;
  }
}

export interface DesktopCloudRuntimeConfiguration {
  /** Without it there is no sign-in through the browser. */
  readonly desktopOAuthClientId: string | null;
  readonly publishableKey: string;
  /** Scheme, host and port. */
  readonly supabaseUrl: string;
}

/**
 * None of these is among the public build keys, so an environment that
 * readDesktopApplicationEnvironment returns in production cannot contain them.
 */
const PRIVILEGED_CREDENTIAL_ENVIRONMENT_KEYS = [
  'SUPABASE_SECRET_KEY',
  'SUPABASE_SERVICE_ROLE_KEY',
  'OSTREL_SUPABASE_SECRET_KEY',
  'OSTREL_SUPABASE_SERVICE_ROLE_KEY',
];

/**
 * With several problems the first in order is reported: a privileged key, a missing URL, a missing
 * publishable key, then a malformed client id, key and URL, as the returned object's fields are
 * evaluated from top to bottom.
 */
export function readDesktopCloudRuntimeConfiguration(input: {
  readonly environment: DesktopEnvironment;
  readonly mode: DesktopMode;
}): DesktopCloudRuntimeConfiguration {
  const { environment, mode } = input;
  // A desktop that holds such a key could do anything in everybody's name.
  if (PRIVILEGED_CREDENTIAL_ENVIRONMENT_KEYS.some((key) => environment[key]?.trim())) {
    // Reached only if text is left after trimming; an empty or blank variable counts as not set.
    throw new DesktopCloudRuntimeConfigurationError('privileged_credential_present');
  }
  const url = requireEnvironmentValue(environment['SUPABASE_URL'], 'missing_supabase_url');
  const key = requireEnvironmentValue(environment['SUPABASE_PUBLISHABLE_KEY'], 'missing_publishable_key');
  return Object.freeze({
    desktopOAuthClientId: parseDesktopOAuthClientId(environment['OSTREL_DESKTOP_OAUTH_CLIENT_ID']),
    publishableKey: parsePublishableKey(key),
    supabaseUrl: parseSupabaseUrl(url, mode),
  });
}

function requireEnvironmentValue(value: string | undefined, problem: CloudConfigurationProblem): string {
  // An empty text counts as missing. A single blank gets through here and is refused as malformed
  // by the parsers.
  if (!value) throw new DesktopCloudRuntimeConfigurationError(problem);
  return value;
}

function parseDesktopOAuthClientId(value: string | undefined): string | null {
  // Unset and empty both mean that there is no client id; only a value that is present can be
  // wrong.
  if (!value) return null;
  if (!isUuid(value)) throw new DesktopCloudRuntimeConfigurationError('invalid_desktop_oauth_client_id');
  // Upper and lower case spell the same UUID, so one spelling is handed on.
  return value.toLowerCase();
}

function parsePublishableKey(value: string): string {
  // The pattern excludes control characters and the plain blank anywhere in the key.
  const wellFormed = value.length >= 16 && value.length <= 16_384 && !/[\0-\x20\x7f]/.test(value);
  // Two forms pass: the prefix with at least 8 characters after it, or a token whose payload names
  // the role 'anon'. A token with the role 'service_role' decodes as well but fails on its role.
  const accepted =
    /^sb_publishable_[A-Za-z0-9_-]{8,}$/.test(value) || decodeJwtPayload(value)?.['role'] === 'anon';
  // The trim adds to the pattern above, since it also strips blanks outside ASCII, such as a
  // no-break space at either end.
  if (!wellFormed || value.trim() !== value || !accepted) {
    throw new DesktopCloudRuntimeConfigurationError('invalid_publishable_key');
  }
  return value;
}

function parseSupabaseUrl(value: string, mode: DesktopMode): string {
  // Tested on the raw text because URL parsing strips outer blanks and drops tabs and line breaks,
  // and would so accept a malformed value in a mended form.
  const wellFormed = value.trim() === value && value.length <= 2048 && !/[\0-\x1f\x7f]/.test(value);
  const url = wellFormed ? URL.parse(value) : null;
  if (
    url === null ||
    url.origin === 'null' ||
    url.username ||
    url.password ||
    url.search ||
    url.hash ||
    url.pathname !== '/'
  ) {
    throw new DesktopCloudRuntimeConfigurationError('invalid_supabase_url');
  }
  // Unencrypted access needs both the development mode and a loopback address.
  if (url.protocol !== 'https:' && !(mode === 'development' && isLoopbackHttp(url))) {
    throw new DesktopCloudRuntimeConfigurationError('unsafe_supabase_url');
  }
  return url.origin;
}

export const DEVELOPMENT_AUTH_EMAIL_ENVIRONMENT_KEY = 'OSTREL_DEV_AUTH_EMAIL';
export const DEVELOPMENT_AUTH_PASSWORD_ENVIRONMENT_KEY = 'OSTREL_DEV_AUTH_PASSWORD';

/** Stays in memory: never written, logged or shown. */
export interface DevelopmentSignInConfiguration {
  readonly email: string;
  readonly password: string;
}

export function readDevelopmentSignInConfiguration(
  environment: DesktopEnvironment,
): DevelopmentSignInConfiguration | null {
  const email = environment[DEVELOPMENT_AUTH_EMAIL_ENVIRONMENT_KEY];
  const password = environment[DEVELOPMENT_AUTH_PASSWORD_ENVIRONMENT_KEY];
  // Only undefined counts as absent. One value without the other, or an empty text, goes on to the
  // check below and throws.
  if (email === undefined && password === undefined) return null;
  if (!isDevelopmentEmail(email) || !isDevelopmentPassword(password)) {
    throw new TypeError('Development sign-in configuration is invalid.');
  }
  return Object.freeze({ email, password });
}

function isDevelopmentEmail(value: string | undefined): value is string {
  // Needs exactly one @ with text on both sides, but no dot: 'dev@local' passes, 'dev@local@x'
  // does not. The shortest match, such as 'a@b', has 3 characters.
  return value !== undefined && value.length >= 3 && value.length <= 320 && /^[^\s@]+@[^\s@]+$/.test(value);
}

function isDevelopmentPassword(value: string | undefined): value is string {
  // Blanks are allowed and kept, as nothing is trimmed; control characters are refused.
  return value !== undefined && value.length >= 8 && value.length <= 4096 && !/[\0-\x1f\x7f]/.test(value);
}
