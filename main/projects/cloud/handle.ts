import path from 'node:path';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import { sha256 } from '../../support/digest.ts';

const PROJECT_COPY_WORKSPACE_PREFIX = 'workspace_copy_';

/** The same in every run, so that chats stay attached to the copy. */
export function projectCopyWorkspaceHandleId(
  scope: LocalDataScope,
  projectId: string,
): OpaqueWorkspaceHandleId {
  const ids = [scope.accountId, scope.organizationId, projectId].map((id) => id.toLowerCase());
  const digest = sha256(JSON.stringify(['ostrel.project-copy.workspace.v1', ...ids]));
  return `${PROJECT_COPY_WORKSPACE_PREFIX}${digest.slice(0, 40)}` as OpaqueWorkspaceHandleId;
}

/** Colleagues who share a computer do not share their copies: each one knows other files as sent. */
export function memberCopiesFolder(root: string, { accountId }: LocalDataScope): string {
  return path.join(root, sha256(accountId.toLowerCase()).slice(0, 8));
}

export function isProjectCopyWorkspace(workspaceHandleId: string): boolean {
  return workspaceHandleId.startsWith(PROJECT_COPY_WORKSPACE_PREFIX);
}
