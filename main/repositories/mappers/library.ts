/*
 * Turns rows for library branches, shares, templates, skills and achievements into typed records.
 * Branches and shares are described once, as functions of a RowKit, so that another source can
 * read the same fields with its own readers; here they are bound to CLOUD_ROW. The remaining
 * mappers use the cloud readers directly. The exported types follow from the mappers, so a changed
 * reader shows up in the record type.
 */
import { named, nullish } from '../../contracts/values/field-kit.ts';
import { LIBRARY_COMPONENT_TYPES } from '../../contracts/work-items/library.ts';
import { TASK_PRIORITIES } from '../../contracts/work-items/records.ts';
import { rowMapper } from '../shared/row-mapper.ts';
import {
  asHash,
  asJsonObject,
  asOptionalJsonObject,
  asRevision,
  asText,
  asTextOrNull,
  asTimestamp,
  emptyForNull,
  oneOf,
} from '../shared/row-values.ts';
import { CLOUD_ROW, type RowKit } from './row-kit.ts';
import { mapExecutionType } from './task.ts';

/**
 * A share row with a status outside this list does not fit the reader built from it, so a new
 * backend status has to be added here first.
 */
const SHARE_STATUSES = ['pending', 'accepted', 'ignored', 'revoked', 'expired'] as const;

export type LibraryBranch = ReturnType<typeof mapLibraryBranch>;
/**
 * The branch kind is added only here, so a mapper built elsewhere from libraryBranchColumns does
 * not read it unless it adds the field itself.
 */
export const mapLibraryBranch = rowMapper({ ...libraryBranchColumns(CLOUD_ROW), branchKind: asText });

/**
 * Gives the table of readers and not a finished mapper, so that a caller can add columns of its
 * own before passing it to rowMapper.
 */
export function libraryBranchColumns({ text, textOrNull, time, timeOrNull, ...kit }: RowKit) {
  return {
    componentType: kit.oneOf(LIBRARY_COMPONENT_TYPES),
    containerBranchId: textOrNull,
    containerNodeId: textOrNull,
    contentHash: kit.hash,
    createdAt: time,
    deletedAt: timeOrNull,
    id: text,
    lineageRootId: text,
    organizationId: textOrNull,
    ownerOrganizationId: textOrNull,
    ownerUserId: textOrNull,
    parentBranchId: textOrNull,
    parentContentHashAtFork: kit.hashOrNull,
    parentRevisionAtFork: kit.revisionOrNull,
    revision: kit.revision,
    standardizedAt: timeOrNull,
    standardizedBy: textOrNull,
    updatedAt: time,
  };
}

export type LibraryShare = ReturnType<typeof mapLibraryShare>;
export const mapLibraryShare = libraryShareMapper(CLOUD_ROW);

/**
 * Gives a finished mapper, unlike libraryBranchColumns, since both sources read the same share
 * fields. The title, component type and copied branch may be absent from the row as well as null.
 */
export function libraryShareMapper({ text, textOrAbsent, time, timeOrNull, ...kit }: RowKit) {
  return rowMapper({
    sharedTitle: textOrAbsent,
    sharedComponentType: nullish(kit.oneOf(LIBRARY_COMPONENT_TYPES)),
    copiedBranchId: textOrAbsent,
    acceptedAt: timeOrNull,
    branchId: text,
    createdAt: time,
    expiresAt: timeOrNull,
    id: text,
    ignoredAt: timeOrNull,
    organizationId: text,
    recipientUserId: text,
    revision: kit.revision,
    revokedAt: timeOrNull,
    sharedByUserId: text,
    status: kit.oneOf(SHARE_STATUSES),
  });
}

export type TaskTemplate = ReturnType<typeof mapTaskTemplate>;
/**
 * A null description or instructions becomes an empty text, so callers need no null check for
 * them. The execution type passes through mapExecutionType, which turns the stored human into
 * user.
 */
export const mapTaskTemplate = rowMapper({
  agentConfiguration: named('Task template agent configuration', asOptionalJsonObject),
  contentHash: asHash,
  createdAt: asTimestamp,
  description: emptyForNull,
  executionType: mapExecutionType,
  guideStorageReference: named('Task template guide storage reference', asOptionalJsonObject),
  id: asText,
  instructions: emptyForNull,
  libraryBranchId: asText,
  organizationId: asTextOrNull,
  ownerId: asTextOrNull,
  priority: oneOf(TASK_PRIORITIES),
  revision: asRevision,
  title: asText,
  updatedAt: asTimestamp,
});

export type WorkflowTemplate = ReturnType<typeof mapWorkflowTemplate>;
export const mapWorkflowTemplate = rowMapper({
  contentHash: asHash,
  createdAt: asTimestamp,
  definition: named('Workflow template definition', asJsonObject),
  description: emptyForNull,
  id: asText,
  libraryBranchId: asText,
  organizationId: asTextOrNull,
  ownerId: asTextOrNull,
  revision: asRevision,
  title: asText,
  updatedAt: asTimestamp,
});

export type LibrarySkill = ReturnType<typeof mapSkill>;
/**
 * The description is plain text here, without the empty fallback that the templates have for null.
 */
export const mapSkill = rowMapper({
  compatibility: named('Skill compatibility', asJsonObject),
  createdAt: asTimestamp,
  description: asText,
  displayName: asText,
  libraryBranchId: asText,
  organizationId: asTextOrNull,
  packageHash: asHash,
  packageManifest: named('Skill package manifest', asJsonObject),
  slug: asText,
  status: asText,
  storageObjectPath: asText,
  updatedAt: asTimestamp,
});

export type UserAchievement = ReturnType<typeof mapAchievement>;
export const mapAchievement = rowMapper({
  achievementKey: asText,
  organizationId: asText,
  sourceEvent: named('Achievement source event', asOptionalJsonObject),
  unlockedAt: asTimestamp,
  userId: asText,
});
