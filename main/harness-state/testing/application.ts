import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import type { ProjectEntry } from '../../local-data/records.ts';
import { ProjectChatSessions } from '../../projects/chats.ts';
import { DesktopProjectWorkspaces, PrivateProjectFolders } from '../../projects/folders.ts';
import type { ProjectWorkspacesOptions } from '../../projects/folders/options.ts';
import { DesktopPrivateHarnessApplication } from '../application.ts';
import type { PrivateApplicationOptions } from '../private/options.ts';
import { ChatTemporaryFiles } from '../temporary-files.ts';
import { ACME, uuid, type TestDevice } from './device.ts';

/**
 * Numbers 10 to 12 stay clear of 1 to 4, which the device module gives to organizations and
 * members.
 */
export const [PRIVATE, SHARED, MODEL] = [uuid(10), uuid(11), uuid(12)];

/**
 * The fields replace whole top-level values and are not merged into them: passing
 * effectiveConfiguration drops the default permissions unless they are repeated. The cast means
 * that a missing or misspelt field shows up only when the test runs.
 */
export function catalogueWith(fields: object = {}): ResolvedHarnessCatalog {
  return {
    models: [{ id: MODEL, providerKey: 'gateway' }],
    planModels: [],
    skills: [],
    mcpServers: [],
    connectorServerIds: new Set(),
    connectorBranding: new Map(),
    effectiveConfiguration: { permissions: { mcpToolIds: [] } },
    ...fields,
  } as unknown as ResolvedHarnessCatalog;
}

/** The member's projects as the local copy lists them; clearing the map makes the list unreadable. */
export function projectsOn(device: TestDevice, options: Partial<ProjectWorkspacesOptions> = {}) {
  // Returns an id and entry pair, the shape the Map constructor takes; 'as const' keeps it a tuple
  // instead of a plain array.
  const entry = (id: string, kind: string, name: string) =>
    [
      id,
      {
        id,
        kind,
        name,
        organizationId: ACME,
        brief: '',
        memoryEnabled: true,
        role: 'editor',
        workspace: null,
      } as ProjectEntry,
    ] as const;
  const entries = new Map([entry(PRIVATE, 'private', 'Private'), entry(SHARED, 'shared', 'Launch')]);
  // The closures look into the map at each call. Deleting PRIVATE from it makes privateProjectId()
  // return null at once, with no need to build the folders again.
  const directory = {
    privateProjectId: () => (entries.has(PRIVATE) ? PRIVATE : null),
    get: (id: string) => entries.get(id) ?? null,
    list: () => [...entries.values()],
  };
  // Empty at first, so no workflow has a folder until a test adds its id to the returned set.
  const workflowFolders = new Set<string>();
  const privateFolders = new PrivateProjectFolders({
    home: device.path('home'),
    platform: 'darwin',
    localData: device,
    catalogue: device.catalogue,
    organizationName: () => 'Acme',
  });
  const folders = new DesktopProjectWorkspaces({
    platform: 'darwin',
    localData: device,
    catalogue: device.catalogue,
    privateFolders,
    shared: { linkedWorkspace: async () => null, linkedWorkspaceId: () => null } as never,
    cloudCopies: {
      // No project has a cloud copy here, and syncing resolves without doing anything.
      folder: async () => null,
      syncEarlier: async () => undefined,
      handleFor: () => null,
    } as never,
    system: {} as never,
    projects: directory,
    hasWorkflowFolder: async ({ workflowId }) => workflowFolders.has(workflowId),
    ...options,
  });
  return {
    entries,
    directory,
    workflowFolders,
    privateFolders,
    folders,
    chats: new ProjectChatSessions({ directory, folders }),
  };
}

/** The real application over real stores. What lies above it does nothing, unless a test says otherwise. */
export function applicationOn(device: TestDevice, options: Partial<PrivateApplicationOptions> = {}) {
  // Each call makes a new registry over the same device, so a second application on it starts as
  // after a restart.
  const resources = device.registry();
  const projects = projectsOn(device);
  const application = new DesktopPrivateHarnessApplication({
    localData: device,
    catalog: { loadResolvedCatalog: async () => catalogueWith(), awaitsSkill: async () => false },
    resources,
    workspaceCatalogue: device.catalogue,
    temporaryFiles: new ChatTemporaryFiles(device.path('temporary')),
    runtime: {
      // The runtime is ready at once and stays at generation 1; a test of restarts has to pass its
      // own.
      ensureReady: async () => ({ disposition: 'ready', generation: 1 }),
      loadExecutionCatalog: async () => catalogueWith(),
      recoverAfterGatewayRejection: async () => undefined,
    },
    projects: projects.chats,
    chatCapabilities: { inherit: () => undefined, select: () => undefined, delete: () => undefined },
    loadWorkspaceTask: async () => null,
    resolveTaskWorkspace: (task) => projects.folders.tasks.privateTaskWorkspace(task),
    homePath: device.path('home'),
    projectFileLocation: async () => null,
    inlineUiSetting: async () => false,
    taskQueueChanged: () => undefined,
    taskAttention: { observeThen: async (_event, then) => then() },
    taskFinalizer: { finalize: async () => undefined },
    achievements: { captureAward: () => () => undefined, acceptedPrompt: () => undefined },
    ...options,
  });
  // The registry and projects are those built here, even when options gave the application others.
  return { application, resources, projects };
}
