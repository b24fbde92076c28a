import type { ChatErrorName } from '../../contracts/ipc/error-names.ts';
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import type { CreateHarnessSessionRequest } from '../../contracts/harness/sessions.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { ProjectIdSchema } from '../../contracts/values/identifiers.ts';
import { firstCodePoints } from '../../contracts/values/text.ts';
import type { MirrorProjectDirectory, ProjectEntry } from '../../local-data/records.ts';

export const MAX_PROJECT_NAME_LENGTH = 120;
const MAX_PROJECT_BRIEF_LENGTH = 4000;

export class ProjectChatError extends Error {
  override readonly name = 'ProjectChatError' satisfies ChatErrorName;
  readonly code:
    | 'not_ready'
    | 'not_member'
    | 'workspace_mismatch'
    | 'workspace_unavailable'
    | 'project_folder_missing';

  constructor(code: ProjectChatError['code'], options?: ErrorOptions) {
    super('The project chat could not be started.', options);
    this.code = code;
  }
}

/** What an agent is told of the project that it works in. */
export interface ProjectContext {
  readonly id: string;
  readonly name: string;
  readonly brief: string;
  readonly private?: true;
  readonly viewer?: true;
}

export interface ProductToolScope {
  /** Where the product tools create and change things. */
  readonly target?: string;
  /** Whose items they see. */
  readonly filter?: string;
  /** They only read. */
  readonly viewer?: true;
}

interface Chat {
  readonly organizationId: string;
  readonly projectId?: string | null;
  readonly taskId: string | null;
}

interface ProjectChatOptions {
  readonly directory: Pick<MirrorProjectDirectory, 'privateProjectId' | 'get' | 'list'>;
  readonly folders: {
    chatWorkspace(project: ProjectEntry): Promise<OpaqueWorkspaceHandleId>;
    folderHandle(project: ProjectEntry): string | null;
    privateChatWorkspace(organizationId: string): Promise<OpaqueWorkspaceHandleId>;
  };
}

/** Which project a chat counts in, where it starts, and who may go on with it. */
export class ProjectChatSessions {
  readonly #directory: ProjectChatOptions['directory'];
  readonly #folders: ProjectChatOptions['folders'];

  constructor({ directory, folders }: ProjectChatOptions) {
    this.#directory = directory;
    this.#folders = folders;
  }

  /** Null until the list of projects can be read. */
  privateProjectId(): string | null {
    return this.#directory.privateProjectId();
  }

  /** Chats from before projects count in the Private project; a task's chat does not. */
  effectiveProjectId(chat: Chat, privateProjectId = () => this.privateProjectId()): string | null {
    return chat.projectId ?? (chat.taskId === null ? privateProjectId() : null);
  }

  async prepareCreate(request: CreateHarnessSessionRequest): Promise<CreateHarnessSessionRequest> {
    const { organizationId, parentSessionId, taskId, workspaceHandleId } = request;
    if (parentSessionId !== null) return request;
    if (!request.projectId && taskId !== null) return request;
    if (!request.projectId && workspaceHandleId !== null) return this.#inFolder(request);
    const projectId = request.projectId ?? this.privateProjectId();
    if (projectId === null) {
      const folder = this.#folders.privateChatWorkspace(organizationId);
      return { ...request, workspaceHandleId: await folder.catch(asChatError('workspace_unavailable')) };
    }
    if (taskId !== null) {
      if (this.privateProjectId() !== null) this.#membership(projectId, organizationId);
      return request;
    }
    const project = this.#membership(projectId, organizationId);
    const whenMissing = project.kind === 'shared' ? 'project_folder_missing' : 'workspace_unavailable';
    const folder = await this.#folders.chatWorkspace(project).catch(asChatError(whenMissing));
    if ((workspaceHandleId ?? folder) !== folder) throw new ProjectChatError('workspace_mismatch');
    return { ...request, projectId: ProjectIdSchema.parse(project.id), workspaceHandleId: folder };
  }

  /**
   * Before a fork and before each prompt. Any role may: a viewer's chat is read-only through its tool scope.
   * Until the list can be read, a chat with a project is refused as not ready.
   */
  assertMayChat(chat: Chat): void {
    const projectId = this.effectiveProjectId(chat);
    if (projectId !== null) this.#membership(projectId, chat.organizationId);
  }

  scope(chat: Chat | null | undefined): ProductToolScope {
    const privateId = this.privateProjectId();
    const projectId = chat?.projectId ?? privateId;
    if (projectId === null) return {};
    return projectId === privateId
      ? { filter: projectId }
      : sharedScope(projectId, this.#directory.get(projectId));
  }

  /** For a project that the agent names; null when the member has no such project. */
  scopeFor(projectId: string, organizationId: string): ProductToolScope | null {
    const privateId = this.privateProjectId();
    const project = privateId === null ? null : this.#project(projectId, organizationId);
    if (project?.id === privateId) return { filter: privateId };
    return project?.kind === 'shared' ? sharedScope(project.id, project) : null;
  }

  memoryEnabled(chat: Chat): boolean {
    const projectId = this.effectiveProjectId(chat);
    return projectId === null || this.#directory.get(projectId)?.memoryEnabled !== false;
  }

  context(chat: Chat | null | undefined): ProjectContext | null {
    const privateId = this.privateProjectId();
    const id = chat && this.effectiveProjectId(chat, () => privateId);
    if (!id) return null;
    // The Private project's brief is the AGENTS.md in its folder.
    if (id === privateId) return { id, name: 'Private', brief: '', private: true };
    const project = this.#project(id, chat.organizationId);
    if (project?.kind !== 'shared') return null;
    const name = firstCodePoints(project.name.trim(), MAX_PROJECT_NAME_LENGTH);
    const brief = firstCodePoints(project.brief.trim(), MAX_PROJECT_BRIEF_LENGTH);
    return name === '' ? null : { id, name, brief, ...viewerMark(project) };
  }

  /** A chat in a project's folder belongs to that project, or it would work there under the Private project's rules. */
  #inFolder(request: CreateHarnessSessionRequest): CreateHarnessSessionRequest {
    const [project, other] = this.#directory
      .list()
      .filter((entry) => this.#folders.folderHandle(entry) === request.workspaceHandleId);
    return project && !other ? { ...request, projectId: ProjectIdSchema.parse(project.id) } : request;
  }

  #project(projectId: string, organizationId: string): ProjectEntry | null {
    const project = this.#directory.get(projectId);
    return project?.organizationId.toLowerCase() === organizationId.toLowerCase() ? project : null;
  }

  #membership(projectId: string, organizationId: string): ProjectEntry {
    if (this.privateProjectId() === null) throw new ProjectChatError('not_ready');
    const project = this.#project(projectId, organizationId);
    if (project === null) throw new ProjectChatError('not_member');
    return project;
  }
}

function viewerMark(project: ProjectEntry | null) {
  return project?.role === 'viewer' && { viewer: true as const };
}

function sharedScope(projectId: string, project: ProjectEntry | null): ProductToolScope {
  return { target: projectId, filter: projectId, ...viewerMark(project) };
}

function asChatError(whenMissing: ProjectChatError['code']): (cause: unknown) => never {
  return (cause) => {
    const issue = cause instanceof ProductBoundaryError ? cause.issue : null;
    if (issue === 'workspace_unavailable') throw new ProjectChatError(whenMissing, { cause });
    throw issue === 'auth_expired' ? new ProjectChatError('not_ready', { cause }) : cause;
  };
}
