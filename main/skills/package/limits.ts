/**
 * Sets the bounds on size, count and depth for packages and checks them once, when the module
 * loads. A set that contradicts itself throws at that point, so code handed one of the constants
 * can rely on the relations between the fields.
 */
const MIB = 1024 * 1024;

export interface SkillPackageLimits {
  readonly maxArchiveBytes: number;
  /** Files, folders and refused entries all count. */
  readonly maxEntries: number;
  readonly maxFileBytes: number;
  readonly maxFrontmatterBytes: number;
  readonly maxMetadataEntries: number;
  readonly maxPathBytes: number;
  /**
   * Counts path segments, the file name included: 'docs/a.md' has depth 2.
   */
  readonly maxPathDepth: number;
  readonly maxTotalBytes: number;
}

function defineSkillPackageLimits(limits: SkillPackageLimits): SkillPackageLimits {
  for (const [field, value] of Object.entries(limits)) {
    if (!Number.isSafeInteger(value) || value < 1) {
      throw new RangeError(`${field} must be a positive safe integer.`);
    }
  }
  if (limits.maxFileBytes > limits.maxTotalBytes) {
    throw new RangeError('maxFileBytes cannot exceed maxTotalBytes.');
  }
  if (limits.maxFrontmatterBytes > limits.maxFileBytes) {
    throw new RangeError('maxFrontmatterBytes cannot exceed maxFileBytes.');
  }
  // Freezes a copy, so the object passed in stays as it was.
  return Object.freeze({ ...limits });
}

/** For what is installed for the engine. */
export const DESKTOP_SKILL_PACKAGE_LIMITS = defineSkillPackageLimits({
  maxArchiveBytes: 25 * MIB,
  maxEntries: 512,
  maxFileBytes: 25 * MIB,
  maxFrontmatterBytes: 64 * 1024,
  maxMetadataEntries: 64,
  maxPathBytes: 240,
  maxPathDepth: 32,
  maxTotalBytes: 25 * MIB,
});

/** For what members and agents write. */
export const NATIVE_SKILL_PACKAGE_LIMITS = defineSkillPackageLimits({
  ...DESKTOP_SKILL_PACKAGE_LIMITS,
  maxEntries: 500,
});
