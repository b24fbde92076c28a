/*
 * Checks a project that arrives as one nested value with its members, and turns its untyped
 * workspace into a selection or null. parseProjectView settles the shape first, then the rules
 * that span several fields, and last hands the project to parseWorkspace, which the row reader in
 * reads.ts calls as well. The field schemas exported here also build the row and report schemas of
 * the neighbouring files, so a changed limit reaches those too.
 */
import { z } from 'zod';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import {
  taskExecutionPreferences,
  type WorkspaceSelection,
} from '../../contracts/work-items/execution-preferences.ts';
import { ACCESS_ROLES } from '../../contracts/work-items/records.ts';
import {
  MAX_PROJECT_ICON_LENGTH,
  MAX_PROJECT_MEMBERS,
  PROJECT_KINDS,
} from '../../contracts/product-api/projects/values.ts';
import { isSameId } from '../shared/argument-checks.ts';
import { checkedReply } from '../shared/replies.ts';
import { positiveRevision } from '../shared/row-schemas.ts';
import { invalidRow } from '../shared/row-values.ts';

export const kind = z.enum(PROJECT_KINDS);
export const role = z.enum(ACCESS_ROLES);
export const projectName = z.string().min(1).max(120);
export const icon = z.string().max(MAX_PROJECT_ICON_LENGTH);
export const brief = z.string().max(4000);

/**
 * Unknown keys are refused, while a missing icon or memoryEnabled becomes null.
 */
const projectViewSchema = z.strictObject({
  id: UuidSchema,
  organizationId: UuidSchema,
  createdBy: UuidSchema,
  kind,
  name: projectName,
  icon: icon.nullable().default(null),
  memoryEnabled: z.boolean().nullable().default(null),
  brief,
  workspace: z.unknown(),
  revision: positiveRevision,
  createdAt: OffsetDateTimeSchema,
  updatedAt: OffsetDateTimeSchema,
  members: z
    .array(z.strictObject({ userId: UuidSchema, role, name: z.string().max(512) }))
    .max(MAX_PROJECT_MEMBERS),
});

export type ProjectView = ReturnType<typeof parseProjectView>;

export function parseProjectView(value: unknown, organizationId: string) {
  const project = checkedReply(projectViewSchema, value, 'Project data is malformed.');
  const { members } = project;
  if (!isSameId(project.organizationId, organizationId)) {
    invalidRow('Project data crossed its organization scope.');
  }
  // Together with the manager check below, this leaves a private project exactly one member, who
  // must be its manager. A shared project may have any of these traits.
  const isPlain = project.name === 'Private' && project.brief === '' && members.length === 1;
  if (project.kind === 'private' && !isPlain) invalidRow('Private project data is malformed.');
  if (hasDuplicates(members.map(({ userId }) => userId))) invalidRow('Project members are duplicated.');
  if (!members.some((member) => member.role === 'manager')) invalidRow('Project data has no manager.');
  return { ...project, workspace: parseWorkspace(project, 'Project') };
}

/** A shared project has a folder; a Private one has none. */
export function parseWorkspace(
  project: { readonly kind: 'private' | 'shared'; readonly workspace?: unknown },
  label: string,
): WorkspaceSelection | null {
  // The comparison is with null itself, so a private project whose workspace is undefined is
  // refused too.
  if (project.kind === 'private') {
    return project.workspace === null ? null : invalidRow(`${label} has a Private workspace.`);
  }
  let workspace: WorkspaceSelection | null;
  try {
    ({ workspace } = taskExecutionPreferences({ workspace: project.workspace }));
  } catch (cause) {
    return invalidRow(`${label} has a malformed workspace.`, cause);
  }
  // A selection can be well formed and still be null, which a shared project may not have.
  return workspace ?? invalidRow(`${label} has no workspace.`);
}
