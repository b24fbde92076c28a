/*
 * Turns the host's platform and the application's base folders into the platform name and the
 * paths that the engine is loaded from. Both resolvers only compute and never touch the disk, so a
 * returned path need not exist yet. An unsupported platform raises the coded error, while a
 * relative base folder raises a plain TypeError.
 */
import path from 'node:path';

export const ARTIFACT_PLATFORMS = [
  'darwin-arm64',
  'darwin-x64',
  'linux-arm64',
  'linux-x64',
  'windows-x64',
] as const;
export type ArtifactPlatform = (typeof ARTIFACT_PLATFORMS)[number];

export class OpenCodeRuntimeArtifactError extends Error {
  override readonly name = 'OpenCodeRuntimeArtifactError';
  readonly code = 'opencode-runtime-artifact-invalid';
}

export function resolveOpenCodeArtifactPlatform(system: string, architecture: string): ArtifactPlatform {
  // Node reports Windows as win32 while the list says windows. So win32 with x64 becomes
  // windows-x64 and is found, but win32 with arm64 becomes windows-arm64, which the list lacks,
  // and throws.
  const name = `${system === 'win32' ? 'windows' : system}-${architecture}`;
  const platform = ARTIFACT_PLATFORMS.find((one) => one === name);
  if (platform) return platform;
  throw new OpenCodeRuntimeArtifactError(
    `No packaged OpenCode runtime is configured for ${system}-${architecture}`,
  );
}

export interface OpenCodeDesktopResourcePaths {
  readonly manifestsDirectory: string;
  readonly artifactsDirectory: string;
  readonly runtimeRootDirectory: string;
  /** Where the application's own program lies. */
  readonly programDirectory: string;
}

interface DesktopPlaces {
  readonly packaged: boolean;
  readonly resourcesPath: string;
  readonly applicationPath: string;
  readonly userDataPath: string;
}

export function resolveOpenCodeDesktopResourcePaths(places: DesktopPlaces): OpenCodeDesktopResourcePaths {
  const { packaged, resourcesPath, applicationPath, userDataPath } = places;
  if (![resourcesPath, applicationPath, userDataPath].every((one) => path.isAbsolute(one))) {
    throw new TypeError('OpenCode desktop resource paths must be absolute');
  }
  // Unpackaged with applicationPath /app, the manifests resolve to /app/out/manifests, while
  // programDirectory stays /app.
  const built = packaged ? resourcesPath : path.join(applicationPath, 'out');
  return Object.freeze({
    manifestsDirectory: path.resolve(built, 'manifests'),
    artifactsDirectory: path.resolve(built, 'artifacts'),
    runtimeRootDirectory: path.resolve(userDataPath, 'harness', 'opencode'),
    programDirectory: packaged ? resourcesPath : applicationPath,
  });
}
