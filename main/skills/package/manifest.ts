import { isPlainRecord } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { sha256 } from '../../support/digest.ts';
import type { SkillManifestFile, SkillPackageManifest } from './model.ts';

/** The package hash is the digest of the manifest's JSON, so the order of the keys here is part of the format. */
export function createSkillPackageManifest(packageName: string, files: readonly SkillManifestFile[]) {
  const manifest: SkillPackageManifest = {
    schemaVersion: 1,
    packageName,
    totalBytes: files.reduce((total, { size }) => total + size, 0),
    files: files.map((file) => ({ path: file.path, size: file.size, sha256: file.sha256 })),
  };
  return { manifest, packageHash: sha256(JSON.stringify(manifest)) };
}

/** For comparing values whatever the order of their keys. Unlike `canonicalJson` it sorts by code units. */
function canonicalSkillJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalSkillJson).join(',')}]`;
  if (!isPlainRecord(value)) return JSON.stringify(value);
  const members = Object.keys(value)
    .toSorted(compareCodeUnits)
    .map((key) => `${JSON.stringify(key)}:${canonicalSkillJson(value[key])}`);
  return `{${members.join(',')}}`;
}

export function isSameSkillJson(left: unknown, right: unknown): boolean {
  return canonicalSkillJson(left) === canonicalSkillJson(right);
}

export function skillDigest(value: unknown): string {
  return sha256(canonicalSkillJson(value));
}
