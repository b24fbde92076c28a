/*
 * Defines how a workspace is stored on the device: a private directory beside the workspace that
 * callers see, both validated by one schema. New entries are built here with their defaults, and
 * stored ones are found under a key derived from the workspace's id. The catalogue adds the rules
 * about accounts, revisions and limits.
 */
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { z } from 'zod';
import { NEW_WORKSPACE_LOOK } from '../../contracts/harness/workspace-look.ts';
import {
  HarnessWorkspaceCatalogueError,
  HarnessWorkspaceSchema,
  type HarnessWorkspace,
} from '../../contracts/harness/workspaces.ts';
import { firstVersionCodec, OrganizationRecords } from '../../local-data/device-records.ts';
import { compareKeys } from '../../support/canonical-json.ts';
import { sha256 } from '../../support/digest.ts';
import { acceptablePath } from './local-files.ts';

const MAX_NAME_LENGTH = 120;

/**
 * The directory passes through `privateDirectory` whenever the schema parses an entry, so an
 * unacceptable stored path fails like a malformed record.
 */
const CatalogueEntrySchema = z.object({
  directory: z.string().transform(privateDirectory),
  workspace: HarnessWorkspaceSchema,
});
export type CatalogueEntry = z.infer<typeof CatalogueEntrySchema>;

export const catalogueEntries = new OrganizationRecords(
  'harness-workspaces',
  firstVersionCodec(CatalogueEntrySchema, 'Unsupported workspace catalogue entry.'),
);

/**
 * Hashing gives each id a key of the same form, whatever characters or length the id has.
 */
export function entryKey(workspaceId: string): string {
  return `workspace_${sha256(`ostrel-harness-workspace\0${workspaceId}`)}`;
}

export function privateDirectory(place: string): string {
  const directory = acceptablePath(place);
  if (directory === null) throw new HarnessWorkspaceCatalogueError('invalid_workspace');
  return directory;
}

/** A folder's name on one line. */
export function folderLabel(name: string): string {
  // Each character is replaced on its own: "My\nnotes" becomes "My notes", while "\r\n" leaves two
  // spaces.
  return name.replace(/[\r\n\t]/g, ' ').trim();
}

interface NewEntry {
  readonly organizationId: string;
  readonly directory: string;
  readonly displayName?: string | undefined;
  readonly workspaceHandleId?: string | undefined;
}

/**
 * The entry starts at revision 1, so the first change to it makes 2. `order` is the caller's
 * choice and need not be unique.
 */
export function newEntry(request: NewEntry, order: number, now: string): CatalogueEntry {
  const { organizationId, directory } = request;
  const displayName = folderLabel(request.displayName ?? path.basename(directory));
  // Tested after trimming, so a name of blanks is refused. So is the root folder without a given
  // name, as its base name is empty.
  if (displayName === '' || displayName.length > MAX_NAME_LENGTH) {
    throw new HarnessWorkspaceCatalogueError('invalid_workspace');
  }
  const workspace = HarnessWorkspaceSchema.parse({
    schemaVersion: 1,
    id: request.workspaceHandleId ?? `workspace_${randomUUID().replaceAll('-', '')}`,
    organizationId,
    displayName,
    ...NEW_WORKSPACE_LOOK,
    lifecycle: 'active',
    order,
    pinnedAt: null,
    lastActiveSessionId: null,
    revision: 1,
    createdAt: now,
    updatedAt: now,
  });
  return { directory, workspace };
}

export function byOrder(
  { workspace: left }: { readonly workspace: HarnessWorkspace },
  { workspace: right }: { readonly workspace: HarnessWorkspace },
): number {
  // Equal orders fall back to the id, which keeps the sequence the same from one call to the next.
  return left.order - right.order || compareKeys(left.id, right.id);
}
