/*
 * Connects the window's chat requests to the engine by building the private application, the
 * relay, the recovery controller and the file cleanups around one shared context. Requests enter
 * through the relay, which holds both the engine and the application; the application reaches the
 * coordinator through a narrow runtime port that translates one of its errors. Construction order
 * matters, because the relay needs the application and the recovery controller, and the
 * coordinator can learn about running work only once the relay exists. Subscriptions and sweeps
 * begin in start() and end in stopCleanups().
 */
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { DesktopChatCapabilities, ChatCapabilityPorts } from '../chat/capabilities.ts';
import type { ListHarnessSessionsRequest } from '../contracts/harness/sessions.ts';
import { folderRefusalOf } from '../contracts/product-api/projects/refusals.ts';
import {
  DesktopGovernedHarnessCoordinatorError,
  type DesktopGovernedHarnessCoordinator,
} from '../generations/coordinator.ts';
import type { DesktopUsageQuotas } from '../generations/quotas.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import { createPendingQuestionStore, createPersistentApprovalStore } from '../governance/stores.ts';
import {
  DesktopPrivateHarnessApplication,
  DesktopPrivateHarnessApplicationError,
  type EngineRuntimePort,
} from '../harness-state/application.ts';
import { DesktopHarnessRecoveryController, ProductWindowHarnessRelay } from '../harness-state/relay.ts';
import { ChatTemporaryFiles, StaleFileCleanup } from '../harness-state/temporary-files.ts';
import { toSession } from '../harness/adapter.ts';
import { DeviceStateAccountingStore, DeviceStateToolDisplayHistory } from '../harness/stores.ts';
import { runEveryStep } from '../support/run-steps.ts';
import type { ApplicationContext } from './context.ts';
import type { PlanChatServices } from './plan-chats.ts';
import type { ProjectServices } from './projects.ts';
import { SystemBrowserOpenCodeProviderAuthorization } from './provider-authorization.ts';
import type { Tasks } from './tasks.ts';

/**
 * Collaborators that the caller builds first and continues to own: the helpers below take from
 * here only what they use, and stopCleanups() ends none of them.
 */
interface HarnessNeeds {
  readonly tasks: Tasks;
  readonly planChats: PlanChatServices;
  readonly projects: ProjectServices;
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly capabilities: DesktopChatCapabilities;
  readonly coordinator: DesktopGovernedHarnessCoordinator;
  readonly quotas: DesktopUsageQuotas;
}

/** The local state of chats, and the road from the window to the running engine. */
export function createHarness(context: ApplicationContext, needs: HarnessNeeds) {
  const { cloud, engine, options, record } = context;
  const { localData } = cloud;
  const temporaryFiles = new ChatTemporaryFiles(
    path.join(options.userDataPath, 'private', 'chat-temporary'),
    {
      onFailure: () => record({ level: 'warning', component: 'chat-temporary', code: 'cleanup-failed' }),
    },
  );
  const staleFiles = createStaleFileCleanup(context, needs);
  const application = createApplication(context, needs, temporaryFiles);
  const providerAuthorization = new SystemBrowserOpenCodeProviderAuthorization(options.openExternalUrl);
  const recovery = createRecovery(context, needs);
  const relay = new ProductWindowHarnessRelay({
    runtime: engine,
    application,
    quotas: needs.quotas,
    // The stores are built per organization on request, all four over the same local data, so the
    // relay names the organization each time instead of depending on whichever one is open.
    storesOf: (organizationId) => ({
      persistentApprovals: createPersistentApprovalStore(localData, organizationId),
      pendingQuestions: createPendingQuestionStore(localData, organizationId),
      toolDisplayHistory: new DeviceStateToolDisplayHistory(localData, organizationId),
      accountingStore: new DeviceStateAccountingStore(localData, organizationId),
    }),
    openAuthorizationUrl: (_provider, address) => providerAuthorization.openOpenAiAuthorizationUrl(address),
    withPlanChats: (chats) => needs.planChats.route(chats),
    bringBackEngine: () => recovery.bringBackEngine(),
    record,
  });
  // The coordinator was built before the relay, so it receives its view of running work through
  // this setter. Both callbacks go straight to the relay, which keeps one source of truth for what
  // counts as active and when it becomes idle.
  needs.coordinator.setRuntimeActivity(
    (admittingPrompt) => relay.hasActiveWork(admittingPrompt),
    (listener) => relay.subscribeIdle(listener),
  );
  // Both stay undefined until start() has run, which is why stopCleanups() calls them optionally
  // and can be used on a harness that was never started.
  let stopFollowing: (() => void) | undefined;
  let stopSweeping: (() => void) | undefined;
  return {
    chatPorts: chatPorts(needs, relay, temporaryFiles),
    application,
    relay,
    recovery,
    temporaryFiles,
    /** From the bindings alone, so the list is there while no engine runs. */
    listLocalSessions: async (request: ListHarnessSessionsRequest) =>
      (await application.listBindings(request)).map(toSession),
    // Clears the stored approvals first and then those the relay remembers. Clearing the store
    // alone would leave the remembered ones in effect while the application runs. Without an open
    // organization there is no store to choose, so it throws before changing anything.
    resetAgentPermissions(): void {
      const organizationId = localData.access?.scope.organizationId;
      if (!organizationId) throw new Error('Agent permissions need a signed-in organization.');
      createPersistentApprovalStore(localData, organizationId).clear();
      relay.forgetRememberedApprovals();
    },
    start(): void {
      relay.start();
      temporaryFiles.start();
      staleFiles.start();
      stopSweeping = sweepHiddenChats(context, needs, relay);
      // Local data notifies about more than a change of access, so the last access object is kept
      // and compared by identity. For example, notifications that see A, A, B after starting with
      // A cause one sweep, at B. A sign-out to null also counts as a change.
      let swept = localData.access;
      stopFollowing = localData.subscribe(() => {
        if (swept !== localData.access) staleFiles.sweep().catch(() => undefined);
        swept = localData.access;
      });
    },
    // Ends the two subscriptions and the two file cleanups only; the relay and the recovery
    // controller, which are returned beside it, are not stopped here.
    stopCleanups: () =>
      runEveryStep('The file cleanups could not be stopped.', [
        () => stopFollowing?.(),
        () => stopSweeping?.(),
        () => temporaryFiles.stop(),
        () => staleFiles.stop(),
      ]),
  };
}

function createApplication(
  { cloud, files, options, product }: ApplicationContext,
  { projects, catalog, capabilities, coordinator, tasks }: HarnessNeeds,
  temporaryFiles: ChatTemporaryFiles,
) {
  return new DesktopPrivateHarnessApplication({
    localData: cloud.localData,
    catalog,
    resources: files.resources,
    workspaceCatalogue: files.workspaceCatalogue,
    temporaryFiles,
    runtime: runtimePort(coordinator),
    projects: projects.projectChats,
    chatCapabilities: capabilities,
    loadWorkspaceTask: (organizationId, taskId) => cloud.cloud.collaboration.loadTask(organizationId, taskId),
    resolveTaskWorkspace: projects.resolveTaskWorkspace,
    homePath: options.homePath,
    // Has three outcomes: the location, null for a file that counts as missing, or an error. A
    // refusal of 'outside' becomes 'not_authorized' and 'notDownloaded' becomes 'not_ready', so
    // the caller does not mistake a file that still exists for a lost one.
    async projectFileLocation(projectId, place) {
      const result = await product.projectFileLocation(projectId, place);
      if (result.ok) return result.value;
      // A file that cannot be downloaded now, or that leads outside, has not gone missing.
      const reason = folderRefusalOf(result.message);
      if (reason !== 'notDownloaded' && reason !== 'outside') return null;
      throw new DesktopPrivateHarnessApplicationError(reason === 'outside' ? 'not_authorized' : 'not_ready');
    },
    inlineUiSetting: () => isSwitchedOn(product, 'inlineUi'),
    onUnreadable: files.onUnreadable,
    // The executor is looked up when the callback runs, here and in the finalizer below, whereas
    // tasks.attention is read once, while the application is being built.
    taskQueueChanged: () => tasks.executor.wake(),
    taskAttention: tasks.attention,
    taskFinalizer: {
      // A chat that belongs to no task arrives with a null taskId and has nothing to record with
      // the executor.
      async finalize({ taskId, sessionId }, event) {
        if (taskId !== null) tasks.executor.recordTerminal(taskId, sessionId, event);
      },
    },
    achievements: product.achievementService,
  });
}

/**
 * Exposes just the three coordinator calls the application needs. Two pass straight through;
 * ensureReady also translates an error on the way back.
 */
function runtimePort(coordinator: DesktopGovernedHarnessCoordinator): EngineRuntimePort {
  return {
    loadExecutionCatalog: (scope) => coordinator.loadExecutionCatalog(scope),
    recoverAfterGatewayRejection: (request) => coordinator.recoverAfterGatewayRejection(request),
    ensureReady: (request) =>
      coordinator.ensureReady(request).catch((cause: unknown) => {
        // A missing model is reported in the application's own error type as 'not_authorized',
        // with the original error kept as its cause. Every other rejection is rethrown unchanged,
        // so its code and type still reach the caller.
        const hasNoModel =
          cause instanceof DesktopGovernedHarnessCoordinatorError && cause.code === 'model_not_configured';
        throw hasNoModel ? new DesktopPrivateHarnessApplicationError('not_authorized', { cause }) : cause;
      }),
  };
}

/**
 * Supplies only part of the chat capability ports, hence Partial. The relay-backed ports take just
 * the organization from the scope and pass the abort signal on, so a cancelled request can also
 * end the wait in the relay.
 */
function chatPorts(
  { capabilities, projects: { chats } }: HarnessNeeds,
  relay: ProductWindowHarnessRelay,
  temporaryFiles: ChatTemporaryFiles,
) {
  return {
    projectContext: chats.projectContext,
    chatSessions: chats.projectChatList,
    approval: ({ organizationId }, request, signal) => relay.askToolApproval(organizationId, request, signal),
    searchProgress: ({ organizationId }, request, signal) =>
      relay.observeLocalSearchProgress(organizationId, request, signal),
    subagentChat: ({ organizationId }, request, signal) =>
      relay.observeSubagentChat(organizationId, request, signal),
    // The callback is a check handed over with the request: it rejects if the call was aborted,
    // and otherwise asks whether the session is bound to this scope. Testing the signal first
    // spares the lookup for a request nobody awaits any more.
    temporaryFiles: (scope, sessionId, signal) =>
      temporaryFiles.directory(scope, sessionId, async () => {
        signal.throwIfAborted();
        await capabilities.assertBoundSession(scope, sessionId);
      }),
  } satisfies Partial<ChatCapabilityPorts>;
}

function createRecovery({ engine, record }: ApplicationContext, { coordinator }: HarnessNeeds) {
  return new DesktopHarnessRecoveryController({
    runtime: engine,
    coordinator,
    isEngineReachable: (signal) => engine.isReachable(signal),
    // Recovery expects a probe that rejects on failure, while isReachable answers with a boolean,
    // so false is turned into an error here.
    async probe(signal) {
      if (!(await engine.isReachable(signal))) throw new Error('The native connection is unavailable');
    },
    // The stage becomes the diagnostic's code and is therefore left out of the attributes. The
    // phase and generations are read at the time of the report, and as they follow the spread they
    // win over step fields of the same name.
    report: ({ stage, ...step }) =>
      record({
        // A hung engine that had to be replaced is as much news as a failure.
        level: stage === 'failed' || stage === 'engine-restarted' ? 'error' : 'info',
        component: 'harness-recovery',
        code: stage,
        attributes: {
          ...step,
          harnessPhase: engine.snapshot.phase,
          harnessGeneration: engine.generation,
          sidecarGeneration: engine.diagnostics.sidecarGeneration,
        },
      }),
  });
}

/** A crash or a sign-out leaves the runtime's own chats behind, and no list would ever show them. */
function sweepHiddenChats(
  { cloud: { localData }, engine, record }: ApplicationContext,
  { projects: { bindings } }: HarnessNeeds,
  relay: ProductWindowHarnessRelay,
): () => void {
  // Holds the access object that was swept last, so that frequent engine status events lead to one
  // sweep per sign-in rather than one per event.
  let swept: unknown = null;
  const sweep = async () => {
    const { access } = localData;
    // Waits for an engine that is ready for this very scope, because the deletions below go
    // through the relay. A status event that comes too early returns without marking the access,
    // so a later one can still sweep.
    if (!access || access === swept || !engine.isReadyForScope(access.scope)) return;
    // Marked before the first await: a status event that arrives while the chats are being listed
    // or deleted would otherwise start a second sweep over the same ones.
    swept = access;
    for (const { organizationId, sessionId } of await bindings.listAll('active', { internal: true })) {
      // An internal chat may already be serving current work, such as a guide conversation, and
      // must survive the sweep.
      if (!relay.isInternalSessionInUse(sessionId))
        await relay.deleteInternalSession(organizationId, sessionId);
    }
  };
  // Forgetting the mark sets no timer; it lets the next engine status event start the sweep again
  // from the beginning.
  const retryLater = () => {
    swept = null;
    record({ level: 'warning', component: 'hidden-chats', code: 'cleanup-failed', coalesce: true });
  };
  // The sweep begins in a microtask, after the engine's status notification has returned to its
  // caller, and any failure in it ends in retryLater instead of an unhandled rejection.
  return engine.subscribeStatus(() => void Promise.resolve().then(sweep).catch(retryLater));
}

function createStaleFileCleanup(
  { cloud: { localData }, files, options: { userDataPath }, product, record }: ApplicationContext,
  { projects: { bindings } }: HarnessNeeds,
) {
  return new StaleFileCleanup({
    userDataPath,
    runtimeRootDirectory: path.join(userDataPath, 'harness', 'opencode'),
    crashDirectory: path.join(userDataPath, 'logs', 'crashes'),
    temporaryDirectory: path.resolve(tmpdir()),
    // Scope, setting and project folders are passed as functions, so the cleanup sees the member
    // and settings of the moment it asks, not those present at construction.
    scope: () => localData.access?.scope ?? null,
    isEnabled: () => isSwitchedOn(product, 'autoCleanup'),
    chatExists: (folderName) => bindings.usesGeneralWorkspace(folderName),
    async projectFolders() {
      const { access } = localData;
      return access ? files.workspaceCatalogue.roots(access.scope.organizationId) : [];
    },
    onFailure: () => record({ level: 'warning', component: 'stale-files', code: 'cleanup-failed' }),
  });
}

/** Settings that cannot be loaded count as off. */
async function isSwitchedOn(product: ApplicationContext['product'], name: 'inlineUi' | 'autoCleanup') {
  // Loaded on each call and not kept here, so a switch the member changes counts at the next check
  // without rebuilding the harness.
  const settings = await product.loadSettings();
  return settings.ok && settings.value[name];
}
