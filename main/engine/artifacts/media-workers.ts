/*
 * Checks the packaged media worker scripts against a manifest of SHA-256 digests and hands out
 * their absolute paths. The manifest is read and validated first, then each listed file is hashed
 * in turn. The paths are returned only once all digests have matched, so one altered library file
 * withholds both scripts.
 */
import path from 'node:path';
import { z } from 'zod';
import { isSha256Hex } from '../../contracts/values/text-forms.ts';
import { OpenCodeRuntimeArtifactError } from '../resources.ts';
import { isNormalRelativePath, readManifest, type ArtifactLocation } from './packaged.ts';
import { verifyArtifact } from './verifier.ts';

const MAX_MANIFEST_BYTES = 256 * 1024;

export const MEDIA_WORKERS_MANIFEST_NAME = 'media-workers.json';
export const MEDIA_WORKER_NAMES = {
  parser: 'ostrel-media-parser.mjs',
  audioDecoder: 'ostrel-audio-decoder.mjs',
} as const;
export type MediaWorkers = Readonly<Record<keyof typeof MEDIA_WORKER_NAMES, string>>;

const relativePath = z.string().refine(isNormalRelativePath);
/**
 * Strict, so an unknown key fails the parse. The last refinement demands an entry for both
 * scripts, because the loader hashes just what the manifest lists and returns these two names
 * regardless.
 */
const ManifestSchema = z.strictObject({
  schema_version: z.literal(1),
  directory: relativePath,
  /** The two scripts, and every file of the libraries beside them. */
  sha256: z
    .record(relativePath, z.string().refine(isSha256Hex))
    .refine((files) => Object.values(MEDIA_WORKER_NAMES).every((name) => name in files)),
});

/** Returns the paths of the verified scripts. */
export async function loadMediaWorkers(
  location: ArtifactLocation,
  signal: AbortSignal,
): Promise<MediaWorkers> {
  const manifestPath = path.join(location.manifestsDirectory, MEDIA_WORKERS_MANIFEST_NAME);
  const manifest = ManifestSchema.parse(
    await readManifest(manifestPath, MAX_MANIFEST_BYTES, 'Media workers', OpenCodeRuntimeArtifactError),
  );
  // Names are relative to the manifest's own directory: with `media`, the key `lib/a.mjs` resolves
  // to `media/lib/a.mjs` below the artifacts directory.
  const at = (name: string) => path.resolve(location.artifactsDirectory, manifest.directory, name);
  for (const [name, sha256] of Object.entries(manifest.sha256)) {
    await verifyArtifact({ filePath: at(name), sha256, label: `Packaged ${name}` }, signal);
  }
  return { parser: at(MEDIA_WORKER_NAMES.parser), audioDecoder: at(MEDIA_WORKER_NAMES.audioDecoder) };
}
