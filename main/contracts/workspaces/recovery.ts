import { z } from 'zod';
import { OpaqueWorkspaceHandleIdSchema } from '../harness/identifiers.ts';
import { UuidSchema } from '../values/identifiers.ts';

const scopeId = z.string().min(1).max(128);

/** How far the search for folders that were moved has come. */
export const WorkspaceRecoverySnapshotSchema = z.strictObject({
  accountId: scopeId,
  organizationId: scopeId,
  operationId: UuidSchema,
  workspaces: z
    .array(
      z.strictObject({
        workspaceId: OpaqueWorkspaceHandleIdSchema,
        label: z.string().max(240),
        /** The new place once the folder is found. */
        directory: z.string().max(32_768),
        phase: z.enum([
          'checking',
          'searching',
          'ready',
          'missing',
          'permission_denied',
          'unavailable',
          'invalid_marker',
        ]),
        foldersChecked: z.int().min(0).max(1_000_000),
        matchingFolders: z.int().min(0).max(30_000),
        /** A stopped search can go on. */
        resumable: z.boolean(),
        reconnected: z.boolean(),
      }),
    )
    .max(1000),
});
export type WorkspaceRecoverySnapshot = z.infer<typeof WorkspaceRecoverySnapshotSchema>;

export function parseWorkspaceRecoverySnapshot(value: unknown): WorkspaceRecoverySnapshot {
  return WorkspaceRecoverySnapshotSchema.parse(value);
}
