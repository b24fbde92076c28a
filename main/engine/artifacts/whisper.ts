/*
 * Reads the manifest that pins the speech model and the one that pins the runtime for a platform,
 * and verifies the runtime's files. After the identity checks the platform picks one of three
 * ways: macOS takes its digest from a build receipt beside the executable, Windows checks each
 * file of a bundle, and the others hash one whole file. Each way parses the raw manifest again
 * with its own schema, and returns a path only after hashing.
 */
import path from 'node:path';
import { z } from 'zod';
import { LOCAL_VOICE_MODEL_ID } from '../../contracts/ipc/voice.ts';
import { isSha256Hex } from '../../contracts/values/text-forms.ts';
import type { ArtifactPlatform } from '../resources.ts';
import { normalizeMachO } from './mach-o.ts';
import {
  isMacOs,
  isNormalRelativePath,
  isWindows,
  locateExecutable,
  readManifest,
  type ArtifactLocation,
} from './packaged.ts';
import { normalizePe } from './pe.ts';
import { verifyArtifact } from './verifier.ts';

const WHISPER_VERSION = '1.8.6';
const MAX_MANIFEST_BYTES = 64 * 1024;

export const WHISPER_MODEL_MANIFEST_NAME = 'whisper-model-large-v3-turbo-q5_0.json';
export const WHISPER_RUNTIME_IDENTITY = {
  schema_version: 1,
  artifact: 'whisper-runtime',
  version: WHISPER_VERSION,
  license_spdx: 'MIT',
} as const;
export const WHISPER_MODEL_IDENTITY = {
  schema_version: 1,
  artifact: 'whisper-model',
  model_id: LOCAL_VOICE_MODEL_ID,
  file_name: 'ggml-large-v3-turbo-q5_0.bin',
  license_spdx: 'MIT',
} as const;

/** The speech model that this build pins. It is downloaded, not packaged. */
export interface VoiceModel {
  readonly id: string;
  readonly fileName: string;
  readonly bytes: number;
  readonly sha256: string;
}

class WhisperArtifactError extends Error {
  override readonly name = 'WhisperArtifactError';
  readonly code = 'whisper-artifact-invalid';
}

const digest = z.string().refine(isSha256Hex);
const relativePath = z.string().refine(isNormalRelativePath);
const size = z.int().min(1);
/**
 * Makes a schema that demands exact values: `{ distribution: 'source-build' }` accepts just that
 * text under that key. Other keys are tolerated and dropped from the result, so several schemas
 * can check the same manifest in turn.
 */
const having = (identity: object) =>
  z.object(Object.fromEntries(Object.entries(identity).map(([key, value]) => [key, z.literal(value)])));

/**
 * Both halves must hold, and the result has the keys of both.
 */
const ModelSchema = z.object({ byte_size: size, sha256: digest }).and(having(WHISPER_MODEL_IDENTITY));
/**
 * Parsing drops keys that are not named here. `verifySourceBuild` relies on this, as it demands
 * that the receipt repeat each key of the result.
 */
const SourceBuildSchema = z.object({
  source_archive_sha256: digest,
  build_recipe_sha256: digest,
  artifact_relative_path: relativePath,
});
const SOURCE_BUILD = having({ distribution: 'source-build' });
const ReceiptSchema = z.object({ mach_o_content_sha256: digest, mach_o_content_byte_size: size });
const PrebuiltSchema = z.object({
  distribution: z.literal('official-prebuilt'),
  entrypoint_relative_path: relativePath,
  files: z
    .array(
      z.object({
        artifact_relative_path: relativePath,
        pe_content_sha256: digest,
        pe_content_byte_size: size,
      }),
    )
    .min(1)
    .max(16),
});
const UnsignedSchema = z.object({
  distribution: z.literal('unsigned'),
  artifact_relative_path: relativePath,
  artifact_sha256: digest,
});

export function whisperManifestName(platform: ArtifactPlatform): string {
  return `whisper-runtime-v${WHISPER_VERSION}-${platform}.json`;
}

const read = (file: string) => readManifest(file, MAX_MANIFEST_BYTES, 'Whisper', WhisperArtifactError);
const locate = (location: ArtifactLocation, file: string) =>
  locateExecutable(location, file, 'Whisper', WhisperArtifactError);

/**
 * Wraps a failed parse in this module's error and keeps the schema's error as the cause, which
 * tells the field at fault.
 */
function parse<Value>(schema: z.ZodType<Value>, value: unknown, label: string): Value {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  throw new WhisperArtifactError(`Whisper ${label} is incompatible`, { cause: result.error });
}

export async function loadVoiceModel({ manifestsDirectory }: ArtifactLocation): Promise<VoiceModel> {
  const manifest = await read(path.join(manifestsDirectory, WHISPER_MODEL_MANIFEST_NAME));
  const { byte_size: bytes, sha256 } = parse(ModelSchema, manifest, 'model manifest identity');
  // Id and file name can come from the constants, since the parse has just proved the manifest's
  // values equal to them.
  return { id: WHISPER_MODEL_IDENTITY.model_id, fileName: WHISPER_MODEL_IDENTITY.file_name, bytes, sha256 };
}

/** Returns the path of the verified executable. Nothing is cached. */
export async function loadWhisperRuntime(location: ArtifactLocation, signal: AbortSignal): Promise<string> {
  // The manifest reads below take no signal, so an abort that came earlier is caught here.
  signal.throwIfAborted();
  const { platform, manifestsDirectory } = location;
  const manifest = await read(path.join(manifestsDirectory, whisperManifestName(platform)));
  // Serves as a gate only. The result is discarded because it lacks the fields that the verifiers
  // need, and they get the raw manifest.
  parse(having({ ...WHISPER_RUNTIME_IDENTITY, platform }), manifest, 'runtime manifest identity');
  // A missing or incompatible model manifest stops the runtime from loading too. The model file
  // itself is not looked at.
  await loadVoiceModel(location);
  // The platform decides, not the manifest's `distribution`: a Windows manifest that says
  // `unsigned` fails the schema of `verifyPrebuilt`.
  const verify = isMacOs(platform)
    ? verifySourceBuild
    : isWindows(platform)
      ? verifyPrebuilt
      : verifyUnsigned;
  return verify(location, manifest, signal);
}

async function verifySourceBuild(location: ArtifactLocation, manifest: unknown, signal: AbortSignal) {
  parse(SOURCE_BUILD, manifest, 'source-build manifest');
  const source = parse(SourceBuildSchema, manifest, 'source-build manifest');
  const filePath = await locate(location, source.artifact_relative_path);
  // Ties the receipt to the manifest: it must repeat the archive digest, the recipe digest and the
  // artifact path, so the receipt of another build is refused. The 2 is the schema version of the
  // receipt; the manifest's own is 1.
  const identity = having({
    ...source,
    schema_version: 2,
    artifact: 'whisper-runtime-build-receipt',
    version: WHISPER_VERSION,
    platform: location.platform,
  });
  // The receipt's name is that of the executable with a suffix: `bin/tool` has
  // `bin/tool.receipt.json`.
  const receipt = parse(ReceiptSchema.and(identity), await read(`${filePath}.receipt.json`), 'build receipt');
  const content = { byteSize: receipt.mach_o_content_byte_size, normalize: normalizeMachO };
  const label = 'Packaged Whisper runtime';
  await verifyArtifact({ filePath, sha256: receipt.mach_o_content_sha256, content, label }, signal);
  return filePath;
}

async function verifyPrebuilt(location: ArtifactLocation, manifest: unknown, signal: AbortSignal) {
  const { entrypoint_relative_path: entry, files } = parse(PrebuiltSchema, manifest, 'prebuilt manifest');
  // Without this check the whole bundle could match while the returned entrypoint had not been
  // hashed. The paths are compared as text, so both must be spelled alike.
  if (!files.some((file) => file.artifact_relative_path === entry)) {
    throw new WhisperArtifactError('Whisper runtime entrypoint is absent from its bundle');
  }
  // Files are checked one after another, and the first that fails ends the load, so no path is
  // returned for a bundle that matches in part.
  for (const file of files) {
    const filePath = await locate(location, file.artifact_relative_path);
    const content = { byteSize: file.pe_content_byte_size, normalize: normalizePe };
    const label = 'Packaged Whisper runtime file';
    await verifyArtifact({ filePath, sha256: file.pe_content_sha256, content, label }, signal);
  }
  // Turns the entry into an absolute path, with the same checks on disk that it passed in the
  // loop.
  return locate(location, entry);
}

/** Where executables are not signed, the whole file counts. */
async function verifyUnsigned(location: ArtifactLocation, manifest: unknown, signal: AbortSignal) {
  const pinned = parse(UnsignedSchema, manifest, 'runtime manifest');
  const filePath = await locate(location, pinned.artifact_relative_path);
  // No content rule is given, so `digestArtifact` reads up to the file's full size and a single
  // appended byte changes the digest.
  await verifyArtifact(
    { filePath, sha256: pinned.artifact_sha256, label: 'Packaged Whisper runtime' },
    signal,
  );
  return filePath;
}
