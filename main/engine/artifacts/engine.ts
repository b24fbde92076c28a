/*
 * Finds the packaged engine for a platform and releases its path only once its manifest and its
 * bytes have been checked. The manifest is read and parsed first, then compared with the versions
 * this build is pinned to, and only then is the executable located and verified. On macOS the
 * digest covers normalized content, so that signing does not change it; elsewhere it covers the
 * artifact as it is.
 */
import path from 'node:path';
import {
  OPENCODE_PINNED_VERSION,
  PINNED_CAPABILITY_CONTRACT_VERSION,
  PINNED_PLUGIN_API_VERSION,
} from '../../contracts/agents/engine-names.ts';
import { OpenCodeRuntimeArtifactError, type ArtifactPlatform } from '../resources.ts';
import { parseOpenCodeArtifactManifest, type OpenCodeArtifactManifest } from './engine-manifest.ts';
import { normalizeMachO } from './mach-o.ts';
import { locateExecutable, readManifest, type ArtifactLocation } from './packaged.ts';
import { verifyArtifact } from './verifier.ts';

const MAX_MANIFEST_BYTES = 64 * 1024;

export interface OpenCodeRuntimeArtifact {
  readonly executablePath: string;
  /**
   * The digest that was checked: that of the normalized content on macOS, of the platform artifact
   * elsewhere.
   */
  readonly sha256: string;
  readonly manifest: OpenCodeArtifactManifest;
}

/**
 * Pinned version and platform are both part of the name, so moving the pin also calls for a
 * manifest file under the new name.
 */
export function engineManifestName(platform: ArtifactPlatform): string {
  return `opencode-v${OPENCODE_PINNED_VERSION}-${platform}.json`;
}

export async function loadOpenCodeRuntimeArtifact(
  options: ArtifactLocation & { readonly desktopVersion: string },
  signal: AbortSignal,
): Promise<OpenCodeRuntimeArtifact> {
  signal.throwIfAborted();
  const manifestPath = path.join(options.manifestsDirectory, engineManifestName(options.platform));
  const manifest = parseOpenCodeArtifactManifest(
    await readManifest(manifestPath, MAX_MANIFEST_BYTES, 'OpenCode', OpenCodeRuntimeArtifactError),
  );
  // Every comparison is exact, with no version ranges. The engine and its SDK share one pin, so
  // they have to move together.
  const matches =
    manifest.platform === options.platform &&
    manifest.opencode_version === OPENCODE_PINNED_VERSION &&
    manifest.sdk_version === OPENCODE_PINNED_VERSION &&
    manifest.plugin_api_version === PINNED_PLUGIN_API_VERSION &&
    manifest.capability_contract_version === PINNED_CAPABILITY_CONTRACT_VERSION &&
    manifest.desktop_version === options.desktopVersion;
  if (!matches)
    throw new OpenCodeRuntimeArtifactError('OpenCode compatibility manifest does not match desktop');

  const filePath = await locateExecutable(
    options,
    manifest.artifact_relative_path,
    'OpenCode',
    OpenCodeRuntimeArtifactError,
  );
  // The manifest parser sets this and the content digest to null together, for platforms other
  // than macOS. Both lines therefore choose the same kind of check.
  const byteSize = manifest.mach_o_content_byte_size;
  const sha256 = manifest.mach_o_content_sha256 ?? manifest.platform_artifact_sha256;
  const content = byteSize === null ? undefined : { byteSize, normalize: normalizeMachO };
  // Must be awaited before the return, because the caller takes the path as verified.
  await verifyArtifact({ filePath, sha256, content }, signal);
  return { executablePath: filePath, sha256, manifest };
}
