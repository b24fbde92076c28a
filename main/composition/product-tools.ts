/*
 * Gives the agents' product tools their reach into the application, for one member and
 * organization at a time. The factory calls productToolHost with a scope, and the host answers
 * tool calls with that scope bound in. chatProjects settles the project in which a call acts, and
 * projectsPort uses the same function to name a chat's current project. A host can outlive the
 * sign-in it was made for, so calls that act on the member's data compare its scope with the one
 * open in localData.
 */
import type { TaskRecurrenceScheduler } from '../automations/scheduler.ts';
import type { AutomationCheckTests } from '../automations/scripts.ts';
import type { DesktopChatCapabilities } from '../chat/capabilities.ts';
import { createDesktopProjectsPort } from '../chat/projects.ts';
import { CapabilityFailure } from '../contracts/agents/failures.ts';
import { scopesEqual, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import { roleRefusalSentence } from '../contracts/product/role-refusal.ts';
import {
  ProductionDesktopProductMcpGenerationFactory,
  type ProductToolHost,
} from '../generations/product-session.ts';
import { taskUpdateLocalState } from '../local-data/records.ts';
import { meetingTranscriptPort, type MeetingReads } from '../meetings/follow-up.ts';
import { invalidField, ProductMcpApplicationError, refusal } from '../product-tools/errors.ts';
import type { CallScope } from '../product-tools/ports.ts';
import type { TaskAgentExecutor } from '../tasks/executor.ts';
import type { CloudComposition } from './cloud.ts';
import type { ApplicationContext } from './context.ts';
import type { createProjectServices } from './projects.ts';

/**
 * The part of the application context that the host uses, narrowed so that a caller can supply it
 * without a whole application.
 */
export interface ProductToolContext {
  readonly cloud: Pick<CloudComposition, 'cloud' | 'localData'>;
  readonly product: Pick<
    ApplicationContext['product'],
    'productSync' | 'listProjects' | 'executeProject' | 'searchPeople'
  >;
  readonly files: { readonly resources: Pick<ApplicationContext['files']['resources'], 'registerWorkspace'> };
}

type ProjectServices = ReturnType<typeof createProjectServices>;

export interface ChatProjectNeeds extends Pick<
  ProjectServices,
  'projectDirectory' | 'projectChats' | 'bindings'
> {
  readonly chats: Pick<ProjectServices['chats'], 'chatBinding' | 'chatTask'>;
}

interface FolderNeeds {
  readonly projectWorkspaces: Pick<ProjectServices['projectWorkspaces'], 'folder'>;
}

interface ProductToolNeeds {
  readonly projects: ChatProjectNeeds & FolderNeeds;
  readonly checkTests: AutomationCheckTests;
  readonly meetings: MeetingReads;
  readonly scheduler: () => Pick<TaskRecurrenceScheduler, 'invalidate'>;
  readonly executor: () => Pick<TaskAgentExecutor, 'executionContext' | 'launchCreated'>;
  /** Built later than the product tools, as is the executor. */
  readonly capabilities: () => Pick<DesktopChatCapabilities, 'assertBoundSession' | 'assertToolsetLoaded'>;
}

/**
 * From a capability's failure code to the reason that a tool reports. A code that is missing here
 * reaches the caller as the original error.
 */
const NOT_LOADED_REASONS: ReadonlyMap<string, string> = new Map([
  ['automations_not_loaded', 'automations_capability_not_loaded'],
  ['capability_not_loaded', 'projects_capability_not_loaded'],
]);

export function createProductTools(context: ApplicationContext, needs: ProductToolNeeds) {
  return new ProductionDesktopProductMcpGenerationFactory({
    cloud: context.cloud.cloud.productMcp,
    host: (scope) => productToolHost(context, needs, scope),
    appVersion: context.options.appVersion,
    record: context.record,
  });
}

/** What the product tools of one member and organization get from the rest of the application. */
export function productToolHost(
  context: ProductToolContext,
  { projects, capabilities, executor, checkTests, scheduler, meetings }: ProductToolNeeds,
  scope: LocalDataScope,
): ProductToolHost {
  const { localData } = context.cloud;
  const { product } = context;
  const { bindings, chats } = projects;
  // Asked anew at each use, so a host made before a change of member does not keep its first
  // answer.
  const isOpen = () => scopesEqual(localData.access?.scope ?? null, scope);
  const chatProject = chatProjects(context, projects, scope);
  return {
    taskUpdateState: taskUpdateLocalState(localData, scope),
    refreshTasks: (targets) => product.productSync.committed('agent-tool', scope, targets),
    automationsChanged() {
      scheduler().invalidate();
      localData.notifyAutomationChanged();
    },
    validateProductSession: (sessionId) => capabilities().assertBoundSession(scope, sessionId),
    assertToolsetLoaded: (sessionId, toolset) =>
      capabilities()
        .assertToolsetLoaded(scope, sessionId, toolset)
        .catch((error: unknown) => {
          // The code 'capability_not_loaded' becomes a failed_precondition refusal with
          // 'projects_capability_not_loaded'. An error of another class gives false and an
          // unlisted code gives undefined, and both rethrow the error unchanged.
          const reason = error instanceof CapabilityFailure && NOT_LOADED_REASONS.get(error.code);
          throw reason ? refusal('failed_precondition', reason) : error;
        }),
    chatProject,
    chatTask: (sessionId) => chats.chatTask(scope, sessionId),
    taskCreated(taskId, sessionId) {
      // Without this check, the origin of a task could be recorded after another member's data has
      // been opened. The record is then skipped without an error.
      if (isOpen()) bindings.recordTaskOrigin(taskId, sessionId);
    },
    resolveTaskExecution: (...question) => executor().executionContext(...question),
    // True means only that the scope is open and the launch was asked for. The call neither waits
    // for the launch nor reports its failure.
    launchCreatedTask(taskId, revision) {
      // The executor has logged the failure, and the task stays for the member to start.
      if (isOpen())
        executor()
          .launchCreated(taskId, revision)
          .catch(() => undefined);
      return isOpen();
    },
    testedCheckTools: (sessionId, script) => checkTests.find(sessionId, script),
    meetings: meetingTranscriptPort(meetings, scope),
    projects: projectsPort(context, projects, scope, chatProject),
  };
}

/**
 * For calls that must fail when the scope is no longer open; isOpen makes the same comparison
 * where skipping the work is enough.
 */
function assertOpen({ localData }: ProductToolContext['cloud'], scope: LocalDataScope): void {
  if (!scopesEqual(localData.access?.scope ?? null, scope))
    throw new ProductMcpApplicationError('unauthenticated');
}

/** The project in which a chat's tools act: the one that a call names, else the chat's own. */
export function chatProjects(
  context: Pick<ProductToolContext, 'cloud'>,
  { projectDirectory, projectChats, chats }: ChatProjectNeeds,
  scope: LocalDataScope,
) {
  const { cloud } = context.cloud;
  // Makes the sentence that a viewer gets instead of a change. The cloud's explanation is used if
  // there is one. When it is null or the request fails, an abort included, a general one takes its
  // place, with the locally known project name and no contacts.
  const viewerRefusal = async (projectId: string, signal: AbortSignal) => {
    const action = 'chat_changes';
    const explained = await cloud.projects
      .explainRoleRefusal({ projectId, action }, signal)
      .catch(() => null);
    const projectName = projectDirectory.get(projectId)?.name ?? 'this project';
    return roleRefusalSentence(
      explained ?? {
        action,
        projectName,
        role: 'viewer',
        contactKind: 'manager',
        contacts: [],
        moreContacts: false,
      },
    );
  };
  return async ({ sessionId, projectId }: CallScope): ReturnType<ProductToolHost['chatProject']> => {
    const binding = await chats.chatBinding(scope, sessionId);
    // Checked after the wait, because the member may have changed while the binding was read. The
    // lookups below do not wait, so nothing can change between this check and them.
    assertOpen(context.cloud, scope);
    // Only undefined means that the call named no project. A named one is looked up within the
    // scope's organization, and null then tells the agent to correct its project_id.
    const project =
      projectId === undefined
        ? projectChats.scope(binding)
        : projectChats.scopeFor(projectId, scope.organizationId);
    if (project === null) {
      throw invalidField(
        'project_id',
        "This is not one of the user's projects. Copy project_id from projects.list.",
      );
    }
    const { target, filter, viewer } = project;
    return {
      target,
      filter,
      readOnly: viewer && target ? (signal) => viewerRefusal(target, signal) : undefined,
    };
  };
}

function projectsPort(
  { cloud, product, files }: ProductToolContext,
  { projectDirectory, projectWorkspaces }: ChatProjectNeeds & FolderNeeds,
  scope: LocalDataScope,
  chatProject: ReturnType<typeof chatProjects>,
) {
  const { organizationId } = scope;
  const assertCurrent = () => assertOpen(cloud, scope);
  // Checks once, before the work begins. As the function is async, a closed scope shows as a
  // rejected promise and not as a synchronous throw.
  const whileOpen = async <Value>(work: () => Promise<Value>) => {
    assertCurrent();
    return work();
  };
  return createDesktopProjectsPort({
    organizationId,
    listProjects: () => whileOpen(() => product.listProjects()),
    executeProject: (command) => whileOpen(() => product.executeProject(command)),
    searchPeople: (query, signal) => whileOpen(() => product.searchPeople(query, signal)),
    registerFolder: (directory) =>
      whileOpen(() =>
        files.resources.registerWorkspace({ organizationId, directory, deferSave: true, assertCurrent }),
      ),
    // No project is named here, so the answer is the chat's own: its target, else its filter, else
    // null.
    async currentProject(sessionId) {
      const { target, filter } = await chatProject({ sessionId });
      return target ?? filter ?? null;
    },
    // An unknown project and a folder that cannot be had both give null, so the caller sees no
    // difference between them.
    async folderOf(projectId) {
      const project = projectDirectory.get(projectId);
      return project ? projectWorkspaces.folder(project).catch(() => null) : null;
    },
  });
}
