import { realpath } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import type { ToolPolicy } from '../../governance/records.ts';
import { isWithin } from '../../support/contained-path.ts';
import { entriesAt } from '../../support/entry-kinds.ts';
import { linkTrail } from '../../support/link-trail.ts';
import { ignoreMissing } from '../../support/missing-file.ts';
import { planAccountFolder } from '../../support/plan-account-folder.ts';
import { homeTrashFolder } from '../../support/trash.ts';
import type { ArtifactPlatform } from '../resources.ts';
import {
  applicationPlaces,
  linuxPlaces,
  makeStartupPlaces,
  startupRecord,
  userProtectedRoots,
} from '../policy-roots.ts';

const TOOL_OUTPUT = 'data/opencode/tool-output';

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
  /** Where the application's own program lies. */
  readonly programDirectory: string;
  readonly platform: ArtifactPlatform;
  /** A program in place of the system's own sandbox for commands. */
  readonly commandSandbox?: string | undefined;
}

/** Where an agent may work freely, only read, or go only with the member's approval. */
export async function engineToolPolicy(places: PolicyPlaces): Promise<ToolPolicy> {
  const harness = path.dirname(places.runtimeRootDirectory);
  const userData = path.dirname(harness);
  const [realHarness, realUserData] = await Promise.all([realpath(harness), realpath(userData)]);
  const workspaces = await defaultWorkspacePolicyRoots(userData, realUserData, places);
  const scratch = ['home', 'tmp', 'data/opencode/plans', TOOL_OUTPUT];
  // The data folder may itself be a link, and so may a folder above it.
  const besideData = path.join(await realpath(path.dirname(userData)), path.basename(userData));
  const application = unique([userData, realUserData, besideData].flatMap(applicationPlaces));
  // The other systems have no sandbox for commands yet.
  const linux = places.platform.startsWith('linux-') ? linuxPlaces(places.homePath) : undefined;
  if (linux) await makeStartupPlaces(userData, places.homePath);
  const [credentials, logins, startup, homes] = await Promise.all([
    withRealPlaces(userProtectedRoots(places.homePath)),
    withRealPlaces(linux?.logins ?? []),
    withRealPlaces(linux?.startup ?? []),
    withRealPlaces([places.homePath]),
  ]);
  const inRuntime = (folder: string) => path.join(places.runtimeDirectory, folder);
  return {
    ripgrepExecutable: places.ripgrepExecutable,
    protectedRoots: unique([...application, ...credentials, ...logins]),
    memberFolders: unique([userData, realUserData])
      .map((folder) => planAccountFolder(folder, places.accountId))
      .map((own) => ({ root: path.dirname(own), own })),
    scratchRoots: [...workspaces, ...scratch.map(inRuntime)],
    workspaceDirectoryAliases: workspaces.map((directory) => ({ path: path.dirname(directory), directory })),
    readOnlyRoots: unique([
      ...places.applicationRoots,
      ...[harness, realHarness].map((folder) => path.join(folder, 'skills')),
      ...[userData, realUserData].map((folder) => path.join(folder, 'private', 'skill-workspaces')),
      inRuntime('xdg-config/opencode'),
      ...startup,
    ]),
    programRoots: unique([places.programDirectory, process.execPath, ...places.applicationRoots]),
    connectorRules: {},
    ...(linux && {
      commandPlaces: {
        kind: 'bubblewrap',
        ...(places.commandSandbox !== undefined && { program: places.commandSandbox }),
        privateFolder: inRuntime('sandbox'),
        application,
        // What tools said in other chats.
        hidden: [...logins, ...linux.session, ...linux.crashes, inRuntime(TOOL_OUTPUT)],
        startup,
        startupRecord: startupRecord(userData),
        trash: homeTrashFolder(places.homePath, {}),
        fixed: foldersAround([...application, ...logins, ...startup], homes),
        open: linux.sessionTools,
        sockets: Object.entries(linux.sockets).map(([name, place]) => ({
          place,
          own: inRuntime(`tmp/${name}`),
        })),
      },
    }),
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

/** All the way up, since a folder can be moved away with whatever it holds. Those around the home are the system's. */
function foldersAround(places: readonly string[], homes: readonly string[]): string[] {
  const around = new Set<string>();
  const isAboveHome = (folder: string) => homes.some((home) => isWithin(folder, home));
  for (const place of places) {
    for (let folder = path.dirname(place); !isAboveHome(folder); folder = path.dirname(folder))
      around.add(folder);
  }
  return [...around];
}

/**
 * Many members keep their settings in a folder of their own, and have links to it in the usual places. One may lead to a
 * file that does not exist yet.
 */
async function withRealPlaces(places: readonly string[]): Promise<string[]> {
  const real = Array.from(await entriesAt(places), async ([, { kind, place }]) => {
    if (kind !== 'link') return place;
    const target = (await linkTrail(place))?.target ?? place;
    // What is switched off leads to "/dev/null", which stays everybody's.
    return isWithin('/dev', target) ? place : target;
  });
  return unique([...places, ...(await Promise.all(real))]);
}

export function unique(values: readonly (string | undefined)[]): string[] {
  return [...new Set(values)].filter((value) => value !== undefined);
}
