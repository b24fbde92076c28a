import { realpath } from 'node:fs/promises';
import path from 'node:path';
import type { ToolPolicy } from '../../governance/records.ts';
import { ignoreMissing } from '../../support/missing-file.ts';
import { planAccountFolder } from '../../support/plan-account-folder.ts';
import { userProtectedRoots } from '../policy-roots.ts';

interface PolicyPlaces {
  readonly runtimeRootDirectory: string;
  readonly runtimeDirectory: string;
  readonly homePath: string;
  readonly ripgrepExecutable: string;
  readonly organizationId: string;
  readonly accountId: string;
  readonly approvedWorkspaceRoots: readonly string[];
  /** The application's own folders that agents may read. */
  readonly applicationRoots: readonly string[];
}

/** Where an agent may work freely, only read, or go only with the member's approval. */
export async function engineToolPolicy(places: PolicyPlaces): Promise<ToolPolicy> {
  const harness = path.dirname(places.runtimeRootDirectory);
  const userData = path.dirname(harness);
  const [realHarness, realUserData] = await Promise.all([realpath(harness), realpath(userData)]);
  const workspaces = await defaultWorkspacePolicyRoots(userData, realUserData, places);
  const scratch = ['home', 'tmp', 'data/opencode/plans', 'data/opencode/tool-output'];
  return {
    ripgrepExecutable: places.ripgrepExecutable,
    protectedRoots: unique([userData, realUserData, ...userProtectedRoots(places.homePath)]),
    memberFolders: unique([userData, realUserData])
      .map((folder) => planAccountFolder(folder, places.accountId))
      .map((own) => ({ root: path.dirname(own), own })),
    scratchRoots: [...workspaces, ...scratch.map((folder) => path.join(places.runtimeDirectory, folder))],
    workspaceDirectoryAliases: workspaces.map((directory) => ({ path: path.dirname(directory), directory })),
    readOnlyRoots: unique([
      ...places.applicationRoots,
      ...[harness, realHarness].map((folder) => path.join(folder, 'skills')),
      ...[userData, realUserData].map((folder) => path.join(folder, 'private', 'skill-workspaces')),
    ]),
    connectorRules: {},
  };
}

/** None when a link stands in the folder's place: it could open any protected folder to the agent. */
async function defaultWorkspacePolicyRoots(
  userData: string,
  realUserData: string,
  { organizationId, approvedWorkspaceRoots }: PolicyPlaces,
): Promise<string[]> {
  const below = (folder: string) => path.join(folder, 'workspaces', 'default', organizationId);
  const real = await realpath(below(userData)).catch(ignoreMissing);
  return real === below(realUserData) && approvedWorkspaceRoots.includes(real)
    ? unique([below(userData), real])
    : [];
}

export function unique(values: readonly (string | undefined)[]): string[] {
  return [...new Set(values)].filter((value) => value !== undefined);
}
