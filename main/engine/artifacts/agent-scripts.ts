/*
 * Loads the manifest of the packaged agent scripts, checks the listed files against their digests
 * and hands back the folder they lie in. The folder is returned only after every listed script has
 * passed, so a caller that gets a path can build file names from the exported table.
 */
import path from 'node:path';
import { z } from 'zod';
import { OSTREL_METADATA_PLUGIN_FILE_NAME } from '../../contracts/agents/engine-names.ts';
import { isSha256Hex } from '../../contracts/values/text-forms.ts';
import { OpenCodeRuntimeArtifactError } from '../resources.ts';
import { isNormalRelativePath, readManifest, type ArtifactLocation } from './packaged.ts';
import { verifyArtifact } from './verifier.ts';

const MAX_MANIFEST_BYTES = 16 * 1024;

export const AGENT_SCRIPTS_MANIFEST_NAME = 'agent-scripts.json';

/** Our own programs on the agents' side, each one bundle. They lie in one folder. */
export const AGENT_SCRIPT_NAMES = {
  plugin: 'ostrel-opencode-plugin.js',
  metadataPlugin: OSTREL_METADATA_PLUGIN_FILE_NAME,
  agentData: 'ostrel-data.js',
  scriptRunner: 'ostrel-script-runner.js',
} as const;

/**
 * Unknown fields and script names outside the table are refused. The folder must be a normal
 * relative path, because it is joined to the artifacts directory below.
 */
const ManifestSchema = z.strictObject({
  schema_version: z.literal(1),
  directory: z.string().refine(isNormalRelativePath),
  sha256: z.record(z.enum(Object.values(AGENT_SCRIPT_NAMES)), z.string().refine(isSha256Hex)),
});

/** Returns the folder of the verified scripts. */
export async function loadAgentScripts(location: ArtifactLocation, signal: AbortSignal): Promise<string> {
  const manifestPath = path.join(location.manifestsDirectory, AGENT_SCRIPTS_MANIFEST_NAME);
  // The read is bounded by size, and the schema is applied before any value is used as a path.
  const manifest = ManifestSchema.parse(
    await readManifest(manifestPath, MAX_MANIFEST_BYTES, 'Agent scripts', OpenCodeRuntimeArtifactError),
  );
  const directory = path.resolve(location.artifactsDirectory, manifest.directory);
  // The files are verified side by side. The first failure rejects the whole load, so no folder is
  // returned when one script is wrong.
  await Promise.all(
    Object.entries(manifest.sha256).map(([name, sha256]) =>
      verifyArtifact({ filePath: path.join(directory, name), sha256, label: `Packaged ${name}` }, signal),
    ),
  );
  return directory;
}
