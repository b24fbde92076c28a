/*
 * Reads skills, loads the governed skill set, downloads packages, and sends the commands that
 * publish skills and fork or standardize branches. Publishing takes two calls in order: a
 * reservation gives an intent id and an object path, and the publish command then names that
 * intent. A download is pinned to a revision and content hash, which are checked before and after
 * the transfer. Arguments are turned into the snake_case names of the remote procedures, and
 * replies are mapped or checked before they are returned.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { isUuid, UuidSchema } from '../../contracts/values/identifiers.ts';
import { ContentHashSchema } from '../../contracts/values/text-forms.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import { mapLibraryBranch, mapSkill, type LibraryBranch, type LibrarySkill } from '../mappers/library.ts';
import { checkedProjectId } from '../shared/argument-checks.ts';
import { SKILL_COLUMNS } from '../shared/columns.ts';
import { asRow, checkedReply, invalidArgument } from '../shared/replies.ts';
import { positiveRevision, uuidOrNull } from '../shared/row-schemas.ts';
import { asHash, asJsonObject, asTimestamp, invalidRow, type JsonObject } from '../shared/row-values.ts';
import { edgeCall, type RepositoryTransport } from '../shared/transport.ts';
import { loadBranch } from './branches.ts';
import { readDetail, readDetails } from './detail-reads.ts';

/**
 * Applies in both directions: to the branch ids a caller may ask for and to the entries a reply
 * may hold.
 */
const GOVERNED_SKILL_SET_LIMIT = 500;
const MALFORMED_SKILLS = 'Governed skill set is malformed.';

/**
 * Shared by the single and the bulk read. Rows are found by library_branch_id, so both take the id
 * of the branch and not one of the skill row.
 */
const skills = { table: 'skills', columns: SKILL_COLUMNS, idColumn: 'library_branch_id', map: mapSkill };

export function loadSkill(
  transport: CloudTransport,
  organizationId: string,
  branchId: string,
  signal?: AbortSignal,
): Promise<LibrarySkill | null> {
  return readDetail(transport, skills, organizationId, branchId, signal);
}

export function loadSkills(
  transport: CloudTransport,
  organizationId: string,
  branchIds: readonly string[],
  signal?: AbortSignal,
): Promise<readonly LibrarySkill[]> {
  return readDetails(transport, skills, organizationId, branchIds, signal);
}

/** A relative path that cannot leave its place, whatever joins it to something. */
export function isValidStorageObjectPath(path: string): boolean {
  // The pattern refuses a leading slash, backslashes, control characters and any length outside 1
  // to 1024. The other two checks refuse a URL scheme and dot segments. So 'skills/a.zip' and
  // 'a/..b' pass, while '/a', 'a/../b' and './a' fail.
  return (
    /^(?!\/)[^\\\u0000-\u001f]{1,1024}$/.test(path) &&
    !path.includes('://') &&
    !path.split('/').some((segment) => segment === '.' || segment === '..')
  );
}

/**
 * Checks only the list and its length. Entries stay unknown so that each can be judged on its own;
 * a full entry schema here would let one bad entry fail the whole set.
 */
const GovernedSkillSetSchema = z.array(z.unknown()).max(GOVERNED_SKILL_SET_LIMIT);

/**
 * An unlisted key makes the entry unreadable, so a column added to the reply has to be added here
 * too. The slug takes lowercase letters and digits joined by single hyphens: 'a-b2' fits, 'a--b'
 * and '-a' do not. Manifest and compatibility stay unknown because mapGovernedSkill checks them as
 * JSON objects.
 */
const GovernedSkillSchema = z.strictObject({
  library_branch_id: UuidSchema,
  organization_id: uuidOrNull,
  lineage_root_id: UuidSchema,
  branch_revision: positiveRevision,
  branch_content_hash: ContentHashSchema,
  slug: z
    .string()
    .max(64)
    .regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/),
  display_name: z.string().min(1).max(160),
  description: z.string().min(1).max(1024),
  storage_object_path: z.string().refine(isValidStorageObjectPath),
  package_manifest: z.unknown(),
  package_hash: ContentHashSchema,
  compatibility: z.unknown(),
});

export type GovernedSkill = ReturnType<typeof mapGovernedSkill>;

/** The skills that can be read. One that cannot is not installed, and the others serve. */
export function mapGovernedSkills(reply: unknown): readonly GovernedSkill[] {
  const entries = checkedReply(GovernedSkillSetSchema, reply, MALFORMED_SKILLS);
  const skills = readableEntries('governed-skills', entries, mapGovernedSkill);
  // Unlike an unreadable entry, a repeated branch id fails the whole set, since nothing here could
  // decide which of the two should count. Only the entries that were readable are compared.
  return hasDuplicates(skills.map((skill) => skill.libraryBranchId)) ? invalidRow(MALFORMED_SKILLS) : skills;
}

function mapGovernedSkill(reply: unknown) {
  const entry = checkedReply(GovernedSkillSchema, reply, MALFORMED_SKILLS);
  return {
    libraryBranchId: entry.library_branch_id,
    organizationId: entry.organization_id,
    lineageRootId: entry.lineage_root_id,
    revision: entry.branch_revision,
    contentHash: entry.branch_content_hash,
    slug: entry.slug,
    displayName: entry.display_name,
    description: entry.description,
    storageObjectPath: entry.storage_object_path,
    packageManifest: asJsonObject(entry.package_manifest, 'Governed skill package manifest'),
    packageHash: entry.package_hash,
    compatibility: asJsonObject(entry.compatibility, 'Governed skill compatibility'),
  };
}

/** The skills that the member's policy permits. */
export async function loadGovernedSkills(
  transport: CloudTransport,
  organizationId: string,
  branchIds: readonly string[],
  signal?: AbortSignal,
): Promise<readonly GovernedSkill[]> {
  // An empty set is answered without a call. A set that is too long, repeats an id or holds
  // something other than a UUID is an error and is not sent.
  if (branchIds.length === 0) return [];
  if (branchIds.length > GOVERNED_SKILL_SET_LIMIT || hasDuplicates(branchIds) || !branchIds.every(isUuid)) {
    throw invalidArgument('Governed skill set is invalid.');
  }
  const input = { target_library_branch_ids: branchIds, target_organization_id: organizationId };
  return mapGovernedSkills(await transport.rpc('load_governed_skills', input, signal));
}

export interface SkillPackage {
  readonly skill: LibrarySkill;
  readonly bytes: Uint8Array;
}

/** Downloads exactly the version that was asked for, or nothing. */
export async function downloadSkillPackage(
  transport: RepositoryTransport,
  organizationId: string,
  branchId: string,
  expectedRevision: number,
  expectedContentHash: string,
  signal?: AbortSignal,
): Promise<SkillPackage> {
  // Reads the branch afresh on each call, so calling it twice compares two separate moments.
  const loadPinned = async () => {
    signal?.throwIfAborted();
    const branch = await loadBranch(transport, organizationId, branchId, signal);
    // A missing branch fails the first comparison through the optional chaining. A branch whose
    // organizationId is null counts as matching, because the fallback then compares the caller's
    // organization with itself; a branch of a different organization fails.
    const isPinned =
      branch?.id === branchId &&
      branch.deletedAt === null &&
      branch.componentType === 'skill' &&
      branch.revision === expectedRevision &&
      branch.contentHash === expectedContentHash &&
      (branch.organizationId ?? organizationId) === organizationId;
    return isPinned ? branch : skillChanged();
  };
  const branch = await loadPinned();
  const skill = await loadSkill(transport, organizationId, branchId, signal);
  // The skill is compared with the organization of the branch, not with the argument. When the
  // branch has a null organization, the skill must have null too.
  if (
    skill?.libraryBranchId !== branchId ||
    skill.status !== 'ready' ||
    skill.organizationId !== branch.organizationId
  ) {
    return skillChanged();
  }
  const download = edgeCall(transport, 'downloadSkillPackage');
  // The object path comes from the skill row that was just checked; the caller has no say in it.
  const bytes = await download({ objectPath: skill.storageObjectPath, signal });
  // Repeats the check once the bytes are here. If the branch went from revision 4 to 5 during the
  // transfer, the bytes can no longer be tied to revision 4, so they are discarded with an error.
  await loadPinned();
  // An abort that arrives during the last branch read still rejects, and does not hand out a
  // result nobody waits for.
  signal?.throwIfAborted();
  return { skill, bytes };
}

/**
 * Gives every failed check of a download the same message. The never return type lets callers use
 * it where a branch or package is expected.
 */
function skillChanged(): never {
  return invalidRow('The skill has changed or is no longer available.');
}

export interface SkillUpload {
  readonly organizationId: string;
  /** Null, like what is expected of it, for a new skill. */
  readonly branchId: string | null;
  /**
   * This and the content hash below describe the existing branch, so they are set or null together
   * with branchId.
   */
  readonly expectedBranchRevision: number | null;
  readonly expectedBranchContentHash: string | null;
  readonly slug: string;
  readonly displayName: string;
  readonly description: string;
  readonly manifest: JsonObject;
  readonly packageHash: string;
  /**
   * Sent separately from packageHash, so the two must not be swapped. The reservation returns an
   * archive hash as well.
   */
  readonly archiveSha256: string;
  readonly byteSize: number;
  readonly compatibility: JsonObject;
  readonly idempotencyKey: string;
}

/**
 * Checks only that the fields are strings. The forms of the hash and the timestamp are checked
 * afterwards, by mapSkillUploadReservation.
 */
const UploadReservationSchema = z.object({
  intent_id: z.string(),
  object_path: z.string(),
  archive_sha256: z.string(),
  expires_at: z.string(),
});

export type SkillUploadReservation = ReturnType<typeof mapSkillUploadReservation>;

export function mapSkillUploadReservation(reply: unknown) {
  const label = 'Skill upload reservation';
  const row = checkedReply(UploadReservationSchema, asJsonObject(reply, label), `${label} is malformed.`);
  return {
    archiveSha256: asHash(row.archive_sha256),
    expiresAt: asTimestamp(row.expires_at),
    intentId: row.intent_id,
    objectPath: row.object_path,
  };
}

/**
 * Sends the description of the package but none of its bytes. The caller uploads the archive
 * separately and keeps the returned intentId for publishSkillPackage.
 */
export async function reserveSkillPackageUpload(
  transport: CloudTransport,
  input: SkillUpload,
  signal?: AbortSignal,
): Promise<SkillUploadReservation> {
  const upload = {
    command_key: input.idempotencyKey,
    expected_branch_content_hash: input.expectedBranchContentHash,
    expected_branch_revision: input.expectedBranchRevision,
    skill_archive_sha256: input.archiveSha256,
    skill_byte_size: input.byteSize,
    skill_compatibility: input.compatibility,
    skill_description: input.description,
    skill_display_name: input.displayName,
    skill_package_hash: input.packageHash,
    skill_package_manifest: input.manifest,
    skill_slug: input.slug,
    target_library_branch_id: input.branchId,
    target_organization_id: input.organizationId,
  };
  return mapSkillUploadReservation(await transport.rpc('reserve_skill_package_upload', upload, signal));
}

export async function publishSkillPackage(
  transport: CloudTransport,
  intentId: string,
  idempotencyKey: string,
  signal?: AbortSignal,
): Promise<LibrarySkill> {
  // The intent id is the only reference to the skill in this command; its slug, texts and hashes
  // were given with the reservation.
  const command = { command_key: idempotencyKey, target_intent_id: intentId };
  return mapSkill(asRow(await transport.rpc('publish_skill_package', command, signal)));
}

export interface BranchSource {
  readonly organizationId: string;
  readonly sourceBranchId: string;
  readonly expectedSourceRevision: number;
  readonly expectedSourceContentHash: string;
  readonly idempotencyKey: string;
}

export interface BranchFork extends BranchSource {
  readonly projectId?: string | undefined;
}

/**
 * Builds the arguments that forking and standardizing share. It leaves out the projectId of a
 * BranchFork, which forkBranch adds itself when there is one.
 */
const branchSource = (input: BranchSource) => ({
  command_key: input.idempotencyKey,
  expected_source_content_hash: input.expectedSourceContentHash,
  expected_source_revision: input.expectedSourceRevision,
  source_branch_id: input.sourceBranchId,
  target_organization_id: input.organizationId,
});

export async function forkBranch(
  transport: CloudTransport,
  input: BranchFork,
  signal?: AbortSignal,
): Promise<LibraryBranch> {
  const { projectId } = input;
  const source = branchSource(input);
  // Only undefined selects the fork without a project. An empty string goes the project way and is
  // put to checkedProjectId, so a blank id cannot silently become a fork outside any project.
  const reply = await (projectId === undefined
    ? transport.rpc('fork_library_branch', source, signal)
    : transport.rpc(
        'fork_library_branch_in_project',
        { ...source, target_project_id: checkedProjectId(projectId) },
        signal,
      ));
  return mapLibraryBranch(asRow(reply));
}

/** Makes a branch the organization's standard. */
export async function standardizeBranch(
  transport: CloudTransport,
  input: BranchSource,
  signal?: AbortSignal,
): Promise<LibraryBranch> {
  const reply = await transport.rpc('standardize_library_branch', branchSource(input), signal);
  return mapLibraryBranch(asRow(reply));
}
