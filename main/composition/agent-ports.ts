// What stands before the agents are loaded reaches them through these ports. A call loads them; listening does not.
import { signedInScope } from '../cloud/session.ts';
import type { HarnessServices } from '../ipc/harness-services.ts';
import type { DesktopIpcOptions } from '../ipc/register.ts';
import type { ProductApplicationOptions } from '../product/application.ts';
import { deadlineSignal } from '../support/deadline.ts';
import type { Agents } from './agents.ts';
import type { ApplicationContext } from './context.ts';
import type { LateAgents } from './late-agents.ts';

export function productPorts(agents: LateAgents) {
  const loadCatalog: Agents['coordinator']['loadChatCatalog'] = async (...input) =>
    (await agents.load()).coordinator.loadChatCatalog(...input);
  const executor = async () => (await agents.load()).tasks.executor;
  return {
    aiSetup: {
      loadAiSetupReady: async (scope, timeoutMs) =>
        (await agents.load()).coordinator.prepareAiOnboarding(scope, deadlineSignal(timeoutMs)),
    },
    agentCatalogue: {
      loadCatalog,
      cachedModelDisplay: (scope) => agents.current?.catalog.cachedModelDisplay(scope) ?? null,
      loadIntegrationCatalog: async (...input) =>
        (await agents.load()).catalog.loadIntegrationCatalog(...input),
      loadSkillVersions: async (...input) => (await agents.load()).catalog.loadSkillVersions(...input),
      loadDefaultModelId: async (scope) => (await agents.load()).catalog.loadDefaultModelId(scope),
    },
    generateTaskTitle: async (...input) => (await agents.load()).chat.generateTaskTitle(...input),
    chats: {
      loadCatalog,
      listPendingApprovals: async (...input) => (await agents.load()).chat.pendingApprovals(...input),
      describeApproval: async (...input) => (await agents.load()).chat.describeApproval(...input),
    },
    taskExecutor: () => ({
      launch: async (...task) => (await executor()).launch(...task),
      reset: async (...task) => (await executor()).reset(...task),
      relaunchUnstarted: async (...task) => (await executor()).relaunchUnstarted(...task),
      prepareChatTask: async (...input) => (await executor()).prepareChatTask(...input),
      adoptChatTask: async (...input) => (await executor()).adoptChatTask(...input),
      ownerClosed: (taskId) => agents.current?.tasks.executor.ownerClosed(taskId),
      subscribeLaunchNotices: (listener) =>
        agents.whenLoaded(({ tasks }) => tasks.executor.subscribeLaunchNotices(listener)),
    }),
  } satisfies Partial<ProductApplicationOptions>;
}

export function harnessPorts({ cloud, engine }: ApplicationContext, agents: LateAgents): HarnessServices {
  const harness = async () => (await agents.load()).harness;
  return {
    runtime: engine,
    isScopeReady() {
      const scope = signedInScope(cloud.session.snapshot);
      return scope !== null && engine.isReadyForScope(scope);
    },
    relay: {
      invoke: async (...input) => (await harness()).relay.invoke(...input),
      subscribe: (listener) => agents.whenLoaded((loaded) => loaded.harness.relay.subscribe(listener)),
    },
    chats: {
      listSessions: async (request) => (await harness()).listLocalSessions(request),
      listWorkspaces: async (request) => (await harness()).application.listWorkspaces(request),
      loadSessionUiState: async (request) => (await harness()).application.loadSessionUiState(request),
      saveSessionUiState: async (request) => (await harness()).application.saveSessionUiState(request),
      observeQueuePause: (listener) =>
        agents.whenLoaded((loaded) => loaded.harness.application.observeQueuePause(listener)),
    },
    recover: async () => (await harness()).recovery.request('manual'),
    recovery: {
      reportConnectionFailure: () => agents.current?.harness.recovery.reportConnectionFailure(),
      subscribeRecovered: (listener) =>
        agents.whenLoaded((loaded) => loaded.harness.recovery.subscribeRecovered(listener)),
    },
  };
}

export function chatFilePorts(
  { files }: ApplicationContext,
  agents: LateAgents,
): NonNullable<DesktopIpcOptions['nativeChat']> {
  const application = async () => (await agents.load()).harness.application;
  return {
    ...files.nativeChat,
    resolveTaskFile: async (request) => (await application()).resolveTaskFile(request),
    resolveProjectFile: async (request) => (await application()).resolveProjectFile(request),
    resolveMarkdownImage: async (request) => (await application()).resolveMarkdownImage(request),
    resolveSessionFile: async (request) => (await application()).resolveSessionFile(request),
  };
}
