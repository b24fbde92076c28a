import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import type { HarnessSessionBinding } from '../contracts/harness/bindings.ts';
import { isInternalHarnessSession } from '../contracts/harness/capabilities.ts';
import { HarnessSessionIdSchema } from '../contracts/harness/identifiers.ts';
import { taskExecutionPreferences } from '../contracts/work-items/execution-preferences.ts';
import { DeviceStateHarnessSessionBindingStore } from '../harness-state/bindings.ts';
import { ProjectChatSessions } from '../projects/chats.ts';
import { DesktopProjectWorkspaces, PrivateProjectFolders, type FolderTask } from '../projects/folders.ts';
import type { ApplicationContext } from './context.ts';

const MAX_PROJECT_CHATS = 50;

export type ProjectServices = ReturnType<typeof createProjectServices>;

/** The member's projects as this computer knows them: their folders, and which chat belongs to which. */
export function createProjectServices({ cloud, files, options }: ApplicationContext) {
  const { localData, projectDirectory, session } = cloud;
  const projectWorkspaces = new DesktopProjectWorkspaces({
    localData,
    projects: projectDirectory,
    privateFolders: new PrivateProjectFolders({
      home: options.homePath,
      localData,
      catalogue: files.workspaceCatalogue,
      organizationName: (organizationId) =>
        session.snapshot.organizations.find(({ id }) => id === organizationId)?.name ?? null,
    }),
    hasWorkflowFolder: ({ workflowId: id, ...scope }) =>
      files.resources.hasGeneralWorkspace({ ...scope, generalWorkspace: { kind: 'workflow', id } }),
    // Absent: shared workspaces and cloud copies, so no shared project has a folder here.
  });
  const projectChats = new ProjectChatSessions({ directory: projectDirectory, folders: projectWorkspaces });
  const bindings = new DeviceStateHarnessSessionBindingStore(localData, {
    privateProjectId: () => projectDirectory.privateProjectId(),
    onUnreadable: files.onUnreadable,
  });
  return {
    projectDirectory,
    projectChats,
    bindings,
    chats: chatLookups(bindings, projectChats),
    /** The folder in which a task's agent works on this computer; the first answer wins. */
    resolveTaskWorkspace: async (saved: FolderTask) => {
      const task = projectWorkspaces.withProjectFolder(saved);
      return (
        (await projectWorkspaces.privateTaskWorkspace(task)) ??
        taskExecutionPreferences(task.agentConfiguration).workspace ??
        projectWorkspaces.fallbackTaskWorkspace(task)
      );
    },
  };
}

/** What is true of a chat by its binding on this device, whatever its agent or the window may claim. */
export function chatLookups(
  bindings: DeviceStateHarnessSessionBindingStore,
  projectChats: ProjectChatSessions,
) {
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
    return binding && projectChats.effectiveProjectId(binding);
  };
  return {
    chatBinding,
    chatUsageProject,
    chatTask: async (scope: LocalDataScope, sessionId: string) =>
      (await chatBinding(scope, sessionId))?.taskId ?? null,
    projectContext: (scope: LocalDataScope, sessionId: string) =>
      projectChat(scope, sessionId)
        .then((binding) => projectChats.context(binding))
        .catch(() => null),
    /** The member's other chats of the same project, the last used first. */
    projectChatList: async (scope: LocalDataScope, sessionId: string) => {
      const projectId = await chatUsageProject(scope, sessionId);
      if (projectId === null) return [];
      const isOther = (chat: HarnessSessionBinding) =>
        chat.sessionId !== sessionId && !chat.creationPending && chat.hasMessages !== false;
      const chats = await bindings.listTopLevel({ ...scope, projectId }, MAX_PROJECT_CHATS, isOther);
      return chats.map((chat) => ({
        sessionId: chat.sessionId,
        title: chat.title,
        lastUsedAt: chat.lastUsedAt ?? chat.updatedAt,
      }));
    },
  };
}
