/*
 * Finds the packaged ripgrep executable for one platform and returns its path once its digest
 * matches the manifest. The manifest is parsed into a relative path and a pinned digest, the path
 * is checked on disk, and the file is hashed last. On macOS and Windows the digest that counts is
 * that of the content without its signature; elsewhere it is that of the whole file.
 */
import path from 'node:path';
import {
  hasExactKeys,
  isPlainRecord,
  isWholeNumberWithin,
  type PlainRecord,
} from '../../contracts/values/records.ts';
import { isSha256Hex } from '../../contracts/values/text-forms.ts';
import type { ArtifactPlatform } from '../resources.ts';
import { normalizeMachO } from './mach-o.ts';
import {
  isMacOs,
  isNormalRelativePath,
  isWindows,
  locateExecutable,
  readManifest,
  RELEASE_HOST,
  type ArtifactLocation,
} from './packaged.ts';
import { normalizePe } from './pe.ts';
import { verifyArtifact, type PinnedArtifact } from './verifier.ts';

const PINNED_RIPGREP_VERSION = '15.0.0';
const MAX_MANIFEST_BYTES = 32 * 1024;

export const RIPGREP_RELEASE_URL = `https://${RELEASE_HOST}/ripgrep/releases/download/${PINNED_RIPGREP_VERSION}/`;
/**
 * Serves twice: its keys become required manifest keys, and `parseManifest` compares its values. A
 * field added here is therefore demanded of each manifest at once.
 */
export const RIPGREP_IDENTITY = {
  schema_version: 2,
  artifact: 'ripgrep',
  version: PINNED_RIPGREP_VERSION,
  license_spdx: 'MIT OR Unlicense',
} as const;

/**
 * The fields of both signed formats belong to the set on each platform; a format that does not
 * apply has null in them.
 */
const MANIFEST_KEYS = [
  ...Object.keys(RIPGREP_IDENTITY),
  'platform',
  'source_archive_url',
  'source_archive_sha256',
  'archive_entry',
  'artifact_relative_path',
  'artifact_sha256',
  'mach_o_content_sha256',
  'mach_o_content_byte_size',
  'pe_content_sha256',
  'pe_content_byte_size',
];

/**
 * `key` is a prefix: `pe_content` leads to the manifest fields `pe_content_sha256` and
 * `pe_content_byte_size`. The two platform tests exclude each other, so at most one row applies.
 */
const SIGNED_FORMATS = [
  { name: 'Mach-O', key: 'mach_o_content', appliesTo: isMacOs, normalize: normalizeMachO },
  { name: 'PE', key: 'pe_content', appliesTo: isWindows, normalize: normalizePe },
];

class RipgrepRuntimeArtifactError extends Error {
  override readonly name = 'RipgrepRuntimeArtifactError';
  readonly code = 'ripgrep-runtime-artifact-invalid';
}

export function ripgrepManifestName(platform: ArtifactPlatform): string {
  return `ripgrep-v${PINNED_RIPGREP_VERSION}-${platform}.json`;
}

/** Returns the path of the verified executable. */
export async function loadRipgrepRuntimeArtifact(
  location: ArtifactLocation,
  signal: AbortSignal,
): Promise<string> {
  // Reading the manifest takes no signal, so an abort that came earlier is caught here.
  signal.throwIfAborted();
  const manifestPath = path.join(location.manifestsDirectory, ripgrepManifestName(location.platform));
  const manifest = await readManifest(
    manifestPath,
    MAX_MANIFEST_BYTES,
    'ripgrep',
    RipgrepRuntimeArtifactError,
  );
  // `pinned` holds the digest and, for a signed format, the content rule; both go to
  // `verifyArtifact` as they are.
  const { relativePath, ...pinned } = parseManifest(manifest, location.platform);
  const filePath = await locateExecutable(location, relativePath, 'ripgrep', RipgrepRuntimeArtifactError);
  await verifyArtifact({ filePath, ...pinned, label: 'Packaged ripgrep artifact' }, signal);
  return filePath;
}

/**
 * `refuse` returns never, so each check also narrows the type for the lines below it.
 */
function parseManifest(manifest: unknown, platform: ArtifactPlatform) {
  if (!isPlainRecord(manifest)) refuse('ripgrep manifest must be an object');
  if (!hasExactKeys(manifest, MANIFEST_KEYS)) refuse('ripgrep manifest has unexpected fields');
  if (Object.entries(RIPGREP_IDENTITY).some(([key, value]) => manifest[key] !== value)) {
    refuse('ripgrep manifest identity is incompatible');
  }
  if (manifest['platform'] !== platform) refuse('ripgrep manifest platform does not match desktop');
  const {
    artifact_sha256: sha256,
    artifact_relative_path: relativePath,
    source_archive_url: source,
  } = manifest;
  if (!isSha256Hex(manifest['source_archive_sha256']))
    refuse('source_archive_sha256 is not a SHA-256 digest');
  if (!isSha256Hex(sha256)) refuse('artifact_sha256 is not a SHA-256 digest');
  const signed = signedContent(manifest, platform);
  if (!isNormalRelativePath(manifest['archive_entry'])) refuse('ripgrep archive entry is unsafe');
  if (!isNormalRelativePath(relativePath)) refuse('ripgrep artifact path is unsafe');
  // The parsed form is compared because parsing resolves dot segments: a source ending in
  // `download/15.0.0/../x` becomes `download/x` and loses the pinned prefix. Text that is no URL
  // parses to null, which makes the negated condition true and is refused as well.
  if (typeof source !== 'string' || !URL.parse(source)?.href.startsWith(RIPGREP_RELEASE_URL)) {
    refuse('ripgrep source is not the pinned official release');
  }
  // `signed` is spread last so that its content digest replaces the whole-file `sha256`. Where it
  // is null, the spread adds nothing and the whole-file digest stays.
  return { relativePath, sha256, ...signed };
}

/** Null where executables are not signed: the whole file counts there. */
function signedContent(
  manifest: PlainRecord,
  platform: ArtifactPlatform,
): Pick<PinnedArtifact, 'sha256' | 'content'> | null {
  let signed = null;
  for (const { name, key, appliesTo, normalize } of SIGNED_FORMATS) {
    const { [`${key}_sha256`]: sha256, [`${key}_byte_size`]: byteSize } = manifest;
    // A format that applies needs a digest and a size of at least 1. One that does not apply must
    // have null for both, so a Linux manifest with a PE digest is refused, and one with four nulls
    // gives null.
    if (appliesTo(platform) && isSha256Hex(sha256) && isWholeNumberWithin(byteSize, 1, Infinity)) {
      signed = { sha256, content: { byteSize, normalize } };
    } else if (appliesTo(platform) || sha256 !== null || byteSize !== null) {
      refuse(`ripgrep ${name} content authority is incompatible`);
    }
  }
  return signed;
}

function refuse(message: string): never {
  throw new RipgrepRuntimeArtifactError(message);
}
