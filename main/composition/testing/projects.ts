import path from 'node:path';
import type { Backend } from '../../../standins/backend/main.ts';
import {
  DeviceStateHarnessWorkspaceCatalogue,
  HarnessOpaqueResourceRegistry,
} from '../../harness-state/resources.ts';
import { createMirrorProjectDirectory } from '../../local-data/records.ts';
import { signedInDesktop } from '../../product/testing/desktop.ts';
import { createProjectServices, type ProjectServices } from '../projects.ts';

/** A signed-in member's desktop with its real project folders, below a home folder of its own. */
export async function desktopWithFolders(backend: Backend, folder: string, person: string) {
  // Refers to projects before it exists, which works only because the function runs later. Calling
  // it during sign-in would reject.
  const projectFolders = async () => projects.projectWorkspaces;
  const desktop = await signedInDesktop(backend, folder, person, { projectFolders });
  const { cloud, localData, session, application: product } = desktop;
  const workspaceCatalogue = new DeviceStateHarnessWorkspaceCatalogue(localData);
  const resources = new HarnessOpaqueResourceRegistry({
    defaultWorkspaceRoot: path.join(folder, person, 'default'),
    workspaceCatalogue,
  } as never);
  const context = {
    cloud: {
      cloud,
      localData,
      session,
      projectDirectory: createMirrorProjectDirectory(localData, session),
      configuration: { supabaseUrl: backend.origin },
    },
    files: { workspaceCatalogue, resources },
    options: { homePath: path.join(folder, person, 'home'), platform: 'darwin' },
    product,
    record: () => undefined,
  };
  // Connector access is asked for on demand, so this throws only in a test that reaches for a
  // connector.
  const projects: ProjectServices = createProjectServices(context as never, () => {
    throw new Error('This desktop has no connectors.');
  });
  // Project services stop before the desktop closes, as they work on its local data. If stopping
  // fails, the desktop is not closed and the error reaches the test.
  const close = () => projects.stop().then(() => desktop.close());
  return { ...desktop, projects, resources, close };
}
