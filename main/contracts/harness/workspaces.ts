import { z } from 'zod';
import { OrganizationIdSchema, RevisionSchema } from '../values/identifiers.ts';
import { trimmedText } from '../values/trimmed-text.ts';
import { rendererBoundarySchema } from './boundary.ts';
import {
  HarnessSessionIdSchema,
  OpaqueWorkspaceHandleIdSchema,
  schemaVersion,
  timestamp,
  timestampOrNull,
} from './identifiers.ts';

/** The folder of the Private project, and the name under which the chat list first shows it. */
export const PRIVATE_PROJECT_FOLDER = 'Private';
/** Counted among the active workspaces. */
export const MAX_PINNED_HARNESS_WORKSPACES = 5;

export const HarnessWorkspaceLifecycleSchema = z.enum(['active', 'closed']);
export type HarnessWorkspaceLifecycle = z.infer<typeof HarnessWorkspaceLifecycleSchema>;

export const HarnessWorkspaceColorSchema = z
  .string()
  .regex(/^#[\da-f]{6}$/i)
  .toUpperCase();
export const HarnessWorkspaceIconSchema = z.string().regex(/^[a-z][a-z\d-]{0,63}$/);

const appearance = {
  displayName: trimmedText(120),
  color: HarnessWorkspaceColorSchema,
  icon: HarnessWorkspaceIconSchema,
};

/** A local folder in which chats work, known only by its handle. */
export const workspaceRecord = z.strictObject({
  schemaVersion,
  id: OpaqueWorkspaceHandleIdSchema,
  organizationId: OrganizationIdSchema,
  ...appearance,
  lifecycle: HarnessWorkspaceLifecycleSchema,
  availability: z.enum(['ready', 'missing', 'permission_denied', 'unavailable']).exactOptional(),
  sharedMemberCount: z.int().min(0).max(10_000).exactOptional(),
  order: z.int().min(0).max(100_000),
  pinnedAt: timestampOrNull,
  lastActiveSessionId: HarnessSessionIdSchema.nullable(),
  revision: RevisionSchema,
  createdAt: timestamp,
  updatedAt: timestamp,
});

export const HarnessWorkspaceSchema = rendererBoundarySchema(workspaceRecord);
export type HarnessWorkspace = z.infer<typeof HarnessWorkspaceSchema>;

const organization = { schemaVersion, organizationId: OrganizationIdSchema };
const workspace = { ...organization, workspaceHandleId: OpaqueWorkspaceHandleIdSchema };
/** With the revision that the caller last read: a workspace that changed since refuses the request. */
const knownWorkspace = { ...workspace, expectedRevision: RevisionSchema };

/** Without the boundary rule: the browser protocol has the same requests. */
export const workspaceRequests = {
  list: z.strictObject({
    ...organization,
    lifecycle: HarnessWorkspaceLifecycleSchema,
    query: z.string().trim().max(120),
    /** The last workspace of the page before. */
    beforeWorkspaceId: OpaqueWorkspaceHandleIdSchema.nullable(),
    limit: z.int().min(1).max(100),
  }),
  save: z.strictObject({
    ...workspace,
    ...appearance,
    /** Null saves whatever the revision is, as for a folder just chosen. */
    expectedRevision: RevisionSchema.nullable(),
  }),
  lifecycle: z.strictObject({ ...knownWorkspace, lifecycle: HarnessWorkspaceLifecycleSchema }),
  pinned: z.strictObject({ ...knownWorkspace, pinned: z.boolean() }),
  reorder: z
    .strictObject({
      ...knownWorkspace,
      /** Null moves the workspace to the end. */
      beforeWorkspaceId: OpaqueWorkspaceHandleIdSchema.nullable(),
    })
    .refine(({ workspaceHandleId, beforeWorkspaceId }) => workspaceHandleId !== beforeWorkspaceId, {
      path: ['beforeWorkspaceId'],
      message: 'A workspace cannot be ordered before itself.',
    }),
};

export const ListHarnessWorkspacesRequestSchema = rendererBoundarySchema(workspaceRequests.list);
export type ListHarnessWorkspacesRequest = z.infer<typeof ListHarnessWorkspacesRequestSchema>;

export const SaveHarnessWorkspaceRequestSchema = rendererBoundarySchema(workspaceRequests.save);
export type SaveHarnessWorkspaceRequest = z.infer<typeof SaveHarnessWorkspaceRequestSchema>;

export const SetHarnessWorkspaceLifecycleRequestSchema = rendererBoundarySchema(workspaceRequests.lifecycle);
export type SetHarnessWorkspaceLifecycleRequest = z.infer<typeof SetHarnessWorkspaceLifecycleRequestSchema>;

export const SetHarnessWorkspacePinnedRequestSchema = rendererBoundarySchema(workspaceRequests.pinned);
export type SetHarnessWorkspacePinnedRequest = z.infer<typeof SetHarnessWorkspacePinnedRequestSchema>;

export const ReorderHarnessWorkspaceRequestSchema = rendererBoundarySchema(workspaceRequests.reorder);
export type ReorderHarnessWorkspaceRequest = z.infer<typeof ReorderHarnessWorkspaceRequestSchema>;

/** A refusal of the catalogue that keeps the workspaces of this computer. */
export class HarnessWorkspaceCatalogueError extends Error {
  override readonly name = 'HarnessWorkspaceCatalogueError';
  readonly code:
    | 'not_active'
    | 'permission_denied'
    | 'conflict'
    | 'not_found'
    | 'invalid_workspace'
    | 'pin_limit';

  constructor(code: HarnessWorkspaceCatalogueError['code']) {
    super('The local workspace catalogue operation failed.');
    this.code = code;
  }
}
