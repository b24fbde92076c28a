/*
 * Checks an untyped engine manifest and returns it as a frozen, typed object, or throws at the
 * first fault. One table maps each field to its check, and the set of accepted keys, the order of
 * checking and the TypeScript type all derive from it. The platform is settled before the table
 * runs, since two of the fields depend on it.
 */
import { hasExactKeys, isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { isSha256Hex } from '../../contracts/values/text-forms.ts';
import { ARTIFACT_PLATFORMS, OpenCodeRuntimeArtifactError, type ArtifactPlatform } from '../resources.ts';
import { isMacOs, isNormalRelativePath, RELEASE_HOST } from './packaged.ts';

/**
 * The one accepted value. A manifest with another number is refused, not converted.
 */
export const ENGINE_MANIFEST_SCHEMA_VERSION = 3;
const MAX_URL_LENGTH = 512;
/**
 * One to 64 characters, starting with a letter or digit: "1.2.3-beta" passes, "-1" does not. These
 * patterns must stand above FIELDS, which uses them while the module loads.
 */
const VERSION = /^[A-Za-z0-9][\w.+-]{0,63}$/;
/**
 * Like VERSION, but it also admits slashes and up to 128 characters.
 */
const RELEASE = /^[A-Za-z0-9][\w./+-]{0,127}$/;
/**
 * The anchors and the segments without slashes hold the path to one tag and one archive name, as
 * in "v1.2.3/x.zip".
 */
const RELEASE_PATH = /^\/ostrel\/opencode\/releases\/download\/v[^/]+\/[^/]+\.(?:zip|tar\.gz)$/;
const LICENSE_PATH = /^\/ostrel\/opencode\/v[^/]+\/LICENSE$/;

/** In the order in which they are checked. A check returns the value as it is kept. */
const FIELDS = {
  source_archive_url: location(RELEASE_PATH, 'release'),
  source_archive_sha256: digest,
  archive_entry: relativePath,
  artifact_relative_path: relativePath,
  platform_artifact_sha256: digest,
  mach_o_content_byte_size: onMacOs((value) =>
    isWholeNumberWithin(value, 1, Infinity) ? value : refuse('Mach-O content byte size is invalid'),
  ),
  mach_o_content_sha256: onMacOs(digest),
  desktop_version: matching(VERSION),
  opencode_version: matching(VERSION),
  opencode_commit_or_release: matching(RELEASE),
  sdk_version: matching(VERSION),
  plugin_api_version: matching(VERSION),
  capability_contract_version: matching(VERSION),
  license_spdx: (value: unknown) => (value === 'MIT' ? value : refuse('OpenCode license must be MIT')),
  license_url: location(LICENSE_PATH, 'license'),
};

/**
 * Each field's type is what its check returns, so the fields checked through onMacOs are nullable.
 * A check added to FIELDS adds its field here by itself.
 */
export type OpenCodeArtifactManifest = {
  readonly schema_version: typeof ENGINE_MANIFEST_SCHEMA_VERSION;
  readonly platform: ArtifactPlatform;
} & { readonly [Key in keyof typeof FIELDS]: ReturnType<(typeof FIELDS)[Key]> };

export function parseOpenCodeArtifactManifest(value: unknown): OpenCodeArtifactManifest {
  if (!isPlainRecord(value)) refuse('OpenCode artifact manifest must be an object');
  // Listing the keys from FIELDS makes a new check also a newly expected key, so manifests must be
  // regenerated along with it.
  if (!hasExactKeys(value, ['schema_version', 'platform', ...Object.keys(FIELDS)])) {
    refuse('OpenCode artifact manifest has unexpected fields');
  }
  if (value['schema_version'] !== ENGINE_MANIFEST_SCHEMA_VERSION)
    refuse('Unsupported OpenCode artifact manifest schema');
  const platform =
    ARTIFACT_PLATFORMS.find((one) => one === value['platform']) ?? refuse('Artifact platform is unsupported');
  // Every check is called with value, key and platform, and ignores what it does not need.
  const fields = Object.entries(FIELDS).map(([key, check]) => [key, check(value[key], key, platform)]);
  // All values are strings, numbers or null, so this shallow freeze covers the whole manifest.
  return Object.freeze({
    schema_version: ENGINE_MANIFEST_SCHEMA_VERSION,
    platform,
    ...Object.fromEntries(fields),
  });
}

/**
 * Accepts upper-case hex but keeps lower case, so that later comparisons see one form. For a
 * non-string, `lowered` is false and is refused.
 */
function digest(value: unknown): string {
  const lowered = typeof value === 'string' && value.toLowerCase();
  return isSha256Hex(lowered) ? lowered : refuse('Artifact SHA-256 must contain exactly 64 hex characters');
}

function relativePath(value: unknown, key: string): string {
  return isNormalRelativePath(value) ? value : refuse(`${key} must be a normalized relative path`);
}

function matching(form: RegExp) {
  return (value: unknown, key: string) =>
    typeof value === 'string' && form.test(value) ? value : refuse(`${key} is invalid`);
}

/**
 * On macOS the inner check applies. On other platforms the key must still be present, with null as
 * its value.
 */
function onMacOs<Value>(check: (value: unknown) => Value) {
  return (value: unknown, _key: string, platform: ArtifactPlatform): Value | null => {
    if (isMacOs(platform)) return check(value);
    return value === null ? null : refuse('Mach-O content identity is only valid for macOS artifacts');
  };
}

function location(officialPath: RegExp, what: string) {
  return (value: unknown, key: string): string => {
    // The length is checked before parsing, and an unparseable string gives null instead of
    // throwing.
    const url = typeof value === 'string' && value.length <= MAX_URL_LENGTH ? URL.parse(value) : null;
    if (!url) refuse(`${key} is invalid`);
    // Rebuilding the address from host and path alone exposes any extras: another scheme, a port,
    // credentials, a query or a fragment makes the two differ. A path ending in "?x=1" is refused
    // here.
    if (url.href !== `https://${url.hostname}${url.pathname}`) refuse(`${key} must be a canonical HTTPS URL`);
    if (url.hostname !== RELEASE_HOST || !officialPath.test(url.pathname))
      refuse(`${key} is not an official OpenCode ${what}`);
    return url.href;
  };
}

/**
 * The return type never lets a call stand where a value is expected, and narrows the type after a
 * bare call.
 */
function refuse(message: string): never {
  throw new OpenCodeRuntimeArtifactError(message);
}
