/*
 * Reads projects and what surrounds them from the cloud, and lets no reply through before a schema
 * has checked it. loadProject selects rows from two tables and joins them into one result, while
 * the other readers each call a single database function. Ids from the caller pass checkedId
 * before they are sent. Where a reply names its project, organization or members, those are
 * compared again after parsing, since a schema can tell a well-formed id but not the right one.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import type { RoleRefusalAction } from '../../contracts/product/role-refusal.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import {
  MAX_PROJECT_HANDOVER_ITEMS,
  MAX_PROJECT_MEMBERS,
} from '../../contracts/product-api/projects/values.ts';
import { checkedId, isSameId } from '../shared/argument-checks.ts';
import { PROJECT_COLUMNS, PROJECT_MEMBER_COLUMNS } from '../shared/columns.ts';
import { MAX_PAGE_SIZE, readPage, type Page } from '../shared/paging.ts';
import { checkedReply } from '../shared/replies.ts';
import { positiveRevision, taskDatabaseStatusSchema, uuidOrNull } from '../shared/row-schemas.ts';
import { invalidRow } from '../shared/row-values.ts';
import { brief, icon, kind, parseWorkspace, projectName, role } from './project-data.ts';
import { parseProjectRoleRefusal, type ProjectRoleRefusal } from './role-refusal.ts';
import { equals } from '../shared/reads.ts';

/**
 * A title needs at least one character, while a person's name may be empty.
 */
const title = z.string().min(1).max(512);
const personName = z.string().max(512);

/**
 * Unlike the strict reply schemas below, this one drops columns it does not know. Here icon and
 * memory_enabled may not be null, though the project view in project-data.ts allows null for both.
 */
const projectRowSchema = z.object({
  id: UuidSchema,
  organization_id: UuidSchema,
  created_by: UuidSchema,
  kind,
  name: projectName,
  icon,
  memory_enabled: z.boolean(),
  brief,
  workspace: z.unknown(),
  revision: positiveRevision,
  created_at: OffsetDateTimeSchema,
  updated_at: OffsetDateTimeSchema,
});

const MemberRowsSchema = z
  .array(
    z.object({
      project_id: UuidSchema,
      organization_id: UuidSchema,
      user_id: UuidSchema,
      role,
      created_at: OffsetDateTimeSchema,
    }),
  )
  .max(MAX_PROJECT_MEMBERS);

export async function loadProject(
  transport: CloudTransport,
  organizationId: string,
  projectId: string,
  signal?: AbortSignal,
) {
  // One filter serves both selects, so the project and its members are asked for within the same
  // organization.
  const organization = equals('organization_id', checkedId(organizationId, 'Organization'));
  const [projectRow] = await transport.select({
    table: 'projects',
    columns: PROJECT_COLUMNS,
    filters: [organization, equals('id', checkedId(projectId, 'Project'))],
    limit: 1,
    signal,
  });
  // No matching row is an ordinary answer, and the members are then not read at all.
  if (!projectRow) return null;
  // Rows gather here unchecked across pages, and MemberRowsSchema judges the whole list once the
  // loop ends.
  const memberRows: PlainRecord[] = [];
  let after: string | null = null;
  do {
    const page: Page<PlainRecord> = await readPage(
      transport,
      {
        table: 'project_members',
        columns: PROJECT_MEMBER_COLUMNS,
        filters: [organization, equals('project_id', projectId)],
        orderColumn: 'created_at',
        idColumn: 'user_id',
        ascending: true,
        // Rows pass through unchanged because their check comes later, on the full list.
        map: (row) => row,
      },
      { limit: MAX_PAGE_SIZE, after },
      signal,
    );
    memberRows.push(...page.items);
    // The loop ends without a cursor or once the list is over the limit. Stopping only above the
    // limit matters: if the limit were 100 and 100 rows came with a cursor, one more page is read,
    // and a 101st row makes the schema refuse the list instead of passing off a shortened one as
    // complete.
    after = page.nextCursor;
  } while (after !== null && memberRows.length <= MAX_PROJECT_MEMBERS);

  // The same message covers a malformed row and a row of another scope.
  const foreign = 'Project rows crossed their organization scope.';
  const project = checkedReply(projectRowSchema, projectRow, foreign);
  const members = checkedReply(MemberRowsSchema, memberRows, foreign);
  const belongs = (id: string, row: { readonly organization_id: string }) =>
    id === projectId && row.organization_id === organizationId;
  // The queries already filter by these ids; this confirms it on the rows that came back. A single
  // member row of another project or organization refuses the whole result.
  if (!belongs(project.id, project) || !members.every((row) => belongs(row.project_id, row))) {
    invalidRow(foreign);
  }
  return {
    project: {
      id: project.id,
      organizationId: project.organization_id,
      kind: project.kind,
      name: project.name,
      icon: project.icon,
      memoryEnabled: project.memory_enabled,
      brief: project.brief,
      workspace: parseWorkspace(project, 'Project row'),
      createdBy: project.created_by,
      revision: project.revision,
      createdAt: project.created_at,
      updatedAt: project.updated_at,
    },
    members: members.map((row) => ({ userId: row.user_id, role: row.role, createdAt: row.created_at })),
  };
}

/** Why the member's role in the project refuses an action, or null when the role is not the reason. */
export async function explainRoleRefusal(
  transport: CloudTransport,
  { projectId, action }: { readonly projectId: string; readonly action: RoleRefusalAction },
  signal?: AbortSignal,
): Promise<ProjectRoleRefusal | null> {
  // An id that fails its check stops here, before the call.
  const input = { target_project_id: checkedId(projectId, 'Project'), action };
  // A missing reply and a null one both become null, meaning that the role is not the reason.
  const reply = (await transport.rpc('explain_project_role_refusal', input, signal)) ?? null;
  if (reply === null) return null;
  const refusal = parseProjectRoleRefusal(reply);
  // Parsing gives null for a reply of the wrong shape, so that case and a refusal for another
  // project both end in the error below. Neither may return null, which callers would read as no
  // refusal.
  if (refusal && isSameId(refusal.projectId, projectId)) return refusal;
  return invalidRow('The role refusal named another project.');
}

/**
 * Either list is refused as a whole when it exceeds the limit; it is not cut to fit. workflowId
 * and workflowTitle are checked separately, so nothing here ties one being null to the other.
 */
const handoverPreviewSchema = z.strictObject({
  tasks: z
    .array(
      z.strictObject({
        id: UuidSchema,
        title,
        status: taskDatabaseStatusSchema,
        workflowId: uuidOrNull,
        workflowTitle: z.string().max(512).nullable(),
        owned: z.boolean(),
        reviewing: z.boolean(),
        archived: z.boolean(),
      }),
    )
    .max(MAX_PROJECT_HANDOVER_ITEMS),
  automations: z
    .array(z.strictObject({ id: UuidSchema, title, active: z.boolean() }))
    .max(MAX_PROJECT_HANDOVER_ITEMS),
});
export type HandoverPreview = z.infer<typeof handoverPreviewSchema>;

/** What a member owns or reviews in a project. */
export async function previewHandover(
  transport: CloudTransport,
  projectId: string,
  userId: string,
  signal?: AbortSignal,
): Promise<HandoverPreview> {
  // Both ids are checked before the call, each under its own label.
  const input = {
    target_project_id: checkedId(projectId, 'Project'),
    member_user_id: checkedId(userId, 'Project member'),
  };
  const reply = await transport.rpc('project_handover_preview', input, signal);
  return checkedReply(handoverPreviewSchema, reply, 'Project handover preview is malformed.');
}

const archivePreviewSchema = z.strictObject({
  templates: z
    .array(z.strictObject({ id: UuidSchema, title, ownerId: UuidSchema, ownerName: personName }))
    .max(MAX_PROJECT_HANDOVER_ITEMS),
});
export type ArchivePreview = z.infer<typeof archivePreviewSchema>;

/** The workflow templates that archiving a project moves or deletes. */
export async function previewArchive(
  transport: CloudTransport,
  projectId: string,
  signal?: AbortSignal,
): Promise<ArchivePreview> {
  const input = { target_project_id: checkedId(projectId, 'Project') };
  const reply = await transport.rpc('project_archive_preview', input, signal);
  return checkedReply(archivePreviewSchema, reply, 'Project archive preview is malformed.');
}

/**
 * linkedAt may be null, so a member being listed does not by itself prove that a link time exists.
 */
const workspaceLinksSchema = z
  .array(
    z.strictObject({
      userId: UuidSchema,
      role,
      name: personName,
      linkedAt: OffsetDateTimeSchema.nullable(),
    }),
  )
  .max(MAX_PROJECT_MEMBERS);
export type WorkspaceLink = z.infer<typeof workspaceLinksSchema>[number];

/** Which members have the project's folder on a computer of theirs. */
export async function listWorkspaceLinks(
  transport: CloudTransport,
  projectId: string,
  signal?: AbortSignal,
): Promise<readonly WorkspaceLink[]> {
  const input = { target_project_id: checkedId(projectId, 'Project') };
  const reply = await transport.rpc('list_project_workspace_links', input, signal);
  const links = checkedReply(workspaceLinksSchema, reply, 'Project workspace links are malformed.');
  // The schema checks entries one by one and cannot see repeats. A member listed twice with two
  // link times is refused, as neither entry could be preferred.
  if (hasDuplicates(links.map(({ userId }) => userId))) invalidRow('Project workspace links are duplicated.');
  return links;
}
