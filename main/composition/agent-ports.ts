// What stands before the agents are loaded reaches them through these ports. A call loads them; listening does not.
import { signedInScope } from '../cloud/session.ts';
import { MAX_PICKED_MAIL_ATTACHMENTS } from '../contracts/ipc/mail-attachments.ts';
import type { HarnessServices } from '../ipc/harness-services.ts';
import type { DesktopIpcOptions } from '../ipc/register.ts';
import type { ProductApplicationOptions } from '../product/application.ts';
import { withLocalLogin } from '../product/integrations.ts';
import { deadlineSignal } from '../support/deadline.ts';
import { raceSignal } from '../support/wait.ts';
import type { Agents } from './agents.ts';
import type { ApplicationContext } from './context.ts';
import type { LateAgents } from './late-agents.ts';

/**
 * The ports reach the agents in four ways. `load()` starts the loading if needed and waits for it,
 * `loaded()` waits without being the reason for it, `current` looks at what is there now, and
 * `whenLoaded` attaches a listener later. Choosing `load()` for something that the first screen
 * calls would bring the loading forward.
 */
export function productPorts(agents: LateAgents) {
  // Used by both `agentCatalogue` and `chats`, so the two get their catalog from the same
  // coordinator.
  const loadCatalog: Agents['coordinator']['loadChatCatalog'] = async (...input) =>
    (await agents.load()).coordinator.loadChatCatalog(...input);
  // These helpers are functions, not promises, so building the ports loads nothing. The load is
  // asked for only when a port is called.
  const shared = async () => (await agents.load()).projects.sharing.sharedWorkspaces;
  const executor = async () => (await agents.load()).tasks.executor;
  const skills = async () => (await agents.load()).skills.service;
  // The closing `satisfies` checks the ports against the application's options but keeps their
  // exact types. `Partial` leaves the remaining options to the caller.
  return {
    aiSetup: {
      // The deadline is created after the load has finished, so it limits only the preparation.
      // With a `timeoutMs` of 5000 and a load of three seconds, the caller may wait about eight.
      loadAiSetupReady: async (scope, timeoutMs) =>
        (await agents.load()).coordinator.prepareAiOnboarding(scope, deadlineSignal(timeoutMs)),
    },
    agentCatalogue: {
      loadCatalog,
      // Answers at once. Null means either that the agents are not loaded or that no display is
      // cached for the scope.
      cachedModelDisplay: (scope) => agents.current?.catalog.cachedModelDisplay(scope) ?? null,
      async loadIntegrationCatalog(scope, ...input) {
        const { catalog, connectors } = await agents.load();
        const entries = await catalog.loadIntegrationCatalog(scope, ...input);
        // The local logins are looked up side by side, and the entries keep their order. One
        // failed lookup rejects the whole catalog.
        return Promise.all(entries.map((entry) => withLocalLogin(connectors.integrations, scope, entry)));
      },
      loadSkillVersions: async (...input) => (await agents.load()).catalog.loadSkillVersions(...input),
      loadDefaultModelId: async (scope) => (await agents.load()).catalog.loadDefaultModelId(scope),
    },
    skills: {
      discoverSkills: async (...input) => (await skills()).discoverSkills(...input),
      importSkill: async (...input) => (await skills()).importSkill(...input),
      createSkill: async (...input) => (await skills()).createSkill(...input),
      loadSkillPackage: async (version) => (await skills()).loadSkillPackage(version),
      updateSkillFile: async (edit) => (await skills()).updateSkillFile(edit),
    },
    integrations: {
      load: async () => (await agents.load()).connectors.integrations,
      // Unlike `load` above, this only waits. The signal matters because the wait has no end of
      // its own if nothing else loads the agents.
      loaded: async (signal) => (await raceSignal(agents.loaded(), signal)).connectors.integrations,
    },
    async mailCalendar(invocation) {
      // The window asks for these at its start, and must not be the reason that the agents load.
      const loaded = invocation.method === 'failedSends' ? agents.loaded() : agents.load();
      // Two waits come before the call: one for the agents, then one for the host's service.
      // `failedSends` stays pending until something else has caused the load.
      return (await (await loaded).mailCalendar.host.service()).invoke(invocation);
    },
    meetings: async (invocation) => (await agents.load()).meetings.invoke(invocation),
    // Without loaded agents there is no scheduler whose state could be out of date, so the change
    // needs no handling.
    onRecurrencesChanged: () => agents.current?.automations.scheduler.invalidate(),
    projectFolders: async () => (await agents.load()).projects.projectWorkspaces,
    generateTaskTitle: async (...input) => (await agents.load()).chat.generateTaskTitle(...input),
    chats: {
      loadCatalog,
      listPendingApprovals: async (...input) => (await agents.load()).chat.pendingApprovals(...input),
      describeApproval: async (...input) => (await agents.load()).chat.describeApproval(...input),
    },
    sharedWorkspaces: {
      execute: async (command) => (await shared()).execute(command),
      resolveDependency: async (...input) => (await shared()).resolveDependency(...input),
      // Null covers both agents that are not loaded and a handle without a shared identity, so it
      // does not prove that a workspace is unshared.
      sharedIdOf: (handle) =>
        agents.current?.projects.sharing.sharedWorkspaces.sharedIdentity(handle) ?? null,
      subscribeRecovery: (listener) =>
        agents.whenLoaded(({ projects }) => projects.sharing.sharedWorkspaces.subscribeRecovery(listener)),
    },
    // The first screen does not wait for the agents: until they are loaded, a task shows the folder it was saved with.
    taskFolders: {
      acceptanceChoice: async (task) => (await shared()).acceptanceChoice(task),
      // Tasks that are passed in before the load are not kept for later. The caller has to pass
      // them again once the agents are there.
      observeTasks: async (tasks) => agents.current?.projects.sharing.sharedWorkspaces.observeTasks(tasks),
      displayTask(task) {
        if (!agents.current) return task;
        const { projectWorkspaces, sharing } = agents.current.projects;
        // The inner call runs first, so the sharing step receives a task that already has its
        // project folder. Both steps are synchronous, as the port returns the task itself and not
        // a promise.
        return sharing.sharedWorkspaces.displayTask(projectWorkspaces.tasks.withProjectFolder(task));
      },
    },
    projectCopies: {
      subscribe: (listener) =>
        agents.whenLoaded(({ projects }) => projects.sharing.cloudCopies.subscribe(listener)),
    },
    taskExecutor: {
      launch: async (...task) => (await executor()).launch(...task),
      reset: async (...task) => (await executor()).reset(...task),
      relaunchUnstarted: async (...task) => (await executor()).relaunchUnstarted(...task),
      prepareChatTask: async (...input) => (await executor()).prepareChatTask(...input),
      adoptChatTask: async (...input) => (await executor()).adoptChatTask(...input),
      // A closed owner does not load the agents: without an executor nothing launched here can be
      // waiting for the news.
      ownerClosed: (taskId) => agents.current?.tasks.executor.ownerClosed(taskId),
      subscribeLaunchNotices: (listener) =>
        agents.whenLoaded(({ tasks }) => tasks.executor.subscribeLaunchNotices(listener)),
    },
  } satisfies Partial<ProductApplicationOptions>;
}

/**
 * The return type leaves out `restartEngine`, which the caller has to add. `engine` comes straight
 * from the context and can be used before any agents are loaded.
 */
export function harnessPorts(
  { cloud, engine }: ApplicationContext,
  agents: LateAgents,
): Omit<HarnessServices, 'restartEngine'> {
  const harness = async () => (await agents.load()).harness;
  return {
    runtime: engine,
    // Reads the session snapshot and the engine only, so readiness can be asked often without
    // loading agents. A signed-out member has no scope and gets false.
    isScopeReady() {
      const scope = signedInScope(cloud.session.snapshot);
      return scope !== null && engine.isReadyForScope(scope);
    },
    relay: {
      invoke: async (...input) => (await harness()).relay.invoke(...input),
      subscribe: (listener) => agents.whenLoaded((loaded) => loaded.harness.relay.subscribe(listener)),
    },
    chats: {
      // Goes to the harness itself, while the other chat calls go to its `application`.
      listSessions: async (request) => (await harness()).listLocalSessions(request),
      listWorkspaces: async (request) => (await harness()).application.listWorkspaces(request),
      loadSessionUiState: async (request) => (await harness()).application.loadSessionUiState(request),
      saveSessionUiState: async (request) => (await harness()).application.saveSessionUiState(request),
      observeQueuePause: (listener) =>
        agents.whenLoaded((loaded) => loaded.harness.application.observeQueuePause(listener)),
    },
    // A request by hand loads the agents if necessary, whereas a reported connection failure below
    // is dropped while there is no recovery to receive it.
    recover: async () => (await harness()).recovery.request('manual'),
    recovery: {
      reportConnectionFailure: () => agents.current?.harness.recovery.reportConnectionFailure(),
      subscribeRecovered: (listener) =>
        agents.whenLoaded((loaded) => loaded.harness.recovery.subscribeRecovered(listener)),
    },
  };
}

/**
 * Actions on a session go through `browser.member`, while clearing, resetting and listening go to
 * `browser.service`, which the sessions share.
 */
export function browserPort(agents: LateAgents): DesktopIpcOptions['browser'] {
  const member = async () => (await agents.load()).browser.member;
  return {
    state: async (sessionId) => (await member()).inspect(sessionId),
    control: async (...input) => (await member()).control(...input),
    operate: async (...input) => (await member()).human(...input),
    present: async (...input) => (await member()).present(...input),
    signIn: async (request) => (await member()).signIn(request),
    capture: async (...tab) => (await member()).capturePreview(...tab),
    // Loads the agents if need be, since skipping the call would report success with nothing
    // cleared. `reset` may be skipped, because a service that was never loaded has no state to
    // reset.
    clearData: async () => (await agents.load()).browser.service.clearData(),
    reset: async () => agents.current?.browser.service.reset(),
    subscribe: (listener) => agents.whenLoaded(({ browser }) => browser.service.subscribe(listener)),
  };
}

export function mailPort({ files }: ApplicationContext, agents: LateAgents): DesktopIpcOptions['mail'] {
  return {
    // Needs only the native dialog, so picking files does not load the agents. Files beyond the
    // maximum are dropped without an error, in the order the dialog returned them, and a cancelled
    // dialog gives an empty list.
    async pickAttachments() {
      const { filePaths } = await files.nativeDialogs.showOpenDialog({
        properties: ['openFile', 'multiSelections'],
      });
      return filePaths.slice(0, MAX_PICKED_MAIL_ATTACHMENTS);
    },
    subscribeChanges: (listener) =>
      agents.whenLoaded(({ mailCalendar }) => mailCalendar.changes.add(listener)),
    subscribeOutboxFailures: (listener) =>
      agents.whenLoaded(({ mailCalendar }) => mailCalendar.outboxFailures.add(listener)),
  };
}

/**
 * Each listener joins its own set, so a change in a recording, in the list or in the notices can
 * be followed separately.
 */
export function meetingsPort(agents: LateAgents): DesktopIpcOptions['meetings'] {
  return {
    subscribeRecording: (listener) => agents.whenLoaded(({ meetings }) => meetings.states.add(listener)),
    subscribeList: (listener) => agents.whenLoaded(({ meetings }) => meetings.listChanges.add(listener)),
    subscribeNotices: (listener) => agents.whenLoaded(({ meetings }) => meetings.notices.add(listener)),
  };
}

/**
 * The resolvers below must come after the spread of `files.nativeChat`: for equal names the later
 * property wins, so moving the spread down could put the file versions back in place.
 */
export function chatFilePorts(
  { files }: ApplicationContext,
  agents: LateAgents,
): DesktopIpcOptions['nativeChat'] {
  const application = async () => (await agents.load()).harness.application;
  return {
    ...files.nativeChat,
    resolveTaskFile: async (request) => (await application()).resolveTaskFile(request),
    resolveProjectFile: async (request) => (await application()).resolveProjectFile(request),
    resolveMarkdownImage: async (request) => (await application()).resolveMarkdownImage(request),
    // The one call here that goes to `memory` instead of the harness application.
    rejectMemoryFact: async (request) => (await agents.load()).memory.rejectFact(request),
    resolveSessionFile: async (request) => (await application()).resolveSessionFile(request),
  };
}

/**
 * Every step loads the agents except `discard`, because a setup can only be held by a `setup`
 * service that is already loaded.
 */
export function connectorSetupPorts(agents: LateAgents): DesktopIpcOptions['connectorSetup'] {
  const setup = async () => (await agents.load()).localConnectors.setup;
  return {
    connect: async (...step) => (await setup()).connect(...step),
    test: async (...step) => (await setup()).test(...step),
    propose: async (...step) => (await setup()).propose(...step),
    updateTarget: async (...step) => (await setup()).updateTarget(...step),
    update: async (...step) => (await setup()).update(...step),
    sharedLoginTarget: async (...step) => (await setup()).sharedLoginTarget(...step),
    saveSharedLogin: async (...step) => (await setup()).saveSharedLogin(...step),
    discard: (setupId) => agents.current?.localConnectors.setup.discard(setupId),
  };
}

/**
 * A request loads the guide and waits for it; a subscription alone leaves it unloaded and takes
 * effect once something else has loaded it.
 */
export function learningGuidePort(agents: LateAgents): DesktopIpcOptions['learningGuide'] {
  return {
    handle: async (request) => (await agents.load()).learning.guide.handle(request),
    subscribe: (listener) => agents.whenLoaded(({ learning }) => learning.guide.subscribe(listener)),
  };
}

/**
 * Follows the same split, so a window can listen for provider changes from its start without
 * paying for the load.
 */
export function planPort(agents: LateAgents): DesktopIpcOptions['planProviders'] {
  return {
    handle: async (...input) => (await agents.load()).plans.providers.handle(...input),
    subscribe: (listener) => agents.whenLoaded(({ plans }) => plans.providers.subscribe(listener)),
  };
}
