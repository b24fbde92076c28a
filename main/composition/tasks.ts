/*
 * Connects the executor of agent tasks to the rest of the desktop. createExecutor supplies it with
 * ports for folders, queued messages, dependencies and engine recovery, and DesktopTaskAttention
 * follows the task chats over the relay. The two refer to each other, and some needs are built
 * only after the executor, so these are passed as functions and read when called. Nothing listens
 * to the relay until start is called. The retry ports answer chats about their task, and check
 * that the asking scope is still the open one.
 */
import { stat } from 'node:fs/promises';
import type { DesktopChatCapabilities, ChatCapabilityPorts } from '../chat/capabilities.ts';
import type { ItemChatWake } from '../chat/messages.ts';
import { taskChatHasQueuedWork } from '../chat/queued-work.ts';
import { CapabilityFailure } from '../contracts/agents/failures.ts';
import { scopesEqual, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import { LoadHarnessSessionUiStateRequestSchema } from '../contracts/harness/ui-state.ts';
import { taskRetryLimit } from '../contracts/work-items/execution-preferences.ts';
import type { DesktopGovernedHarnessCoordinator } from '../generations/coordinator.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import type { DesktopPrivateHarnessApplication } from '../harness-state/application.ts';
import type { DesktopHarnessRecoveryController, ProductWindowHarnessRelay } from '../harness-state/relay.ts';
import { DesktopTaskAttention, TaskRetryVisibility } from '../harness-state/task-chats.ts';
import type { PlanProviderService } from '../plans/service.ts';
import { driveAnswers } from '../support/drive-answers.ts';
import { DependencySetupIncompleteError } from '../tasks/dependencies.ts';
import { TaskAgentExecutor } from '../tasks/executor.ts';
import type { ApplicationContext } from './context.ts';
import type { ProjectServices } from './projects.ts';

interface TaskNeeds {
  readonly plans: PlanProviderService;
  readonly projects: ProjectServices;
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly capabilities: DesktopChatCapabilities;
  readonly coordinator: DesktopGovernedHarnessCoordinator;
  readonly itemChatWake: ItemChatWake;
  /** Built later, on the executor. */
  readonly engineRecovery: () => Pick<DesktopHarnessRecoveryController, 'bringBackEngine'>;
  readonly chatState: () => Pick<DesktopPrivateHarnessApplication, 'loadSessionUiState'>;
}

export type Tasks = ReturnType<typeof createTasks>;

/** The executor of agent tasks, and what tells it and the cloud how their chats are doing. */
export function createTasks(context: ApplicationContext, needs: TaskNeeds) {
  const { cloud, product, record } = context;
  // The arrow delays the use of attention, which is declared on the next line. If the executor
  // called chatsHeard while being constructed, it would hit an uninitialized constant and throw.
  const executor = createExecutor(context, needs, () => attention.idle());
  const attention: DesktopTaskAttention = new DesktopTaskAttention({
    bindings: needs.projects.bindings,
    // With no data open the left side is undefined, so no organization counts as active.
    isActiveOrganization: (id) => cloud.localData.access?.scope.organizationId === id,
    cloud: cloud.cloud.collaboration,
    runs: executor,
    changed: (taskId) => void product.productSync.committed('task-attention', undefined, targets(taskId)),
    onFailure: (error) =>
      record({
        level: 'warning',
        component: 'task-agent',
        code: 'task-attention-unavailable',
        attributes: safeErrorDetails(error),
        coalesce: true,
      }),
  });
  const chatPorts = {
    subagentWork: (...report) => executor.observeSubagentWork(...report),
    ...retryPorts(context, needs.projects, executor),
  } satisfies Partial<ChatCapabilityPorts>;
  return {
    chatPorts,
    executor,
    attention,
    // Needs the finished relay, so it is separate from construction. The attention listener is
    // subscribed before the executor is attached, so it also hears events that attaching may set
    // off.
    start(relay: ProductWindowHarnessRelay): void {
      // Ends come by way of the harness' own report, which also has them recorded.
      relay.subscribe((event) => {
        if (event.kind !== 'execution.finished') void attention.observe(event);
      });
      executor.attach(relay);
    },
  };
}

/**
 * Narrows a sync to one task, with no workflows named.
 */
const targets = (taskId: string) => ({ taskIds: [taskId], workflowIds: [] });

function createExecutor(
  context: ApplicationContext,
  { projects, catalog, capabilities, coordinator, chatState, engineRecovery, itemChatWake, plans }: TaskNeeds,
  chatsHeard: () => Promise<void>,
) {
  const { cloud, engine, files, options, product, record } = context;
  const { localData, session, projectDirectory } = cloud;
  // Read anew on each call, because the open organization can change while the executor lives. It
  // is undefined when no local data is open.
  const openOrganization = () => localData.access?.scope.organizationId;
  return new TaskAgentExecutor({
    ...options.taskClock,
    runtime: engine,
    localData,
    session,
    cloud: cloud.cloud.collaboration,
    catalog,
    presence: options.presence,
    bindings: projects.bindings,
    chatSubagents: capabilities.subagentJournal,
    chatsHeard,
    // Without an open organization the chat's state cannot be read, so the answer is true: the
    // caller must not take an unknown queue for an empty one.
    async hasQueuedMessages(sessionId, promptId) {
      const organizationId = openOrganization();
      if (!organizationId) return true;
      const request = LoadHarnessSessionUiStateRequestSchema.parse({
        schemaVersion: 1,
        organizationId,
        sessionId,
      });
      const { value } = await chatState().loadSessionUiState(request);
      return taskChatHasQueuedWork(
        value.sessions.find((entry) => entry.sessionId === sessionId),
        promptId,
      );
    },
    // Only an explicit false starts the search for a moved folder, and only when the task's
    // project is known here and has a folder handle. The search runs in the background and its
    // failure is ignored; the caller gets the first answer at once.
    async projectFolderHere(task) {
      const { projectWorkspaces, sharing } = projects;
      const isHere = await projectWorkspaces.tasks.taskFolderHere(task);
      const project = isHere === false && task.projectId ? projectDirectory.get(task.projectId) : null;
      // A linked folder that has moved is searched for; once it is found, the task is looked at again.
      if (project && projectWorkspaces.folderHandle(project) !== null) {
        sharing.sharedWorkspaces.execute({ kind: 'list' }).catch(() => undefined);
      }
      return isHere;
    },
    // Three sources can change where a folder is found, so one listener joins them all. The
    // returned function must be called to leave all three.
    subscribeFolderChanges(listener) {
      const subscriptions = [
        projectDirectory.subscribe(listener),
        files.workspaceCatalogue.subscribeLocations(listener),
        projects.sharing.sharedWorkspaces.subscribeLinks(listener),
      ];
      return () => subscriptions.forEach((unsubscribe) => unsubscribe());
    },
    resolveWorkspace: projects.resolveTaskWorkspace,
    // The drive is asked before the folder, so stat is not tried on a drive that gives no answer.
    // A missing folder, or a path that is a file, yields false, but a failed resolve rejects.
    async workspaceAvailable(workspaceHandleId) {
      const organizationId = openOrganization();
      if (!organizationId) return false;
      const folder = await files.workspaceCatalogue.resolve({ organizationId, workspaceHandleId });
      if (!(await driveAnswers(folder))) return false;
      return (await stat(folder).catch(() => null))?.isDirectory() ?? false;
    },
    // A pending assignment is returned untouched, with no dependency set-up. Otherwise the set-up
    // reports a revision, and the task loaded afterwards must carry exactly that one. If ensure
    // returns 8 and the load finds 9, someone changed the task in between, and this throws instead
    // of running a version that was not prepared. A task that no longer exists throws as well.
    async prepareWorkspaceTask(task) {
      if (task.assignmentStatus === 'pending') return task;
      const { revision } = await product.dependencies.ensure(
        { kind: 'task', id: task.id },
        task.revision,
        true,
      );
      const prepared = await cloud.cloud.collaboration.loadTask(task.organizationId, task.id);
      if (prepared?.revision === revision) return prepared;
      throw new Error('The task changed during dependency setup. Check it again.');
    },
    // Null marks an error of another kind. For an incomplete set-up the revision comes along with
    // the details for diagnostics.
    dependencyFailure: (error) =>
      error instanceof DependencySetupIncompleteError
        ? { revision: error.revision, attributes: error.diagnosticAttributes }
        : null,
    bringBackEngine: () => engineRecovery().bringBackEngine(),
    prepareRuntime: (organizationId) => coordinator.ensureReady({ organizationId }),
    // Without a task id no targets are given, so the sync is not narrowed to one task.
    changed: (taskId) =>
      void product.productSync.committed('task-agent', undefined, taskId ? targets(taskId) : undefined),
    turnEnded: (scope, turn) => itemChatWake.taskTurnEnded(scope, turn),
    planNotReady: (plan) => void plans.requestReconnect(plan),
    record,
  });
}

function retryPorts(
  { cloud, record }: ApplicationContext,
  { bindings }: ProjectServices,
  executor: TaskAgentExecutor,
) {
  const visibility = new TaskRetryVisibility(bindings, (error) => {
    const attributes = { reason: error instanceof Error ? error.name : 'unknown' };
    record({ level: 'warning', component: 'task-retry', code: 'visibility.lookup-failed', attributes });
  });
  // A missing scope counts as a mismatch, so requests fail with session_expired after sign-out as
  // well as after a switch of account.
  const assertOpen = (scope: LocalDataScope) => {
    if (!scopesEqual(cloud.localData.access?.scope ?? null, scope))
      throw new CapabilityFailure('session_expired');
  };
  const taskOf = async (scope: LocalDataScope, sessionId: string) => {
    assertOpen(scope);
    return (await bindings.get(sessionId))?.taskId ?? null;
  };
  // The scope is checked again after the load, because the account may change while the cloud
  // answers. Null passes through for a task that was not found.
  const loadTask = async (scope: LocalDataScope, taskId: string) => {
    const task = await cloud.cloud.collaboration.loadTask(scope.organizationId, taskId);
    assertOpen(scope);
    return task && { ...task, hasRetries: taskRetryLimit(task.agentConfiguration) !== null };
  };
  return {
    // A chat bound to no task has no retry. The key joins task and launch, so a new launch asks
    // afresh: task "t1" with launch "a" gives "t1", a NUL and "a", a separator that keeps the two
    // parts apart. Without a launch the falsy id itself is passed. The callback allows retry only
    // for a workflow task with retries, owned by this account and not executed by a user.
    async taskRetry(scope: LocalDataScope, sessionId: string) {
      const taskId = await taskOf(scope, sessionId);
      if (taskId === null) return false;
      const launchId = executor.currentLaunchId(taskId);
      return visibility.enabled(scope, sessionId, launchId && `${taskId}\0${launchId}`, async () => {
        const task = await loadTask(scope, taskId);
        if (!task?.hasRetries || task.workflowId === null) return false;
        return task.ownerId === scope.accountId && task.executionType !== 'user';
      });
    },
    // Errs towards privacy: a task that cannot be found counts as private. A chat with no task
    // throws instead, unlike taskRetry, which answers false.
    async taskRetryPrivacy(scope: LocalDataScope, sessionId: string) {
      const taskId = await taskOf(scope, sessionId);
      if (taskId === null) throw new CapabilityFailure('session_expired');
      return (await loadTask(scope, taskId))?.hasRetries ?? true;
    },
  };
}
