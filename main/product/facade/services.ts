/*
 * Builds the product's services from one set of options and joins them into a single object. The
 * context comes first, because nearly everything else takes it, followed by the shared reads,
 * usage, views, workspaces, dependencies and tasks that later services are given. The command
 * service comes last, since it receives all the others. Services share state through the context,
 * the session and the local data; values that can change, such as revisions or the current user,
 * are passed as functions and read when asked for.
 */
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { WorkflowBoardsRepository } from '../../cloud/edge.ts';
import type { DesktopSessionController } from '../../cloud/session.ts';
import {
  CloudTaskCommentDownloadService,
  type CommentDownloadOptions,
} from '../../cloud-client/transfers.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import type { CopyNotice } from '../../projects/cloud.ts';
import type { DesktopProjectWorkspaces } from '../../projects/folders.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import type { OrganizationsRepository } from '../../repositories/organizations.ts';
import type { CloudProductMcpRepository } from '../../repositories/product-tools.ts';
import type { ProjectsRepository } from '../../repositories/projects.ts';
import type { Clock } from '../../support/clock.ts';
import { ReceivedDependencyService, type DependencyCatalogue } from '../../tasks/dependencies.ts';
import { achievementDefinitions } from '../achievements/catalogue.ts';
import { LocalAchievementService, type AchievementDiagnostic } from '../achievements/service.ts';
import { CloudDirectoryService } from '../activity/directory.ts';
import { CloudActivityService } from '../activity/notifications.ts';
import { CloudAutomationService } from '../automations/service.ts';
import { CloudWorkflowBoardService } from '../boards/service.ts';
import { firstRunId } from '../commands/first-run.ts';
import { CloudProductCommandService } from '../commands/service.ts';
import { CloudProductContext } from '../context/context.ts';
import type { ProductLocalData } from '../context/local-data.ts';
import { AiSetup, type AiSetupCheck } from '../device/ai-setup.ts';
import { MemberChatsService, type ChatFacts } from '../device/chats.ts';
import { ItemNotesService } from '../device/item-notes.ts';
import { MemberPreferencesService } from '../device/preferences.ts';
import {
  CloudDeviceRuntimeService,
  type ProductUpdater,
  type RuntimeHealthSource,
} from '../device/service.ts';
import { MailAndMeetingsGateway, type MailAndMeetingsOptions } from '../home/mail-and-meetings.ts';
import { HomeCalendar } from '../integrations/home-calendar.ts';
import type { LateIntegrations } from '../integrations/ports.ts';
import { CloudIntegrationService } from '../integrations/service.ts';
import { ConnectorToolDefaults } from '../integrations/tool-defaults.ts';
import { CloudTaskAgentResourceService, type AgentCatalogue } from '../library/agent-resources.ts';
import { CloudLibraryService } from '../library/service.ts';
import type { SkillEditor, SkillImporter } from '../library/skill-packages.ts';
import { CloudDesktopLibraryMetricsAdapter } from '../library/usage-counts.ts';
import { LibraryUsageDisplay } from '../library/usage-display.ts';
import { CloudLibraryViewMapper } from '../library/views.ts';
import { CloudProjectService } from '../projects/service.ts';
import {
  CloudWorkspaceService,
  type SharedWorkspaces,
  type WorkspaceCatalogue,
} from '../projects/workspaces.ts';
import { CloudProductReads } from '../reads/product-reads.ts';
import { MemberSignIn } from '../sign-in/member-sign-in.ts';
import { CloudTaskAttachmentService } from '../tasks/attachments.ts';
import type { CommentAttachmentUpload } from '../tasks/commands.ts';
import { CloudTaskExecutionService } from '../tasks/execution.ts';
import type { TaskExecutor } from '../tasks/executor.ts';
import { CloudTaskService } from '../tasks/service.ts';
import type { GenerateTaskTitle } from '../tasks/title-suggestion.ts';
import type { TaskFolders } from '../tasks/views.ts';
import { CloudTemplateService } from '../templates/service.ts';
import { CloudWorkflowHistoryService } from '../workflows/history.ts';
import { CloudWorkflowService } from '../workflows/service.ts';

/**
 * What the application must bring along: cloud repositories, local data, the session and the
 * device's own abilities. The three last fields may be absent, and are then passed on as
 * undefined.
 */
export interface ProductApplicationOptions {
  readonly cloud: {
    readonly organizations: Pick<
      OrganizationsRepository,
      'loadProfiles' | 'searchVisiblePeople' | 'resolveVisiblePeople'
    >;
    readonly collaboration: CollaborationRepository;
    readonly productMcp: CloudProductMcpRepository;
    readonly library: LibraryRepository;
    readonly workflowBoards: WorkflowBoardsRepository;
    readonly projects: ProjectsRepository;
  };
  readonly localData: ProductLocalData;
  readonly session: DesktopSessionController;
  readonly runtime: RuntimeHealthSource;
  readonly updater: ProductUpdater;
  readonly aiSetup: AiSetupCheck;
  readonly chats: ChatFacts;
  readonly integrations: LateIntegrations;
  readonly taskCommentAttachments: CommentAttachmentUpload;
  /**
   * Both types come from the gateway's own options, and the whole options object is spread into
   * the gateway. The names here must therefore stay the same as the gateway's.
   */
  readonly mailCalendar: MailAndMeetingsOptions['mailCalendar'];
  readonly meetings: MailAndMeetingsOptions['meetings'];
  /**
   * The two omitted fields are filled in below with the shared context and the collaboration
   * repository, so the caller cannot supply different ones.
   */
  readonly taskCommentDownloads: Omit<CommentDownloadOptions, 'context' | 'cloud'>;
  /**
   * One object plays both parts: the library service gets it once as importer and once as editor.
   */
  readonly skills: SkillImporter & SkillEditor;
  /**
   * The same catalogue answers for agents and for dependencies, so tasks, agent resources,
   * automations and the dependency service work from one source.
   */
  readonly agentCatalogue: AgentCatalogue & DependencyCatalogue;
  readonly generateTaskTitle: GenerateTaskTitle;
  readonly taskExecutor: TaskExecutor;
  readonly workspaceCatalogue: WorkspaceCatalogue;
  readonly sharedWorkspaces: SharedWorkspaces;
  readonly taskFolders: TaskFolders;
  readonly projectCopies: { readonly subscribe: Source<CopyNotice> };
  /**
   * Passed on uncalled to the project service. Nothing here waits for the folders, which lets
   * createProductServices stay synchronous.
   */
  readonly projectFolders: () => Promise<DesktopProjectWorkspaces>;
  /** The scheduler must read the automations again. */
  readonly onRecurrencesChanged: () => void;
  readonly onOperationDiagnostic?: RecordDiagnostic | undefined;
  readonly onAchievementDiagnostic?: AchievementDiagnostic | undefined;
  readonly now?: Clock | undefined;
}

/**
 * Derived from the function's result, so a service added there can be used by the operations
 * without being declared a second time.
 */
export type ProductServices = ReturnType<typeof createProductServices>;

/** Every product service, with what it needs of the others. */
export function createProductServices(options: ProductApplicationOptions) {
  // These constants build on each other from top to bottom. Using one before its line has run
  // throws, so a new service has to stand below all that it takes.
  const { cloud, localData, session, taskExecutor: executor, onOperationDiagnostic, now } = options;
  const { collaboration, library, organizations, productMcp } = cloud;
  const context = new CloudProductContext({
    localData,
    session,
    organizations,
    onOperationDiagnostic,
    now,
  });
  const reads = new CloudProductReads(context, cloud);
  // Looks at the snapshot on every call, so a service holding this function sees the present
  // number and not the one from the time of building. A collection without a revision counts as 0.
  const localRevision = (collection: string) => localData.snapshot.collectionRevisions?.[collection] ?? 0;
  // Two parties need the news: the scheduler through the caller's callback, and then the followers
  // of the local data. Projects, library and automations all share this one function, so neither
  // is left out. If the first call throws, the second is not made.
  const onAutomationsChanged = () => {
    options.onRecurrencesChanged();
    localData.notifyAutomationChanged();
  };
  const usage = new LibraryUsageDisplay({
    metrics: new CloudDesktopLibraryMetricsAdapter(library, session),
    // Works together with the revision below: this announces a change in usage, and the revision
    // tells a reader whether its numbers are still those of the local collection.
    changed: () => localData.notifyLibraryUsageChanged(),
    revision: () => localRevision('local_library_usage'),
  });
  // Shared by the activity and library services, which therefore map library items with the same
  // reads and usage.
  const views = new CloudLibraryViewMapper({ context, cloud: library, reads, usage });
  const workspaces = new CloudWorkspaceService({
    context,
    localData,
    catalogue: options.workspaceCatalogue,
    shared: options.sharedWorkspaces,
  });
  // Needs the workspaces built just above, and is itself needed by the tasks and the library.
  const dependencies = new ReceivedDependencyService({
    context,
    library,
    catalogue: options.agentCatalogue,
    workspaces,
  });
  const tasks = new CloudTaskService({
    context,
    cloud: collaboration,
    library,
    catalogue: options.agentCatalogue,
    dependencies,
    executor,
    generateTaskTitle: options.generateTaskTitle,
    folders: options.taskFolders,
    reads,
    attachments: options.taskCommentAttachments,
    onOperationDiagnostic,
  });
  // Built ahead of the object below, because the library service there refers to it when a skill
  // is published.
  const achievements = new LocalAchievementService({
    localData,
    session,
    definitions: achievementDefinitions(),
    now,
    diagnostic: options.onAchievementDiagnostic,
  });
  // This object is both the larger part of the result and the input of the command service. The
  // mail gateway's context is written after the spread options, so it wins over a field of the
  // same name.
  const services = {
    achievements,
    context,
    session,
    usage,
    signIn: new MemberSignIn({ context, localData, session }),
    aiSetup: new AiSetup(context, options.aiSetup),
    device: new CloudDeviceRuntimeService({
      context,
      runtime: options.runtime,
      updater: options.updater,
    }),
    chats: new MemberChatsService(context, options.chats),
    preferences: new MemberPreferencesService(context),
    integrations: new CloudIntegrationService(context, options.integrations),
    toolDefaults: new ConnectorToolDefaults(context, options.integrations),
    homeCalendar: new HomeCalendar(context, options.integrations),
    itemNotes: new ItemNotesService(context),
    directory: new CloudDirectoryService({ context, organizations, workflows: collaboration, reads }),
    activity: new CloudActivityService({ context, library, views }),
    mailAndMeetings: new MailAndMeetingsGateway({ ...options, context }),
    dependencies,
    tasks,
    taskExecution: new CloudTaskExecutionService(context, tasks, executor),
    taskAttachments: new CloudTaskAttachmentService(
      new CloudTaskCommentDownloadService({ ...options.taskCommentDownloads, context, cloud: collaboration }),
      session,
    ),
    agentResources: new CloudTaskAgentResourceService({
      context,
      library,
      catalogue: options.agentCatalogue,
      // Called through a function, so the list is fetched on demand and the method keeps its
      // receiver.
      workspaces: () => workspaces.listAgentWorkspaces(),
    }),
    workspaces,
    workflows: new CloudWorkflowService({ context, cloud: collaboration, reads }),
    workflowHistory: new CloudWorkflowHistoryService(context, (...input) =>
      productMcp.workflowRunHistory(...input),
    ),
    boards: new CloudWorkflowBoardService(context, cloud.workflowBoards, collaboration),
    projects: new CloudProjectService({
      context,
      cloud: cloud.projects,
      folders: options.projectFolders,
      checks: collaboration,
      // Reads the revision of the local automations anew each time. A plain number would stay at
      // its value from startup.
      automationRevision: () => localRevision('local_automations'),
      onAutomationsChanged,
    }),
    library: new CloudLibraryService({
      context,
      cloud: library,
      reads,
      usage,
      views,
      dependencies,
      importer: options.skills,
      editor: options.skills,
      // Gives the library service one narrow function in place of the whole achievement service.
      // Each call asks the context for an action id of its own, so two publications do not reuse
      // one captured at startup.
      prepareSkillPublication: (scope) =>
        achievements.captureAward(scope, ['skill_builder'], {
          kind: 'skill-publication',
          eventId: context.achievementActionId(),
        }),
      onRecurrencesChanged: onAutomationsChanged,
    }),
    automations: new CloudAutomationService({
      context,
      cloud: collaboration,
      catalogue: options.agentCatalogue,
      // Changed occurrences reach only the followers of the local data. The scheduler is told only
      // about changed recurrences, through the shared function on the next line.
      onOccurrencesChanged: () => localData.notifyAutomationChanged(),
      onRecurrencesChanged: onAutomationsChanged,
    }),
    templates: new CloudTemplateService({ context, cloud: library, reads }),
  };
  // Gets every service above, so none of them can take the command service in its constructor. One
  // that did would close a circle.
  const commands = new CloudProductCommandService({
    ...services,
    // Read from the session at each command, so the id follows the member who is signed in at that
    // moment. It is undefined when there is no user.
    actorId: () => session.snapshot.user?.id,
    // The local access is looked up when a first run is asked for, not kept from the time of
    // building.
    firstRunOf: (taskId) => firstRunId(localData.access, taskId),
  });
  // The commands join only here, next to the services they were built from, so both sides of the
  // result hold the same instances.
  return { ...services, commands };
}
