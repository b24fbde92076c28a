/*
 * Describes a Python that is already installed on the machine, at the absolute path that a
 * manifest names. A missing manifest or interpreter gives undefined, while a malformed manifest or
 * a requirements file with another digest throws. The result has the same fields as that of a
 * packaged runtime, so callers can treat both alike.
 */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { isSha256Hex } from '../../contracts/values/text-forms.ts';
import { sha256 } from '../../support/digest.ts';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { isNormalRelativePath, readManifest, type ArtifactLocation } from './packaged.ts';
import { verifyArtifact } from './verifier.ts';

const MAX_MANIFEST_BYTES = 4096;

const ManifestSchema = z.strictObject({
  schema_version: z.literal(1),
  system_interpreter: z.string().refine((file) => path.isAbsolute(file)),
  directory: z.string().refine(isNormalRelativePath),
  office_requirements_sha256: z.string().refine(isSha256Hex),
});
export type SystemPythonManifest = z.infer<typeof ManifestSchema>;

/** Linux has no packaged Python. A development build names the system's, where that has the Office packages. */
export async function loadSystemPython(
  location: ArtifactLocation,
  manifestPath: string,
  signal: AbortSignal,
) {
  // Asked before reading, because `readManifest` throws for a file that it cannot read, and here a
  // missing manifest is a normal case.
  if (!(await lstatIfPresent(manifestPath))) return undefined;
  const manifest = ManifestSchema.parse(
    await readManifest(manifestPath, MAX_MANIFEST_BYTES, 'Python runtime', Error),
  );
  const { system_interpreter: python, office_requirements_sha256: requirements } = manifest;
  if (!(await lstatIfPresent(python))) return undefined;
  const directory = await realpath(path.join(location.artifactsDirectory, manifest.directory));
  const office = path.join(directory, 'office');
  const filePath = path.join(office, 'requirements.txt');
  await verifyArtifact({ filePath, sha256: requirements, label: 'Packaged Office requirements' }, signal);
  // The interpreter enters by its path and the packages by the digest of their list, so a change
  // of either gives a new identity.
  const identity = sha256(JSON.stringify([location.platform, python, requirements]));
  return { directory, python, bin: path.join(directory, 'bin'), office, identity };
}
