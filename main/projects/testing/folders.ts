/*
 * Sets up project folders for tests and reads them back. linkedProject builds the projects over a
 * device and notes system actions in an array instead of doing them. copiedProject prepares a
 * practice drive and its copies, then hands both to linkedProject with a shared part that knows no
 * linked folder. treeOf turns the resulting folder into a flat record that a test can compare.
 */
import { lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import path from 'node:path';
import { PRIVATE, projectsOn, SHARED } from '../../harness-state/testing/application.ts';
import { MARA, TestDevice, uuid } from '../../harness-state/testing/device.ts';
import type { ProjectEntry } from '../../local-data/records.ts';
import { ProjectCloudCopies } from '../cloud/copies.ts';
import { practiceDrive, writeFiles } from '../cloud/testing/drive.ts';
import type { ProjectWorkspacesOptions } from '../folders/options.ts';

/** Everything below a folder, by path: a file's text, a link's target, or null for a folder. */
export function treeOf(folder: string, prefix = ''): Record<string, string | null> {
  const entries = readdirSync(folder).flatMap((name): [string, string | null][] => {
    const place = path.join(folder, name);
    // lstat does not follow links, so a link to a parent folder is listed as a link and cannot
    // make the recursion endless.
    const found = lstatSync(place);
    if (found.isSymbolicLink()) return [[prefix + name, `-> ${readlinkSync(place)}`]];
    if (!found.isDirectory()) return [[prefix + name, readFileSync(place, 'utf8')]];
    // A folder "a" that holds "b.txt" gives "a": null and "a/b.txt": its text; the null entry
    // makes empty folders visible too.
    return [[prefix + name, null], ...Object.entries(treeOf(place, `${prefix}${name}/`))];
  });
  return Object.fromEntries(entries);
}

/** A shared project that is linked to the folder "team". `done` lists what the system was asked to do. */
export async function linkedProject(
  options: Partial<ProjectWorkspacesOptions> = {},
  device = new TestDevice(),
) {
  const id = await device.workspace('team');
  const workspace = { id, label: 'Team', owner_id: MARA, device_id: uuid(9), shared_id: uuid(50) };
  const done: string[] = [];
  const action = (name: string) => async (place: string) =>
    void done.push(`${name} ${path.relative(device.folder, place)}`);
  // The given options are spread last and replace whole parts: passing shared drops all three
  // functions below.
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
  // Object.assign changes the entry in place, so the one inside projects.entries carries the
  // workspace as well.
  const project: ProjectEntry = Object.assign(projects.entries.get(SHARED) as ProjectEntry, { workspace });
  return {
    ...projects,
    device,
    done,
    project,
    privateProject: projects.entries.get(PRIVATE) as ProjectEntry,
  };
}

/** The same project as the runtime's copy of a cloud folder that is too large to come down by itself. */
export async function copiedProject(inCloud: Record<string, string>) {
  const device = new TestDevice();
  const drive = await practiceDrive(device.path('drives'), 'sharepoint');
  writeFiles(drive.folder, inCloud);
  // An object, so that a test can set isUp to false later and the hook below sees it.
  const network = { isUp: true };
  drive.hooks.around = () => {
    if (!network.isUp) throw new Error('The connection broke.');
  };
  const cloudCopies = new ProjectCloudCopies({
    ...drive,
    root: device.path('copies'),
    localData: device,
    catalogue: device.catalogue,
    locations: async () => [drive.location],
    // Zero bytes for a whole project makes even a few small files too large to be fetched at once.
    limits: async () => ({ wholeProjectBytes: 0, spaceBytes: 1000 }),
    onFailure: () => undefined,
  });
  // The cast lets two functions pass for the full type; both answer null, so no linked folder
  // stands in for the copy.
  const shared = { linkedWorkspace: async () => null, linkedWorkspaceId: () => null } as never;
  return { ...(await linkedProject({ shared, cloudCopies }, device)), network };
}
