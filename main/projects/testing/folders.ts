import { lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import path from 'node:path';
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import { PRIVATE, projectsOn, SHARED } from '../../harness-state/testing/application.ts';
import { MARA, TestDevice, uuid } from '../../harness-state/testing/device.ts';
import type { ProjectEntry } from '../../local-data/records.ts';
import type { ProjectWorkspacesOptions } from '../folders/options.ts';

/** Everything below a folder, by path: a file's text, a link's target, or null for a folder. */
export function treeOf(folder: string, prefix = ''): Record<string, string | null> {
  const entries = readdirSync(folder).flatMap((name): [string, string | null][] => {
    const place = path.join(folder, name);
    const found = lstatSync(place);
    if (found.isSymbolicLink()) return [[prefix + name, `-> ${readlinkSync(place)}`]];
    if (!found.isDirectory()) return [[prefix + name, readFileSync(place, 'utf8')]];
    return [[prefix + name, null], ...Object.entries(treeOf(place, `${prefix}${name}/`))];
  });
  return Object.fromEntries(entries);
}

/** A shared project that is linked to the folder "team". `done` lists what the system was asked to do. */
export async function linkedProject(options: Partial<ProjectWorkspacesOptions> = {}) {
  const device = new TestDevice();
  const id = await device.workspace('team');
  const workspace = { id, label: 'Team', owner_id: MARA, device_id: uuid(9), shared_id: uuid(50) };
  const done: string[] = [];
  const action = (name: string) => async (place: string) =>
    void done.push(`${name} ${path.relative(device.folder, place)}`);
  const projects = projectsOn(device, {
    shared: {
      linkedWorkspace: async () => workspace,
      linkedWorkspaceId: () => id,
      shareFolder: async (handle) => ({ ...workspace, id: handle }),
    },
    system: {
      openPath: action('open'),
      revealPath: action('reveal'),
      trashPath: action('trash'),
      copyText: action('copy'),
    },
    ...options,
  });
  const project: ProjectEntry = Object.assign(projects.entries.get(SHARED) as ProjectEntry, { workspace });
  return {
    ...projects,
    device,
    done,
    project,
    privateProject: projects.entries.get(PRIVATE) as ProjectEntry,
  };
}

/** The same project as a copy of a cloud folder in "team", with files that are only in the cloud. */
export async function copiedProject(inCloud: Record<string, string>) {
  const cloud = new Map(Object.entries(inCloud));
  const network = { isUp: true };
  const root = {
    workspaceHandleId: 'workspace_copy_of_the_team' as OpaqueWorkspaceHandleId,
    label: 'Launch',
  };
  const rig: Awaited<ReturnType<typeof linkedProject>> = await linkedProject({
    shared: { linkedWorkspace: async () => null, linkedWorkspaceId: () => null } as never,
    cloudCopies: {
      folder: async () => ({ ...root, directory: rig.device.path('team') }),
      status: () => ({
        service: 'sharepoint',
        checkedAt: null,
        cloudOnly: [...cloud].map(([file, text]) => ({ path: file, size: text.length })),
      }),
      async fetch(_projectId: string, paths: readonly string[]) {
        for (const file of paths.filter((wanted) => network.isUp && cloud.has(wanted))) {
          rig.device.write(`team/${file}`, cloud.get(file));
          cloud.delete(file);
        }
        return {};
      },
    } as never,
  });
  return { ...rig, network };
}
