/*
 * Describes a reserved skill upload and reads and updates its row. RESERVATION is the input schema
 * of the reserving command, and the accepted input is kept as JSON in the row, from where
 * findUpload restores it for storing, validating and publishing.
 */
import { z } from 'zod';
import { SHA256_HEX_PATTERN } from '../../../main/contracts/values/text-forms.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS } from '../../../main/skills/package.ts';
import { uuid } from '../procedures/procedure.ts';
import type { Database } from '../store/database.ts';

export const SKILL_BUCKET = 'skill-packages';

const hash = z.string().regex(SHA256_HEX_PATTERN);
const object = z.record(z.string(), z.json());

/** What a member says of a package before they send it. */
export const RESERVATION = {
  command_key: z.string().min(8).max(200),
  expected_branch_content_hash: hash.nullable(),
  expected_branch_revision: z.int().min(1).nullable(),
  skill_archive_sha256: hash,
  skill_byte_size: z.int().min(1).max(NATIVE_SKILL_PACKAGE_LIMITS.maxArchiveBytes),
  skill_compatibility: object,
  skill_description: z.string().min(1).max(1024),
  skill_display_name: z.string().min(1).max(160),
  skill_package_hash: hash,
  skill_package_manifest: object,
  skill_slug: z
    .string()
    .max(64)
    .regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/),
  target_library_branch_id: uuid.nullable(),
  target_organization_id: uuid,
};
export type Reservation = z.output<z.ZodObject<typeof RESERVATION>>;

export interface SkillUpload {
  readonly id: string;
  readonly path: string;
  /**
   * Starts as "reserved"; validation makes it "ready" or "rejected", and only "ready" can become
   * "published".
   */
  readonly state: 'reserved' | 'ready' | 'rejected' | 'published';
  readonly reservation: Reservation;
}

/**
 * Equal archives of one organization share a path, those of two organizations never do.
 */
export const objectPathOf = (organizationId: string, archiveSha256: string) =>
  `${organizationId}/${archiveSha256}/package.zip`;

/**
 * The column name goes into the SQL as text, which its type limits to two words, while the value
 * is bound. An upload of another member is simply not found.
 */
export function findUpload(
  database: Database,
  member: string,
  by: 'id' | 'path',
  value: string,
): SkillUpload | undefined {
  const row = database.get<Omit<SkillUpload, 'reservation'> & { reservation: string }>(
    `SELECT id, path, state, reservation FROM skill_uploads WHERE account_id = :member AND ${by} = :value`,
    { member, value },
  );
  // The cast relies on the schema having checked the input before it was stored.
  return row && { ...row, reservation: JSON.parse(row.reservation) as Reservation };
}

export function setUploadState(database: Database, id: string, state: SkillUpload['state']): void {
  database.run('UPDATE skill_uploads SET state = :state WHERE id = :id', { id, state });
}
