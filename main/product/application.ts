import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import type { WorkflowBoardsRepository } from '../cloud/edge.ts';
import type { DesktopSessionController } from '../cloud/session.ts';
import { CloudTaskCommentDownloadService, type CommentDownloadOptions } from '../cloud/transfers.ts';
import type { ProductOperationMethods } from '../ipc/product-contract/operations/application.ts';
import type { ProductApplication } from '../ipc/register.ts';
import type { CollaborationRepository } from '../repositories/collaboration.ts';
import type { LibraryRepository } from '../repositories/library.ts';
import type { OrganizationsRepository } from '../repositories/organizations.ts';
import type { CloudProductMcpRepository } from '../repositories/product-tools.ts';
import type { ProjectsRepository } from '../repositories/projects.ts';
import { CloudDirectoryService } from './activity/directory.ts';
import { CloudActivityService } from './activity/notifications.ts';
import { CloudWorkflowBoardService } from './boards/service.ts';
import { CloudProductContext } from './context/context.ts';
import type { ProductLocalData } from './context/local-data.ts';
import type { ProductSync } from './context/sync.ts';
import { AiSetup, type AiSetupCheck } from './device/ai-setup.ts';
import { ItemNotesService } from './device/item-notes.ts';
import { MemberOnboardingService, whatsNewRelease } from './device/milestones.ts';
import { MemberPreferencesService } from './device/preferences.ts';
import {
  CloudDeviceRuntimeService,
  type ProductUpdater,
  type RuntimeHealthSource,
} from './device/service.ts';
import { CloudTaskAgentResourceService, type AgentCatalogue } from './library/agent-resources.ts';
import { CloudLibraryService } from './library/service.ts';
import type { SkillEditor, SkillImporter } from './library/skill-packages.ts';
import { CloudDesktopLibraryMetricsAdapter } from './library/usage-counts.ts';
import { LibraryUsageDisplay } from './library/usage-display.ts';
import { DisplayChecks } from './people/display-checks.ts';
import type { ProjectFolders } from './projects/folders.ts';
import { CloudProjectService } from './projects/service.ts';
import { CloudProductReads } from './reads/product-reads.ts';
import { VuzavEvarMeetingsService, type MailAndMeetingsOptions } from './home/mail-and-meetings.ts';
import { MemberSignIn } from './sign-in/member-sign-in.ts';
import { CloudTaskAttachmentService } from './tasks/attachments.ts';
import type { CommentAttachmentUpload } from './tasks/commands.ts';
import { CloudTaskService } from './tasks/service.ts';
import { CloudTemplateService } from './templates/service.ts';
import { CloudWorkflowHistoryService } from './workflows/history.ts';
import { CloudWorkflowService } from './workflows/service.ts';

export type { CommitTargets, ProductLocalData } from './context/local-data.ts';
export type { CommitSource, ProductSync } from './context/sync.ts';
export type { AiSetupCheck } from './device/ai-setup.ts';
export type { ProductUpdater, RuntimeHealthSource } from './device/service.ts';
export type { MoveCopy, ProjectFolders } from './projects/folders.ts';

export type { CommentAttachmentUpload } from './tasks/commands.ts';

export interface ProductApplicationOptions {
  readonly cloud: {
    readonly organizations: Pick<
      OrganizationsRepository,
      'loadProfiles' | 'searchVisiblePeople' | 'resolveVisiblePeople'
    >;
    readonly collaboration: CollaborationRepository;
    readonly productMcp: CloudProductMcpRepository;
    readonly library: LibraryRepository;
    readonly workflowBoards?: WorkflowBoardsRepository | undefined;
    readonly projects?: ProjectsRepository | undefined;
  };
  readonly localData: ProductLocalData;
  readonly session: DesktopSessionController;
  readonly runtime: RuntimeHealthSource;
  readonly updater?: ProductUpdater | undefined;
  readonly aiSetup?: AiSetupCheck | undefined;
  readonly taskCommentAttachments?: CommentAttachmentUpload | undefined;
  readonly mailCalendar?: MailAndMeetingsOptions['mailCalendar'];
  readonly meetings?: MailAndMeetingsOptions['meetings'];
  readonly taskCommentDownloads?: Omit<CommentDownloadOptions, 'context' | 'cloud'> | undefined;
  readonly skills?: (SkillImporter & SkillEditor) | undefined;
  readonly agentCatalogue?: AgentCatalogue | undefined;
  /** Asked at each use; without it no project has a folder here. */
  readonly projectFolders?: (() => ProjectFolders | null) | undefined;
  readonly onOperationDiagnostic?: RecordDiagnostic | undefined;
  readonly clock?: { now(): Date } | undefined;
}

type Operations = Required<ProductOperationMethods>;

/**
 * The one object behind the product window's requests. It builds every product service and hands each operation to
 * the service that owns it. An operation without a line here gets the contract's fixed answer.
 */
export class CloudDesktopProductApplication implements ProductApplication {
  /** For everybody else who sends commands. */
  readonly productSync: ProductSync;
  readonly #context: CloudProductContext;
  readonly #signIn: MemberSignIn;
  readonly #aiSetup: AiSetup;
  readonly #device: CloudDeviceRuntimeService;
  readonly #session: DesktopSessionController;
  readonly #displayChecks: DisplayChecks;
  readonly #tasks: CloudTaskService;
  readonly #taskAttachments: CloudTaskAttachmentService;
  readonly #mailAndMeetings: VuzavEvarMeetingsService;
  readonly #workflows: CloudWorkflowService;
  readonly #workflowHistory: CloudWorkflowHistoryService;
  readonly #boards: CloudWorkflowBoardService;
  readonly #libraryUsage: LibraryUsageDisplay;
  readonly #library: CloudLibraryService;
  readonly #templates: CloudTemplateService;
  readonly #agentResources: CloudTaskAgentResourceService;
  readonly #projects: CloudProjectService;
  readonly #onboarding: MemberOnboardingService;
  readonly #preferences: MemberPreferencesService;
  readonly #itemNotes: ItemNotesService;
  readonly #directory: CloudDirectoryService;
  readonly #activity: CloudActivityService;

  constructor(options: ProductApplicationOptions) {
    const { cloud, localData, session, runtime, updater = null, aiSetup = null } = options;
    const { onOperationDiagnostic, clock } = options;
    const context = new CloudProductContext({
      localData,
      session,
      organizations: cloud.organizations,
      onOperationDiagnostic,
      clock,
    });
    this.#context = context;
    this.productSync = context.sync;
    this.#session = session;
    this.#signIn = new MemberSignIn({ context, localData, session });
    this.#aiSetup = new AiSetup(context, aiSetup);
    this.#device = new CloudDeviceRuntimeService({
      context,
      runtime,
      updater,
      importsSkills: options.skills !== undefined,
    });
    const reads = new CloudProductReads(context, cloud);
    this.#libraryUsage = new LibraryUsageDisplay({
      metrics: new CloudDesktopLibraryMetricsAdapter(cloud.library, session),
      changed: () => localData.notifyLibraryUsageChanged(),
      revision: () => localData.snapshot.collectionRevisions?.['local_library_usage'] ?? 0,
    });
    this.#displayChecks = new DisplayChecks(localData, [
      () => context.people.recheckPeople('placeholders'),
      () => this.#libraryUsage.recheck('unavailable'),
    ]);
    this.#tasks = new CloudTaskService({
      context,
      cloud: cloud.collaboration,
      reads,
      attachments: options.taskCommentAttachments,
      onOperationDiagnostic,
    });
    this.#mailAndMeetings = new VuzavEvarMeetingsService({ ...options, context });
    const downloads = options.taskCommentDownloads;
    this.#taskAttachments = new CloudTaskAttachmentService(
      downloads
        ? new CloudTaskCommentDownloadService({ ...downloads, context, cloud: cloud.collaboration })
        : null,
      session,
    );
    this.#workflows = new CloudWorkflowService({ context, cloud: cloud.collaboration, reads });
    this.#workflowHistory = new CloudWorkflowHistoryService(context, (...input) =>
      cloud.productMcp.workflowRunHistory(...input),
    );
    this.#boards = new CloudWorkflowBoardService(context, cloud.workflowBoards);
    this.#library = new CloudLibraryService({
      context,
      cloud: cloud.library,
      reads,
      usage: this.#libraryUsage,
      importer: options.skills,
      editor: options.skills,
    });
    this.#templates = new CloudTemplateService({ context, cloud: cloud.library, reads });
    this.#agentResources = new CloudTaskAgentResourceService({
      context,
      library: cloud.library,
      catalogue: options.agentCatalogue,
    });
    this.#projects = new CloudProjectService({
      context,
      cloud: cloud.projects ?? null,
      folders: options.projectFolders ?? (() => null),
      checks: cloud.collaboration,
      automationRevision: () => localData.snapshot.collectionRevisions?.['local_automations'] ?? 0,
      onAutomationsChanged: () => localData.notifyAutomationChanged(),
    });
    this.#onboarding = new MemberOnboardingService(context);
    this.#preferences = new MemberPreferencesService(context);
    this.#itemNotes = new ItemNotesService(context);
    this.#directory = new CloudDirectoryService({
      context,
      organizations: cloud.organizations,
      workflows: cloud.collaboration,
      reads,
    });
    this.#activity = new CloudActivityService({ context, library: cloud.library, reads });
  }

  withCommandId<Answer>(commandId: string, operation: () => Promise<Answer>): Promise<Answer> {
    return this.#context.withCommandId(commandId, operation);
  }

  /** To be called at the start and whenever the session changes. */
  prepareLocalData(): Promise<void> {
    return this.#signIn.prepareLocalData();
  }

  startDisplayChecks(): void {
    this.#displayChecks.start();
  }

  stopDisplayChecks(): void {
    this.#displayChecks.stop();
  }

  /** To be called now and then: names and usage counts change without a trace in the organization's data. */
  async recheckDisplayData(): Promise<void> {
    await Promise.allSettled([
      this.#context.people.recheckPeople('directory'),
      this.#libraryUsage.recheck('served'),
    ]);
  }

  async loadAuthState(): ReturnType<Operations['loadAuthState']> {
    const load = () => this.#signIn.loadAuthState();
    const state = await load();
    return state.kind === 'ready' ? this.#aiSetup.stateOf(state, load) : state;
  }

  readonly signIn: Operations['signIn'] = () => this.#signIn.signIn();
  readonly signOut: Operations['signOut'] = () => this.#signIn.signOut();
  readonly selectOrganization: Operations['selectOrganization'] = (id) => this.#signIn.selectOrganization(id);
  readonly signInWithPassword: Operations['signInWithPassword'] = (email, password) =>
    this.#signIn.signInWithPassword(email, password);
  readonly resendVerification: Operations['resendVerification'] = () => this.#session.resendVerification();
  readonly cancelVerification: Operations['cancelVerification'] = () => this.#session.cancelVerification();
  readonly onboard: Operations['onboard'] = (command) => this.#session.onboard(command);
  readonly signUp: Operations['signUp'] = (input) => this.#session.signUp(input);
  readonly createOrganization: Operations['createOrganization'] = (input) =>
    this.#session.createOrganization(input);
  readonly recoverPassword: Operations['recoverPassword'] = (email) => this.#session.recoverPassword(email);

  readonly loadCapabilities: Operations['loadCapabilities'] = () => this.#device.loadCapabilities();
  readonly loadRuntime: Operations['loadRuntime'] = () => this.#device.loadRuntime();
  readonly refreshProductData: Operations['refreshProductData'] = () => this.#context.refreshProductData();
  readonly loadUpdater: Operations['loadUpdater'] = (prepare) => this.#device.loadUpdater(prepare);
  readonly installUpdate: Operations['installUpdate'] = () => this.#device.installUpdate();
  readonly openUpdateInstaller: Operations['openUpdateInstaller'] = () => this.#device.openUpdateInstaller();
  readonly loadSettings: Operations['loadSettings'] = () => this.#device.loadSettings();
  readonly saveSettings: Operations['saveSettings'] = (settings) => this.#device.saveSettings(settings);

  readonly listTasks: Operations['listTasks'] = (query) => this.#tasks.listTasks(query);
  readonly loadTask: Operations['loadTask'] = (id, options) => this.#tasks.loadTask(id, options);
  readonly listTaskComments: Operations['listTaskComments'] = (id, page) =>
    this.#tasks.listTaskComments(id, page);
  readonly listEligibleTaskMembers: Operations['listEligibleTaskMembers'] = (id) =>
    this.#tasks.listEligibleTaskMembers(id);
  readonly previewCascadeReopen: Operations['previewCascadeReopen'] = (id) =>
    this.#tasks.previewCascadeReopen(id);
  readonly loadTaskRetryRemaining: Operations['loadTaskRetryRemaining'] = (id) =>
    this.#tasks.loadTaskRetryRemaining(id);
  readonly setTaskPlacement: Operations['setTaskPlacement'] = (id, placement) =>
    this.#tasks.setTaskPlacement(id, placement);
  readonly executeTask: Operations['executeTask'] = (command) => this.#tasks.executeTask(command);
  readonly previewTaskAttachment: Operations['previewTaskAttachment'] = (selection, signal) =>
    this.#taskAttachments.previewTaskAttachment(selection, signal);
  readonly downloadTaskAttachment: Operations['downloadTaskAttachment'] = (selection, signal) =>
    this.#taskAttachments.downloadTaskAttachment(selection, signal);

  readonly invokeMailCalendar: Operations['invokeMailCalendar'] = (invocation, signal) =>
    this.#mailAndMeetings.invokeMailCalendar(invocation, signal);
  readonly invokeMeetings: Operations['invokeMeetings'] = (invocation, signal) =>
    this.#mailAndMeetings.invokeMeetings(invocation, signal);

  readonly createWorkflow: Operations['createWorkflow'] = () => this.#workflows.createWorkflow();
  readonly listWorkflowEligibleMembers: Operations['listWorkflowEligibleMembers'] = () =>
    this.#workflows.listWorkflowEligibleMembers();
  readonly saveWorkflowTemplate: Operations['saveWorkflowTemplate'] = () =>
    this.#workflows.saveWorkflowTemplate();
  readonly executeWorkflow: Operations['executeWorkflow'] = (command) =>
    this.#workflows.executeWorkflow(command);
  readonly listWorkflows: Operations['listWorkflows'] = (...[lifecycle, page, projectId]) =>
    this.#workflows.listWorkflows(lifecycle, page, projectId);
  readonly listWorkflowTasks: Operations['listWorkflowTasks'] = (id, lifecycle) =>
    this.#workflows.listWorkflowTasks(id, lifecycle);
  readonly loadWorkflow: Operations['loadWorkflow'] = (id) => this.#workflows.loadWorkflow(id);
  readonly loadWorkflowTemplateDraft: Operations['loadWorkflowTemplateDraft'] = (id) =>
    this.#workflows.loadWorkflowTemplateDraft(id);
  readonly archiveWorkflow: Operations['archiveWorkflow'] = (id, revision) =>
    this.#workflows.archiveWorkflow(id, revision);
  readonly completeWorkflow: Operations['completeWorkflow'] = (id, revision) =>
    this.#workflows.completeWorkflow(id, revision);
  readonly restoreWorkflow: Operations['restoreWorkflow'] = (id, revision) =>
    this.#workflows.restoreWorkflow(id, revision);
  readonly loadWorkflowHistory: Operations['loadWorkflowHistory'] = (id) => this.#workflowHistory.load(id);
  readonly workflowBoardRequest: Operations['workflowBoardRequest'] = (request) =>
    this.#boards.workflowBoardRequest(request);

  readonly listLibrary: Operations['listLibrary'] = (...[page, componentType]) =>
    this.#library.listLibrary(page, componentType);
  readonly loadLibraryBranch: Operations['loadLibraryBranch'] = (id) => this.#library.loadLibraryBranch(id);
  readonly listLibraryShares: Operations['listLibraryShares'] = (direction) =>
    this.#library.listLibraryShares(direction);
  readonly listLibrarySharesPage: Operations['listLibrarySharesPage'] = (direction, page) =>
    this.#library.listLibrarySharesPage(direction, page);
  readonly listLibraryShareRecipients: Operations['listLibraryShareRecipients'] = () =>
    this.#library.listLibraryShareRecipients();
  readonly discoverLibrarySkills: Operations['discoverLibrarySkills'] = (chooseDirectory) =>
    this.#library.discoverLibrarySkills(chooseDirectory);
  readonly importLibrarySkill: Operations['importLibrarySkill'] = (...[selectionId]) =>
    this.#library.importLibrarySkill(selectionId);
  readonly executeLibrary: Operations['executeLibrary'] = (command) => this.#library.executeLibrary(command);

  readonly listTaskTemplates: Operations['listTaskTemplates'] = () => this.#templates.listTaskTemplates();
  readonly loadTaskAgentResources: Operations['loadTaskAgentResources'] = (...[request]) =>
    this.#agentResources.load(request);
  readonly loadTemplateMaterializationContext: Operations['loadTemplateMaterializationContext'] = () =>
    this.#templates.loadTemplateMaterializationContext();
  readonly loadTaskTemplateEditor: Operations['loadTaskTemplateEditor'] = (id) =>
    this.#templates.loadTaskTemplateEditor(id);
  readonly saveTaskTemplateEditor: Operations['saveTaskTemplateEditor'] = (draft) =>
    this.#templates.saveTaskTemplateEditor(draft);
  readonly materializeTaskTemplate: Operations['materializeTaskTemplate'] = (input) =>
    this.#templates.materializeTaskTemplate(input);
  readonly loadWorkflowTemplateEditor: Operations['loadWorkflowTemplateEditor'] = (...[id, selection]) =>
    this.#templates.loadWorkflowTemplateEditor(id, selection);
  readonly saveWorkflowTemplateEditor: Operations['saveWorkflowTemplateEditor'] = (draft) =>
    this.#templates.saveWorkflowTemplateEditor(draft);
  readonly loadWorkflowTemplateLocalDraft: Operations['loadWorkflowTemplateLocalDraft'] = (id, scope) =>
    this.#templates.loadWorkflowTemplateLocalDraft(id, scope);
  readonly saveWorkflowTemplateLocalDraft: Operations['saveWorkflowTemplateLocalDraft'] = (state, scope) =>
    this.#templates.saveWorkflowTemplateLocalDraft(state, scope);
  readonly materializeWorkflowTemplate: Operations['materializeWorkflowTemplate'] = (input) =>
    this.#templates.materializeWorkflowTemplate(input);

  readonly listProjects: Operations['listProjects'] = () => this.#projects.listProjects();
  readonly loadProject: Operations['loadProject'] = (id) => this.#projects.loadProject(id);
  readonly executeProject: Operations['executeProject'] = (command) => this.#projects.executeProject(command);
  readonly previewProjectHandover: Operations['previewProjectHandover'] = (id, userId) =>
    this.#projects.previewProjectHandover(id, userId);
  readonly previewProjectArchive: Operations['previewProjectArchive'] = (id) =>
    this.#projects.previewProjectArchive(id);
  readonly previewProjectMove: Operations['previewProjectMove'] = (id) =>
    this.#projects.previewProjectMove(id);
  readonly checkProjectMoveDestination: Operations['checkProjectMoveDestination'] = (id, handle, entries) =>
    this.#projects.checkProjectMoveDestination(id, handle, entries);
  readonly cancelProjectMove: Operations['cancelProjectMove'] = (id) => this.#projects.cancelProjectMove(id);
  readonly trashMovedOriginals: Operations['trashMovedOriginals'] = (id, entries) =>
    this.#projects.trashMovedOriginals(id, entries);
  readonly listProjectWorkspaceLinks: Operations['listProjectWorkspaceLinks'] = (id) =>
    this.#projects.listProjectWorkspaceLinks(id);
  readonly listProjectAutomations: Operations['listProjectAutomations'] = (id) =>
    this.#projects.listProjectAutomations(id);
  readonly loadProjectBuild: Operations['loadProjectBuild'] = (id, fresh) =>
    this.#projects.loadBuildOverview(id, fresh);
  readonly setProjectBuildList: Operations['setProjectBuildList'] = (id, revision, families) =>
    this.#projects.setBuildList(id, revision, families);
  readonly setProjectAutomationRunner: Operations['setProjectAutomationRunner'] = (id, choice) =>
    this.#projects.setAutomationRunner(id, choice);
  readonly loadProjectFolderLink: Operations['loadProjectFolderLink'] = (id) =>
    this.#projects.loadProjectFolderLink(id);
  readonly loadProjectUpgradeReport: Operations['loadProjectUpgradeReport'] = () =>
    this.#projects.loadProjectUpgradeReport();
  readonly listProjectFiles: Operations['listProjectFiles'] = (id, path) =>
    this.#projects.listProjectFiles(id, path);
  readonly searchProjectFiles: Operations['searchProjectFiles'] = (id, query) =>
    this.#projects.searchProjectFiles(id, query);
  readonly openProjectFile: Operations['openProjectFile'] = (id, path) =>
    this.#projects.openProjectFile(id, path);
  readonly revealProjectFile: Operations['revealProjectFile'] = (id, path) =>
    this.#projects.revealProjectFile(id, path);
  readonly copyProjectFilePath: Operations['copyProjectFilePath'] = (id, path) =>
    this.#projects.copyProjectFilePath(id, path);
  readonly shareProjectFolder: CloudProjectService['shareProjectFolder'] = (id) =>
    this.#projects.shareProjectFolder(id);
  readonly projectFileLocation: CloudProjectService['projectFileLocation'] = (id, path) =>
    this.#projects.projectFileLocation(id, path);
  readonly subscribeProjectMoveProgress: CloudProjectService['subscribeProjectMoveProgress'] = (listener) =>
    this.#projects.subscribeProjectMoveProgress(listener);

  readonly loadMemberOnboarding: Operations['loadMemberOnboarding'] = (scope) => this.#onboarding.load(scope);
  readonly completeMemberOnboarding: Operations['completeMemberOnboarding'] = (scope) =>
    this.#onboarding.complete(scope);
  readonly loadWhatsNewRelease: Operations['loadWhatsNewRelease'] = ({ release, ...scope }) =>
    new MemberOnboardingService(this.#context, whatsNewRelease(release)).load(scope);
  readonly completeWhatsNewRelease: Operations['completeWhatsNewRelease'] = ({ release, ...scope }) =>
    new MemberOnboardingService(this.#context, whatsNewRelease(release)).complete(scope);
  readonly loadMemberPreferences: Operations['loadMemberPreferences'] = (scope) =>
    this.#preferences.load(scope);
  readonly saveMemberPreference: Operations['saveMemberPreference'] = (scope, change) =>
    this.#preferences.save(scope, change);
  readonly loadItemNotes: Operations['loadItemNotes'] = (scope, ids) => this.#itemNotes.load(scope, ids);
  readonly saveItemNote: Operations['saveItemNote'] = (scope, id, text) =>
    this.#itemNotes.save(scope, id, text);

  readonly listDirectory: Operations['listDirectory'] = (query) => this.#directory.listDirectory(query);
  readonly searchPeople: Operations['searchPeople'] = (query, signal) =>
    this.#directory.searchPeople(query, signal);
  readonly resolvePeople: Operations['resolvePeople'] = (query, signal) =>
    this.#directory.resolvePeople(query, signal);
  readonly listNotifications: Operations['listNotifications'] = () => this.#activity.listNotifications();
  readonly markNotificationsRead: Operations['markNotificationsRead'] = (ids) =>
    this.#activity.markNotificationsRead(ids);

  readonly subscribeRuntime: RuntimeHealthSource['subscribe'] = (listener) =>
    this.#device.subscribeRuntime(listener);
  readonly subscribeUpdater: ProductUpdater['subscribe'] = (listener) =>
    this.#device.subscribeUpdater(listener);
  readonly subscribeSettings: CloudDeviceRuntimeService['subscribeSettings'] = (listener) =>
    this.#device.subscribeSettings(listener);
}
