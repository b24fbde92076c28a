/*
 * Joins the member's project folders, chat bindings and sharing into one set of services. Sharing
 * and the project folders need each other: the folders get sharing's services directly, and
 * sharing gets callbacks that reach the folders later. chatLookups answers questions about a chat
 * from its saved binding, and resolveTaskWorkspace tries the possible folders of a task in a fixed
 * order. start sets the folder adoption going and then sharing, and stop ends them in the same
 * order.
 */
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import type { HarnessSessionBinding } from '../contracts/harness/bindings.ts';
import { isInternalHarnessSession } from '../contracts/harness/capabilities.ts';
import { HarnessSessionIdSchema } from '../contracts/harness/identifiers.ts';
import {
  taskExecutionPreferences,
  type WorkspaceSelection,
} from '../contracts/work-items/execution-preferences.ts';
import { DeviceStateHarnessSessionBindingStore } from '../harness-state/bindings.ts';
import { ProjectChatSessions, ProjectFolderAdoption } from '../projects/chats.ts';
import type { ConnectorAccess } from '../projects/cloud.ts';
import { DesktopProjectWorkspaces, PrivateProjectFolders, type FolderTask } from '../projects/folders.ts';
import type { SharedWorkspaceService, WorkspaceTask } from '../projects/shared.ts';
import type { ApplicationContext } from './context.ts';
import { createSharing } from './sharing.ts';

const MAX_PROJECT_CHATS = 50;

export type ProjectServices = ReturnType<typeof createProjectServices>;

/** The member's projects as this computer knows them: their folders, and which chat belongs to which. */
export function createProjectServices(context: ApplicationContext, connectorAccess: () => ConnectorAccess) {
  const { cloud, files, options, product, record } = context;
  const { localData, projectDirectory, session } = cloud;
  const { platform } = options;
  const catalogue = files.workspaceCatalogue;
  // createSharing must not call the two folder callbacks while it runs. They read
  // projectWorkspaces, which is declared further down, and reading it before that line has run
  // throws a ReferenceError.
  const sharing = createSharing(context, {
    connectorAccess,
    // Null says that the private project is not known yet, which is not the same as an empty set
    // of folders. A project without a handle adds nothing, since flatMap flattens its empty array
    // away: handles h1, none and h2 give h1 and h2.
    projectFolders: () =>
      projectDirectory.privateProjectId() === null
        ? null
        : new Set(
            projectDirectory.list().flatMap((project) => projectWorkspaces.folderHandle(project) ?? []),
          ),
    isPrivateFolder: (organizationId, handle) => projectWorkspaces.isPrivateFolder(organizationId, handle),
  });
  // The type is written out because this constant and sharing refer to each other, so inferring it
  // could go round in a circle.
  const projectWorkspaces: DesktopProjectWorkspaces = new DesktopProjectWorkspaces({
    platform,
    localData,
    catalogue,
    projects: projectDirectory,
    privateFolders: new PrivateProjectFolders({
      home: options.homePath,
      platform,
      localData,
      catalogue,
      organizationName: (organizationId) =>
        session.snapshot.organizations.find(({ id }) => id === organizationId)?.name ?? null,
    }),
    shared: sharing.sharedWorkspaces,
    cloudCopies: sharing.cloudCopies,
    system: options.systemActions,
    hasWorkflowFolder: ({ workflowId: id, ...scope }) =>
      files.resources.hasGeneralWorkspace({ ...scope, generalWorkspace: { kind: 'workflow', id } }),
  });
  const projectChats = new ProjectChatSessions({ directory: projectDirectory, folders: projectWorkspaces });
  const bindings = new DeviceStateHarnessSessionBindingStore(localData, {
    privateProjectId: () => projectDirectory.privateProjectId(),
    onUnreadable: files.onUnreadable,
  });
  const adoption = new ProjectFolderAdoption({
    localData,
    directory: projectDirectory,
    chats: bindings,
    folders: projectWorkspaces,
    projects: product,
    record,
  });
  // Empty until start has run, so that stop can skip an adoption that never began.
  let stopAdoption: (() => void) | undefined;
  return {
    projectDirectory,
    projectWorkspaces,
    projectChats,
    sharing,
    bindings,
    chats: chatLookups(bindings, projectChats),
    resolveTaskWorkspace: (task: FolderTask & WorkspaceTask) =>
      resolveTaskWorkspace(projectWorkspaces.tasks, sharing.sharedWorkspaces, task),
    start(): void {
      stopAdoption = adoption.start();
      sharing.start();
    },
    async stop(): Promise<void> {
      stopAdoption?.();
      await sharing.stop();
    },
  };
}

/** The folder in which a task's agent works on this computer; the first answer wins. */
async function resolveTaskWorkspace(
  folders: DesktopProjectWorkspaces['tasks'],
  shared: SharedWorkspaceService,
  saved: FolderTask & WorkspaceTask,
): Promise<WorkspaceSelection | null> {
  // The project's folder is applied to the task first, and each step below works on the result,
  // not on the saved task.
  const task = folders.withProjectFolder(saved);
  const linkedFolder = async () => {
    // The shared folders work on one task at a time, so a task without a folder does not queue there.
    if (taskExecutionPreferences(task.agentConfiguration).workspace === null) return null;
    // When the shared folders fail, a cloud copy may still answer. If there is none, the original
    // error is thrown again and no fallback folder is used, whereas a plain null lets the search
    // go on.
    return shared.resolveTask(task).catch(async (error: unknown) => {
      const copy = await folders.cloudCopyTaskWorkspace(task);
      if (copy === null) throw error;
      return copy;
    });
  };
  // Each source is asked only after the ones before it gave null, so the order is the precedence.
  // A rejection is not null and ends the search. The cloud copy is asked here for tasks whose
  // linked folder gave null without failing.
  return (
    (await folders.privateTaskWorkspace(task)) ??
    (await linkedFolder()) ??
    (await folders.cloudCopyTaskWorkspace(task)) ??
    folders.fallbackTaskWorkspace(task)
  );
}

/** What is true of a chat by its binding on this device, whatever its agent or the window may claim. */
export function chatLookups(
  bindings: DeviceStateHarnessSessionBindingStore,
  projectChats: ProjectChatSessions,
) {
  // An id that does not fit the schema is treated like an unknown chat, and the store is not
  // asked. A binding of another organization gives null too, so a caller cannot tell these cases
  // apart.
  const chatBinding = async (scope: LocalDataScope, sessionId: string) => {
    const binding = HarnessSessionIdSchema.safeParse(sessionId).success
      ? await bindings.get(sessionId)
      : null;
    return binding?.organizationId === scope.organizationId ? binding : null;
  };
  /** The runtime's own chats belong to no project. */
  const projectChat = async (scope: LocalDataScope, sessionId: string) => {
    const binding = await chatBinding(scope, sessionId);
    return binding && !isInternalHarnessSession(binding) ? binding : null;
  };
  const chatUsageProject = async (scope: LocalDataScope, sessionId: string) => {
    const binding = await projectChat(scope, sessionId);
    // Goes by the effective project that projectChats works out, which need not be the one written
    // in the binding.
    return binding && projectChats.effectiveProjectId(binding);
  };
  return {
    chatBinding,
    chatUsageProject,
    // Reads through chatBinding and not projectChat, so the runtime's own chats can have a task
    // although they have no project.
    chatTask: async (scope: LocalDataScope, sessionId: string) =>
      (await chatBinding(scope, sessionId))?.taskId ?? null,
    // A failure of any step becomes null here, while the other lookups let errors of the store
    // reach their caller.
    projectContext: (scope: LocalDataScope, sessionId: string) =>
      projectChat(scope, sessionId)
        .then((binding) => projectChats.context(binding))
        .catch(() => null),
    /** The member's other chats of the same project, the last used first. */
    projectChatList: async (scope: LocalDataScope, sessionId: string) => {
      const projectId = await chatUsageProject(scope, sessionId);
      if (projectId === null) return [];
      // A chat counts as empty only when hasMessages is exactly false; undefined lets it through.
      const isOther = (chat: HarnessSessionBinding) =>
        chat.sessionId !== sessionId && !chat.creationPending && chat.hasMessages !== false;
      // The filter goes in together with the limit. Applied to the returned list instead, the
      // asking chat could take up one of the 50 places.
      const chats = await bindings.listTopLevel({ ...scope, projectId }, MAX_PROJECT_CHATS, isOther);
      return chats.map((chat) => ({
        sessionId: chat.sessionId,
        title: chat.title,
        lastUsedAt: chat.lastUsedAt ?? chat.updatedAt,
      }));
    },
  };
}
