/*
 * Maps the operations of the window onto the services that carry them out, holding almost no logic
 * of its own. Most entries pass their arguments straight on and return what the service returns.
 * The exceptions hurry the session before a read, run a call inside the shared context, or pick a
 * service by release. Many changes go through the command service while the matching reads go to
 * the service of that area, so the two halves of one feature can lead to different places.
 */
import type { ProductOperationMethods } from '../../contracts/product-api/operations/application.ts';
import { MemberOnboardingService, whatsNewRelease } from '../device/milestones.ts';
import type { ProductServices } from './services.ts';

/** Who answers which operation of the window. One without a line here gets the contract's fixed answer. */
export function productOperations(services: ProductServices) {
  const { context, session, signIn, aiSetup, device, preferences, itemNotes } = services;
  const { directory, activity, mailAndMeetings, tasks, taskAttachments, agentResources } = services;
  const { taskExecution, dependencies, chats, commands, achievements } = services;
  const { workflows, workflowHistory, boards, projects, library, templates } = services;
  const { automations, integrations, toolDefaults, homeCalendar } = services;
  // One instance serves every onboarding call, as nothing about it varies between calls.
  const onboarding = new MemberOnboardingService(context);
  // The release arrives with each call, so a service is built for it on the spot. Nothing is kept
  // here between loading and completing, and the caller has to name the same release both times.
  const news = (release: string) => new MemberOnboardingService(context, whatsNewRelease(release));

  // `Required` turns methods that the contract marks optional into mandatory ones, so leaving one
  // out of this object is a type error. The `satisfies` check also gives the arrow functions their
  // parameter types. No entry uses `this`, so each can be called apart from the object.
  return {
    loadAuthState(atOnce = false) {
      // Hurrying comes before the read, so that the read starts with the session already prompted.
      // Without the flag the session keeps its own pace.
      if (atOnce) session.hurry();
      // The sign-in read is handed over as a function, not as a result, so the AI setup service is
      // the one that starts it.
      return aiSetup.loadAuthState(() => signIn.loadAuthState());
    },
    // Each service method is called through an arrow function. Handing over the bare method would
    // lose its receiver once the window calls it.
    signIn: () => signIn.signIn(),
    signOut: () => signIn.signOut(),
    selectOrganization: (id) => signIn.selectOrganization(id),
    signInWithPassword: (email, password) => signIn.signInWithPassword(email, password),
    // From here the entries go directly to the session controller, while signing in, signing out
    // and choosing an organization go through the sign-in service, which is built with the context
    // and local data as well.
    resendVerification: () => session.resendVerification(),
    cancelVerification: () => session.cancelVerification(),
    onboard: (command) => session.onboard(command),
    signUp: (input) => session.signUp(input),
    createOrganization: (input) => session.createOrganization(input),
    recoverPassword: (email) => session.recoverPassword(email),

    loadCapabilities: () => device.loadCapabilities(),
    loadRuntime: () => device.loadRuntime(),
    // Same order as in loadAuthState, but without a flag: a refresh hurries the session each time
    // before the context reads again.
    refreshProductData() {
      session.hurry();
      return context.refreshProductData();
    },
    loadUpdater: (prepare) => device.loadUpdater(prepare),
    installUpdate: () => device.installUpdate(),
    openUpdateInstaller: () => device.openUpdateInstaller(),
    loadSettings: () => device.loadSettings(),
    saveSettings: (settings) => device.saveSettings(settings),
    loadMemberOnboarding: (scope) => onboarding.load(scope),
    completeMemberOnboarding: (scope) => onboarding.complete(scope),
    // Takes `release` out of the request and passes the remaining fields on as the scope, so the
    // release name does not end up inside the scope.
    loadWhatsNewRelease: ({ release, ...scope }) => news(release).load(scope),
    completeWhatsNewRelease: ({ release, ...scope }) => news(release).complete(scope),
    loadMemberPreferences: (scope) => preferences.load(scope),
    saveMemberPreference: (scope, change) => preferences.save(scope, change),
    loadItemNotes: (scope, ids) => itemNotes.load(scope, ids),
    saveItemNote: (scope, id, text) => itemNotes.save(scope, id, text),

    loadChatCatalog: () => chats.loadChatCatalog(),
    listPendingApprovals: (sessionId) => chats.listPendingApprovals(sessionId),
    describeApproval: (request) => chats.describeApproval(request),

    listIntegrations: (refresh) => integrations.listIntegrations(refresh),
    connectIntegration: (command) => integrations.connectIntegration(command),
    disconnectIntegration: (id) => integrations.disconnectIntegration(id),
    loadConnectorTools: (id) => toolDefaults.loadConnectorTools(id),
    saveConnectorTools: (command) => toolDefaults.saveConnectorTools(command),
    // The signal is handed on untouched, here and in the other entries that take one. Cancelling
    // is up to the service behind it.
    loadHomeCalendar: (range, signal) => homeCalendar.load(range, signal),

    listDirectory: (query) => directory.listDirectory(query),
    searchPeople: (query, signal) => directory.searchPeople(query, signal),
    resolvePeople: (query, signal) => directory.resolvePeople(query, signal),
    listNotifications: () => activity.listNotifications(),
    markNotificationsRead: (ids) => activity.markNotificationsRead(ids),
    // The async wrapper turns an error thrown by `list` into a rejected promise, so the context
    // meets it in the same form as any other failed operation.
    listAchievements: () => context.run(async () => achievements.list()),
    acknowledgeAchievement: (key) =>
      context.run(async () => {
        // The answer is an explicit null, whatever `acknowledge` returns.
        achievements.acknowledge(key);
        return null;
      }),
    invokeMailCalendar: (invocation, signal) => mailAndMeetings.invokeMailCalendar(invocation, signal),
    invokeMeetings: (invocation, signal) => mailAndMeetings.invokeMeetings(invocation, signal),

    listTasks: (query) => tasks.listTasks(query),
    loadTask: (id, options) => tasks.loadTask(id, options),
    listTaskComments: (id, page) => tasks.listTaskComments(id, page),
    listEligibleTaskMembers: (id) => tasks.listEligibleTaskMembers(id),
    previewCascadeReopen: (id) => tasks.previewCascadeReopen(id),
    loadTaskRetryRemaining: (id) => tasks.loadTaskRetryRemaining(id),
    setTaskPlacement: (id, placement) => tasks.setTaskPlacement(id, placement),
    suggestTaskTitle: (id) => tasks.suggestTaskTitle(id),
    // The dependency service is wrapped in the context here, unlike its neighbours, which are
    // called directly.
    executeDependencies: (command) => context.run(() => dependencies.execute(command)),
    // Task commands go to the command service, which is built with all the other services at hand,
    // while the reads above go to the task service alone.
    executeTask: (command) => commands.executeTask(command),
    // The three agent entries use the execution service, which works on top of the task service
    // and the executor. The revision is passed along without being compared here.
    launchTaskAgent: (id, revision) => taskExecution.launchTaskAgent(id, revision),
    resetTaskAgent: (id, revision) => taskExecution.resetTaskAgent(id, revision),
    relaunchUnstartedTask: (id, revision) => taskExecution.relaunchUnstartedTask(id, revision),
    executeSharedWorkspace: (command) => commands.executeSharedWorkspace(command),
    listTaskTemplates: () => templates.listTaskTemplates(),
    // The parameter is unpacked from the argument list, so a caller who gives none makes it
    // undefined, and that is what the service receives.
    loadTaskAgentResources: (...[request]) => agentResources.load(request),
    previewTaskAttachment: (file, signal) => taskAttachments.previewTaskAttachment(file, signal),
    downloadTaskAttachment: (file, signal) => taskAttachments.downloadTaskAttachment(file, signal),

    listAutomationFailures: () => automations.listAutomationFailures(),
    resolveAutomationFailure: (command) => automations.resolveAutomationFailure(command),
    listTaskRecurrences: (templateId) => automations.listTaskRecurrences(templateId),
    saveTaskRecurrence: (command) => automations.saveTaskRecurrence(command),
    reviewAutomation: (id) => automations.reviewAutomation(id),
    decideAutomation: (command) => automations.decideAutomation(command),

    createWorkflow: () => workflows.createWorkflow(),
    listWorkflowEligibleMembers: () => workflows.listWorkflowEligibleMembers(),
    saveWorkflowTemplate: () => workflows.saveWorkflowTemplate(),
    executeWorkflow: (command) => commands.executeWorkflow(command),
    // Arguments left out arrive as undefined and are still passed in their places, so the order
    // has to match the service method.
    listWorkflows: (...[lifecycle, page, projectId]) => workflows.listWorkflows(lifecycle, page, projectId),
    listWorkflowTasks: (id, lifecycle) => workflows.listWorkflowTasks(id, lifecycle),
    loadWorkflow: (id) => workflows.loadWorkflow(id),
    loadWorkflowTemplateDraft: (id) => workflows.loadWorkflowTemplateDraft(id),
    archiveWorkflow: (id, revision) => workflows.archiveWorkflow(id, revision),
    completeWorkflow: (id, revision) => workflows.completeWorkflow(id, revision),
    restoreWorkflow: (id, revision) => workflows.restoreWorkflow(id, revision),
    loadWorkflowHistory: (id) => workflowHistory.load(id),
    workflowBoardRequest: (request) => boards.workflowBoardRequest(request),

    listLibrary: (...[page, componentType]) => library.listLibrary(page, componentType),
    loadLibraryBranch: (id) => library.loadLibraryBranch(id),
    listLibraryShares: (direction) => library.listLibraryShares(direction),
    listLibrarySharesPage: (direction, page) => library.listLibrarySharesPage(direction, page),
    listLibraryShareRecipients: () => library.listLibraryShareRecipients(),
    discoverLibrarySkills: (chooseDirectory) => library.discoverLibrarySkills(chooseDirectory),
    importLibrarySkill: (...[selectionId]) => library.importLibrarySkill(selectionId),
    executeLibrary: (command) => commands.executeLibrary(command),

    loadTemplateMaterializationContext: () => templates.loadTemplateMaterializationContext(),
    loadTaskTemplateEditor: (id) => templates.loadTaskTemplateEditor(id),
    // Saving goes through the command service although the editor is loaded from the template
    // service. Local drafts of workflow templates, further down, use the template service both
    // ways.
    saveTaskTemplateEditor: (draft) => commands.saveTaskTemplateEditor(draft),
    materializeTaskTemplate: (input) => commands.materializeTaskTemplate(input),
    loadWorkflowTemplateEditor: (...[id, selection]) => templates.loadWorkflowTemplateEditor(id, selection),
    saveWorkflowTemplateEditor: (draft) => commands.saveWorkflowTemplateEditor(draft),
    loadWorkflowTemplateLocalDraft: (...[id, scope, selection]) =>
      templates.loadWorkflowTemplateLocalDraft(id, scope, selection),
    saveWorkflowTemplateLocalDraft: (state, scope) => templates.saveWorkflowTemplateLocalDraft(state, scope),
    materializeWorkflowTemplate: (input) => commands.materializeWorkflowTemplate(input),

    listProjects: () => projects.listProjects(),
    loadProject: (id) => projects.loadProject(id),
    executeProject: (command) => commands.executeProject(command),
    previewProjectHandover: (id, userId) => projects.previewProjectHandover(id, userId),
    previewProjectArchive: (id) => projects.previewProjectArchive(id),
    previewProjectMove: (id) => projects.previewProjectMove(id),
    checkProjectMoveDestination: (id, handle, entries) =>
      projects.checkProjectMoveDestination(id, handle, entries),
    cancelProjectMove: (id) => projects.cancelProjectMove(id),
    trashMovedOriginals: (id, entries) => projects.trashMovedOriginals(id, entries),
    listProjectWorkspaceLinks: (id) => projects.listProjectWorkspaceLinks(id),
    listProjectAutomations: (id) => projects.listProjectAutomations(id),
    // The service behind the build and runner entries uses shorter names: this one ends in
    // `loadBuildOverview`, the next in `setBuildList`.
    loadProjectBuild: (id, fresh) => projects.loadBuildOverview(id, fresh),
    setProjectBuildList: (id, revision, families) => projects.setBuildList(id, revision, families),
    // Belongs to the project service, not to the automation service. Both are built with the same
    // notice for changed automations.
    setProjectAutomationRunner: (id, choice) => projects.setAutomationRunner(id, choice),
    loadProjectFolderLink: (id) => projects.loadProjectFolderLink(id),
    loadProjectUpgradeReport: () => projects.loadProjectUpgradeReport(),
    listProjectFiles: (id, path) => projects.listProjectFiles(id, path),
    searchProjectFiles: (id, query) => projects.searchProjectFiles(id, query),
    openProjectFile: (id, path) => projects.openProjectFile(id, path),
    revealProjectFile: (id, path) => projects.revealProjectFile(id, path),
    copyProjectFilePath: (id, path) => projects.copyProjectFilePath(id, path),
  } satisfies Required<ProductOperationMethods>;
}
