import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { OpaqueIdSchema, SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { sha256 } from '../../support/digest.ts';
import { WorkspaceFileError } from './failures.ts';

export const SHARED_WORKSPACE_MARKER = '.ostrel-workspace.json';
const ORGANIZATION_WORKSPACE_MARKER = /^\.ostrel-workspace\.[0-9a-f]{64}\.json$/;

export const WorkspaceMarkerSchema = z.strictObject({
  version: z.literal(1),
  organizationHash: z.string().regex(SHA256_HEX_PATTERN),
  /** The folder's shared identity, the same on every device. */
  workspaceId: OpaqueIdSchema,
  /** Proves to the cloud that a device has the folder itself. */
  discoveryKey: z.string().regex(/^[0-9a-f-]{36}$/),
  memberIds: z
    .array(OpaqueIdSchema)
    .max(10_000)
    .transform((ids) => [...new Set(ids)]),
});
export type WorkspaceMarker = z.output<typeof WorkspaceMarkerSchema>;

/** Markers travel between computers, so the label must never change. */
export function organizationMarkerHash(organizationId: string): string {
  return sha256(`ostrel.shared-workspace.organization.v1\0${organizationId}`);
}

/** The name that an organization uses where another one holds the generic name. */
export function organizationWorkspaceMarker(organizationHash: string): string {
  return `.ostrel-workspace.${organizationHash}.json`;
}

export function isWorkspaceMarkerName(name: string): boolean {
  return name === SHARED_WORKSPACE_MARKER || ORGANIZATION_WORKSPACE_MARKER.test(name);
}

export function parseWorkspaceMarker(value: unknown): WorkspaceMarker {
  const { success, data } = WorkspaceMarkerSchema.safeParse(value);
  if (!success) throw new WorkspaceFileError('invalid_marker');
  return data;
}

export function createWorkspaceMarker(
  organizationId: string,
  workspaceId: string,
  accountId: string,
): WorkspaceMarker {
  return {
    version: 1,
    organizationHash: organizationMarkerHash(organizationId),
    workspaceId,
    discoveryKey: randomUUID(),
    memberIds: [accountId],
  };
}

export function isSameWorkspace(left: WorkspaceMarker, right: WorkspaceMarker): boolean {
  return (
    left.organizationHash === right.organizationHash &&
    left.workspaceId === right.workspaceId &&
    left.discoveryKey === right.discoveryKey
  );
}
