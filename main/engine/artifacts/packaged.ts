/*
 * Holds the steps that artifact loaders share: reading a size-limited JSON manifest, and turning a
 * relative path into an executable on disk. Both throw the error class that the caller passes in,
 * so a refusal carries the caller's own type. Neither compares a digest; that is left to the
 * caller.
 */
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { parseJson } from '../../contracts/values/json.ts';
import { isInside } from '../../support/contained-path.ts';
import { NoPlainFileError, readSteadyFile } from '../../support/steady-file.ts';
import type { ArtifactPlatform } from '../resources.ts';

const MAX_RELATIVE_PATH_LENGTH = 240;

/** Where manifests say that programs came from. It can never exist: a release names its own host here. */
export const RELEASE_HOST = 'releases.invalid';

export interface ArtifactLocation {
  readonly platform: ArtifactPlatform;
  readonly manifestsDirectory: string;
  readonly artifactsDirectory: string;
}

type Refusal = new (message: string) => Error;

export const isMacOs = (platform: ArtifactPlatform) => platform.startsWith('darwin-');
export const isWindows = (platform: ArtifactPlatform) => platform === 'windows-x64';

/**
 * An empty segment stands for several bad forms at once: the empty string, a doubled slash, and a
 * slash at either end, as `/bin/uv` splits into '', 'bin' and 'uv'. Backslashes are refused
 * because Windows takes them as separators, which the split on `/` would not see.
 */
export function isNormalRelativePath(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= MAX_RELATIVE_PATH_LENGTH &&
    !value.includes('\\') &&
    value.split('/').every((segment) => !['', '.', '..'].includes(segment))
  );
}

/** `name` begins each refusal. */
export async function readManifest(
  file: string,
  maxBytes: number,
  name: string,
  Refusal: Refusal,
): Promise<unknown> {
  const bytes = await readSteadyFile(file, maxBytes).catch((error: unknown) => {
    if (error instanceof NoPlainFileError) return null;
    throw error;
  });
  if (bytes === null) throw new Refusal(`${name} manifest is not a bounded regular file`);
  const manifest = parseJson(bytes.toString());
  // JSON text cannot yield undefined, so a manifest of plain `null` gets past this line and
  // callers must check the shape themselves.
  if (manifest === undefined) throw new Refusal(`${name} manifest is not valid JSON`);
  return manifest;
}

export async function locateExecutable(
  { platform, artifactsDirectory }: ArtifactLocation,
  relativePath: string,
  name: string,
  Refusal: Refusal,
): Promise<string> {
  const file = path.resolve(artifactsDirectory, relativePath);
  if (!isInside(artifactsDirectory, file))
    throw new Refusal(`${name} runtime path escapes its artifact directory`);
  // `lstat` does not follow links, so a symbolic link fails the next check even when its target is
  // a regular file.
  const entry = await lstat(file);
  if (!entry.isFile()) throw new Refusal(`${name} runtime artifact is not a regular file`);
  // One execute bit of the three is enough: 0o644 & 0o111 is 0 and is refused, 0o744 passes.
  if (!isWindows(platform) && (entry.mode & 0o111) === 0)
    throw new Refusal(`${name} runtime artifact is not executable`);
  return file;
}
