/*
 * Verifies a packaged Python, the `uv` tools and the Office requirements list, and returns the
 * paths to use them from. Linux platforms go to the system loader, and a platform without a layout
 * gives undefined. For the rest, the manifest must agree with the constants here before a file is
 * touched. Each file must then be available and match its digest, and those digests feed the
 * identity of the runtime.
 */
import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isPlainRecord, isWholeNumberWithin, type PlainRecord } from '../../contracts/values/records.ts';
import { isSha256Hex } from '../../contracts/values/text-forms.ts';
import { sha256 } from '../../support/digest.ts';
import type { ArtifactPlatform } from '../resources.ts';
import { normalizeMachO } from './mach-o.ts';
import { readManifest, type ArtifactLocation } from './packaged.ts';
import { normalizePe } from './pe.ts';
import { loadSystemPython } from './system-python.ts';
import { verifyArtifact, type ContentRule } from './verifier.ts';

const MAX_MANIFEST_BYTES = 16_384;
const PYTHON_VERSION = '3.13.17';
const UV_VERSION = '0.11.16';

/**
 * What differs between platforms. `contentKey` names the manifest field with the content digest
 * and size, `normalize` finds the bytes to blank in that executable format, and `files` holds
 * paths relative to the runtime's directory.
 */
interface PythonLayout {
  readonly directory: string;
  readonly contentKey: string;
  readonly normalize: ContentRule['normalize'];
  readonly needsExecuteBit: boolean;
  readonly files: Readonly<Record<'python' | 'uv' | 'uvx' | 'library', string>>;
}

const LAYOUTS: Partial<Record<ArtifactPlatform, PythonLayout>> = {
  'darwin-arm64': {
    directory: `python/v${PYTHON_VERSION}-uv${UV_VERSION}/darwin-arm64`,
    contentKey: 'mach_o',
    normalize: normalizeMachO,
    needsExecuteBit: true,
    files: {
      python: 'python/bin/python3',
      uv: 'bin/uv',
      uvx: 'bin/uvx',
      library: 'python/lib/libpython3.13.dylib',
    },
  },
  'windows-x64': {
    directory: 'py',
    contentKey: 'pe_content',
    normalize: normalizePe,
    needsExecuteBit: false,
    files: {
      python: 'python/python.exe',
      uv: 'bin/uv.exe',
      uvx: 'bin/uvx.exe',
      library: 'python/python313.dll',
    },
  },
};

export interface PythonRuntime {
  readonly directory: string;
  readonly python: string;
  readonly bin: string;
  readonly office: string;
  /** Names one build of the interpreter; environments are kept for each. */
  readonly identity: string;
}

export const pythonManifestName = (platform: ArtifactPlatform) => `python-runtime-${platform}.json`;

/** Undefined on a platform without a managed Python: agents work there without one. */
export async function loadPythonRuntime(
  location: ArtifactLocation,
  signal: AbortSignal,
): Promise<PythonRuntime | undefined> {
  const { platform } = location;
  const manifestPath = path.join(location.manifestsDirectory, pythonManifestName(platform));
  if (platform.startsWith('linux-')) return loadSystemPython(location, manifestPath, signal);
  // A platform missing from the table leaves here before its manifest is read, so it needs none.
  const layout = LAYOUTS[platform];
  if (!layout) return undefined;
  const manifest = record(await readManifest(manifestPath, MAX_MANIFEST_BYTES, 'Python runtime', Error));
  const expected = {
    schema_version: 1,
    platform,
    python_version: PYTHON_VERSION,
    uv_version: UV_VERSION,
    directory: layout.directory,
  };
  // Values are compared strictly, so a `schema_version` of "1" as text fails. Keys that are not
  // listed here are tolerated.
  if (Object.entries(expected).some(([key, value]) => manifest[key] !== value)) {
    throw new Error('Python runtime manifest does not match this desktop');
  }
  // Resolved up front because `assertAvailable` demands that each file's real path equal the path
  // it is given. A link above this directory would otherwise make each file look unavailable.
  const directory = await realpath(path.join(location.artifactsDirectory, layout.directory));
  const digests: string[] = [];
  // The order of `files` in the layout is the order of `digests`, so reordering its keys changes
  // the identity of an unchanged build.
  for (const [name, relativePath] of Object.entries(layout.files)) {
    const pinned = pinnedContent(record(record(manifest['executables'])[name]), relativePath, layout);
    const filePath = path.join(directory, relativePath);
    // The library is loaded by the interpreter and not run itself, so it needs no execute bit.
    await assertAvailable(filePath, layout.needsExecuteBit && name !== 'library');
    await verifyArtifact({ filePath, ...pinned, label: 'Packaged Python runtime' }, signal);
    digests.push(pinned.sha256);
  }
  const office = path.join(directory, 'office');
  const requirements = digest(manifest['office_requirements_sha256']);
  await verifyArtifact(
    {
      filePath: path.join(office, 'requirements.txt'),
      sha256: requirements,
      label: 'Packaged Office requirements',
    },
    signal,
  );
  // The identity is built from content digests, which leave the signature out, so signing a build
  // does not change it. Another version, platform, executable or requirements list does.
  return {
    directory,
    python: path.join(directory, layout.files.python),
    bin: path.join(directory, 'bin'),
    office,
    identity: sha256(JSON.stringify([platform, PYTHON_VERSION, UV_VERSION, digests, requirements])),
  };
}

/**
 * Turns one manifest entry into the digest and content rule for `verifyArtifact`. The digest
 * returned is the one under `contentKey`; the entry's own `sha256` is checked for form only.
 */
function pinnedContent(entry: PlainRecord, relativePath: string, { contentKey, normalize }: PythonLayout) {
  if (entry['path'] !== relativePath || !isSha256Hex(entry['sha256']))
    throw new Error('Invalid Python runtime executable identity');
  const { sha256: contentDigest, byteSize } = record(entry[contentKey]);
  const pinned = digest(contentDigest);
  // There is no upper limit here because the file's size is not known yet; `normalizePe` later
  // holds the boundary to the size of the image.
  if (!isWholeNumberWithin(byteSize, 1, Infinity)) throw new Error('Invalid Python runtime content boundary');
  return { sha256: pinned, content: { byteSize, normalize } };
}

async function assertAvailable(file: string, needsExecuteBit: boolean): Promise<void> {
  const entry = await lstat(file).catch(() => null);
  const isUsable = entry?.isFile() && (!needsExecuteBit || (entry.mode & 0o111) !== 0);
  // `lstat` rules out a link in the last segment, and the comparison with the real path rules out
  // one in a folder on the way. The order matters: `realpath` rejects for a missing file, and its
  // error would replace this one.
  if (!isUsable || (await realpath(file)) !== file)
    throw new Error('Python runtime executable is unavailable');
}

/**
 * Also used on nested values, so a manifest without `executables`, or without one of the names in
 * it, fails with this message and not with a TypeError.
 */
function record(value: unknown): PlainRecord {
  if (!isPlainRecord(value)) throw new Error('Invalid Python runtime manifest');
  return value;
}

function digest(value: unknown): string {
  if (!isSha256Hex(value)) throw new Error('Invalid Python runtime executable identity');
  return value;
}
