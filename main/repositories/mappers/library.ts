import { labelled, rowMapper } from '../shared/row-mapper.ts';
import { PRIORITIES } from '../shared/row-schemas.ts';
import {
  asHash,
  asJsonObject,
  asOptionalHash,
  asOptionalJsonObject,
  asOptionalTimestamp,
  asRevision,
  asText,
  asTextOrNull,
  asTimestamp,
  emptyForNull,
  oneOf,
  orAbsent,
  orNull,
} from '../shared/row-values.ts';
import { mapExecutionType } from './task.ts';

export const COMPONENT_TYPES = ['skill', 'task_template', 'workflow_template'] as const;
export type ComponentType = (typeof COMPONENT_TYPES)[number];

const componentType = oneOf(COMPONENT_TYPES);

export type LibraryBranch = ReturnType<typeof mapLibraryBranch>;
export const mapLibraryBranch = rowMapper({
  branchKind: asText,
  componentType,
  containerBranchId: asTextOrNull,
  containerNodeId: asTextOrNull,
  contentHash: asHash,
  createdAt: asTimestamp,
  deletedAt: asOptionalTimestamp,
  id: asText,
  lineageRootId: asText,
  organizationId: asTextOrNull,
  ownerOrganizationId: asTextOrNull,
  ownerUserId: asTextOrNull,
  parentBranchId: asTextOrNull,
  parentContentHashAtFork: asOptionalHash,
  parentRevisionAtFork: orNull(asRevision),
  revision: asRevision,
  standardizedAt: asOptionalTimestamp,
  standardizedBy: asTextOrNull,
  updatedAt: asTimestamp,
});

export type LibraryShare = ReturnType<typeof mapLibraryShare>;
export const mapLibraryShare = rowMapper({
  sharedTitle: orAbsent(asText),
  sharedComponentType: orAbsent(componentType),
  copiedBranchId: orAbsent(asText),
  acceptedAt: asOptionalTimestamp,
  branchId: asText,
  createdAt: asTimestamp,
  expiresAt: asOptionalTimestamp,
  id: asText,
  ignoredAt: asOptionalTimestamp,
  organizationId: asText,
  recipientUserId: asText,
  revision: asRevision,
  revokedAt: asOptionalTimestamp,
  sharedByUserId: asText,
  status: oneOf(['pending', 'accepted', 'ignored', 'revoked', 'expired']),
});

export type TaskTemplate = ReturnType<typeof mapTaskTemplate>;
export const mapTaskTemplate = rowMapper({
  agentConfiguration: labelled(asOptionalJsonObject, 'Task template agent configuration'),
  contentHash: asHash,
  createdAt: asTimestamp,
  description: emptyForNull,
  executionType: mapExecutionType,
  guideStorageReference: labelled(asOptionalJsonObject, 'Task template guide storage reference'),
  id: asText,
  instructions: emptyForNull,
  libraryBranchId: asText,
  organizationId: asTextOrNull,
  ownerId: asTextOrNull,
  priority: oneOf(PRIORITIES),
  revision: asRevision,
  title: asText,
  updatedAt: asTimestamp,
});

export type WorkflowTemplate = ReturnType<typeof mapWorkflowTemplate>;
export const mapWorkflowTemplate = rowMapper({
  contentHash: asHash,
  createdAt: asTimestamp,
  definition: labelled(asJsonObject, 'Workflow template definition'),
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
export const mapSkill = rowMapper({
  compatibility: labelled(asJsonObject, 'Skill compatibility'),
  createdAt: asTimestamp,
  description: asText,
  displayName: asText,
  libraryBranchId: asText,
  organizationId: asTextOrNull,
  packageHash: asHash,
  packageManifest: labelled(asJsonObject, 'Skill package manifest'),
  slug: asText,
  status: asText,
  storageObjectPath: asText,
  updatedAt: asTimestamp,
});

export type UserAchievement = ReturnType<typeof mapAchievement>;
export const mapAchievement = rowMapper({
  achievementKey: asText,
  organizationId: asText,
  sourceEvent: labelled(asOptionalJsonObject, 'Achievement source event'),
  unlockedAt: asTimestamp,
  userId: asText,
});
