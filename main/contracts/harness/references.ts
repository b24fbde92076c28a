/*
 * Describes the workspace files and folders that a prompt can refer to, and the request that
 * searches for them. Each shape exists as a plain strict record and again wrapped by
 * rendererBoundarySchema, so a change to the record reaches both.
 */
import { z } from 'zod';
import { OrganizationIdSchema } from '../values/identifiers.ts';
import { trimmedText } from '../values/trimmed-text.ts';
import { rendererBoundarySchema } from './boundary.ts';
import {
  OpaqueWorkspaceFileReferenceIdSchema,
  OpaqueWorkspaceHandleIdSchema,
  schemaVersion,
} from './identifiers.ts';

export const WorkspaceReferenceKindSchema = z.enum(['directory', 'file']);

/** True for a location that stays below its workspace and says nothing of where that is. */
function isRelativeLocation(location: string): boolean {
  // The first test refuses a leading slash, a drive such as C:\ or C:/, a leading double
  // backslash, and a NUL at any position. The second compares whole segments, split at either
  // slash: src/../x fails, src/a..b passes.
  return (
    !/^(?:\/|[A-Za-z]:[\\/]|\\\\)|\0/.test(location) &&
    !location.split(/[\\/]/).some((segment) => segment === '..')
  );
}

/** A file or folder of a workspace that a prompt can refer to. */
export const referenceRecord = z.strictObject({
  schemaVersion,
  id: OpaqueWorkspaceFileReferenceIdSchema,
  workspaceHandleId: OpaqueWorkspaceHandleIdSchema,
  kind: WorkspaceReferenceKindSchema,
  displayName: trimmedText(255),
  displayLocation: trimmedText(1024).refine(
    isRelativeLocation,
    'Workspace reference locations must be safe relative display values.',
  ),
  mimeType: trimmedText(128).nullable(),
});

export const HarnessWorkspaceReferenceSchema = rendererBoundarySchema(referenceRecord);
export type HarnessWorkspaceReference = z.infer<typeof HarnessWorkspaceReferenceSchema>;

/**
 * An unknown key fails the parse instead of being dropped. The limit has no default, and 0 or 51
 * is refused.
 */
export const referenceSearch = z.strictObject({
  schemaVersion,
  organizationId: OrganizationIdSchema,
  workspaceHandleId: OpaqueWorkspaceHandleIdSchema,
  query: trimmedText(200),
  limit: z.int().min(1).max(50),
});

export const SearchHarnessWorkspaceReferencesRequestSchema = rendererBoundarySchema(referenceSearch);
export type SearchHarnessWorkspaceReferencesRequest = z.infer<
  typeof SearchHarnessWorkspaceReferencesRequestSchema
>;
