/*
 * Checks the skill pins saved in a task's configuration and turns them into the versions that a
 * launch takes along. The pin list is validated as a whole, each pin is then matched against the
 * versions passed in, and duplicates are dropped from the result. One invalid or unresolvable pin
 * fails the entire launch with an error.
 */
import { z } from 'zod';
import { ProductBoundaryError } from '../product/boundary-error.ts';
import { areDistinct } from '../values/distinct.ts';
import { UuidSchema } from '../values/identifiers.ts';
import type { PlainRecord } from '../values/records.ts';
import { SHA256_HEX_PATTERN } from '../values/text-forms.ts';
import { compareCodeUnits } from '../values/text.ts';

export const MAX_SKILL_PINS = 32;

const SkillPinSchema = z.object({
  library_branch_id: UuidSchema,
  lineage_root_id: UuidSchema,
  revision: z.int().positive(),
  content_hash: z.string().regex(SHA256_HEX_PATTERN),
  storage_object_path: z
    .string()
    .min(1)
    .max(1024)
    .refine((path) => !path.includes('\0')),
});
export type SkillPin = z.infer<typeof SkillPinSchema>;

/**
 * Distinct by branch only: two pins of different branches in one family are valid and may resolve
 * to the same version.
 */
const SkillPinsSchema = z
  .array(SkillPinSchema)
  .max(MAX_SKILL_PINS)
  .refine((pins) => areDistinct(pins.map((pin) => pin.library_branch_id)));

interface SkillIdentity {
  readonly libraryBranchId: string;
  readonly lineageRootId: string;
}

interface PermittedSkill extends SkillIdentity {
  readonly revision: number;
  readonly contentHash: string;
  readonly standard: boolean;
  readonly createdAt: number | null;
}

/** A stored skill, pinned to one version, or null when any part of it is not what it should be. */
export function trustedSkillPin(value: unknown): SkillPin | null {
  return SkillPinSchema.safeParse(value).data ?? null;
}

function newestSkill<Skill extends PermittedSkill>(versions: readonly Skill[]): Skill | null {
  // A null createdAt counts as -1 and so sorts behind any time from 0 on. Equal times fall through
  // to the branch id, so the order of the list does not decide between two branches.
  const newestFirst = versions.toSorted(
    (left, right) =>
      (right.createdAt ?? -1) - (left.createdAt ?? -1) ||
      compareCodeUnits(left.libraryBranchId, right.libraryBranchId),
  );
  return newestFirst[0] ?? null;
}

/** The pinned branch while the member may use it, else the newest standard version of its family. */
export function resolveSkillDependency<Skill extends PermittedSkill>(
  pin: SkillIdentity,
  versions: readonly Skill[],
): Skill | null {
  return (
    versions.find(({ libraryBranchId }) => libraryBranchId === pin.libraryBranchId) ??
    newestSkill(
      versions.filter(({ standard, lineageRootId }) => standard && lineageRootId === pin.lineageRootId),
    )
  );
}

/** The skills that a launch of the task brings along. */
export function resolveTaskLaunchSkillSelections(
  configuration: PlainRecord | null,
  versions: readonly PermittedSkill[],
) {
  // A missing configuration or a missing reference list means no pins and an empty result, not an
  // error.
  const { data: pins } = SkillPinsSchema.safeParse(configuration?.['skill_references'] ?? []);
  if (!pins) throw new ProductBoundaryError('unavailable', 'The saved skill selection is invalid.');
  // Only the two ids are taken from a pin; the revision and hash returned are those of the version
  // found.
  const resolved = pins.map(({ library_branch_id: libraryBranchId, lineage_root_id: lineageRootId }) => {
    const version = resolveSkillDependency({ libraryBranchId, lineageRootId }, versions);
    if (version) return version;
    const message = "A selected skill is no longer available. Update the task's skills before running it.";
    throw new ProductBoundaryError('forbidden', message, true);
  });
  // The set compares by reference, which works because resolving returns the element of the
  // versions list itself and not a copy.
  return [...new Set(resolved)].map(({ libraryBranchId, revision, contentHash }) => ({
    libraryBranchId,
    revision,
    contentHash,
  }));
}
