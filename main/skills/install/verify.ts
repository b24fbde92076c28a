/*
 * Decides whether a package read from the cache, a download or a repair candidate is the requested
 * one. It must first pass validation, then match both the package hash and the manifest hash of
 * the request. Each failure says whether a repair may replace the folder.
 */
import { DESKTOP_SKILL_PACKAGE_LIMITS } from '../package/limits.ts';
import { skillDigest } from '../package/manifest.ts';
import type { SkillPackageSource, ValidatedSkillPackage } from '../package/model.ts';
import { validateSkillPackage } from '../package/validate.ts';
import { fail, type SkillStep } from './failure.ts';
import type { AdmittedRequest } from './request.ts';

/** A folder with one of these was tampered with. It is left as it is, for somebody to look at. */
const UNSAFE_CODES: ReadonlySet<string> = new Set([
  'invalid_path',
  'unsupported_entry_type',
  'case_colliding_path',
  'duplicate_path',
  'file_conflicts_with_descendant',
]);

/** Returns the package when it is valid and exactly the one that was asked for. */
export function verifyPackage(
  source: SkillPackageSource,
  request: AdmittedRequest,
  { stage, origin }: SkillStep,
): ValidatedSkillPackage {
  const validation = validateSkillPackage(source, DESKTOP_SKILL_PACKAGE_LIMITS);
  if (!validation.ok) {
    // One unsafe code among several is enough to rule out a repair. With `missing_skill_document`
    // alone the category is `missing_file` and a repair is allowed; with `duplicate_path` beside
    // it, it is `invalid_package` and not repairable.
    const codes = validation.diagnostics.map(({ code }) => code);
    fail('package_integrity_mismatch', {
      stage: stage === 'cache_read' ? 'cache_validate' : stage,
      origin,
      category: codes.every((code) => code === 'missing_skill_document') ? 'missing_file' : 'invalid_package',
      resourceLocal: true,
      repairable: !codes.some((code) => UNSAFE_CODES.has(code)),
      validationCode: codes[0],
    });
  }
  const observedPackageHash = validation.package.packageHash;
  const observedManifestHash = skillDigest(validation.package.manifest);
  const hashDiffers = observedPackageHash !== request.packageHash;
  const manifestDiffers = observedManifestHash !== request.manifestHash;
  if (!hashDiffers && !manifestDiffers) return validation.package;
  // The package is well formed but a different one, so it can be replaced. If only the package
  // hash differs, the category is `package_hash`.
  return fail('package_integrity_mismatch', {
    stage: ({ cache: 'cache_compare', download: 'archive_compare', candidate: stage } as const)[origin],
    origin,
    category: hashDiffers ? (manifestDiffers ? 'hash_and_manifest' : 'package_hash') : 'manifest',
    resourceLocal: true,
    repairable: true,
    observedPackageHash,
    observedManifestHash,
  });
}
