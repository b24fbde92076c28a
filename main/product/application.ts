import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import type { WorkflowBoardsRepository } from '../cloud/edge.ts';
import type { DesktopSessionController } from '../cloud/session.ts';
import type { ProductOperationMethods } from '../ipc/product-contract/operations/application.ts';
import type { ProductApplication } from '../ipc/register.ts';
import type { CollaborationRepository } from '../repositories/collaboration.ts';
import type { LibraryRepository } from '../repositories/library.ts';
import type { OrganizationsRepository } from '../repositories/organizations.ts';
import type { CloudProductMcpRepository } from '../repositories/product-tools.ts';
import { CloudDirectoryService } from './activity/directory.ts';
import { CloudActivityService } from './activity/notifications.ts';
import { CloudWorkflowBoardService } from './boards/service.ts';
import { CloudProductContext } from './context/context.ts';
import type { ProductLocalData } from './context/local-data.ts';
import type { ProductSync } from './context/sync.ts';
import { AiSetup, type AiSetupCheck } from './device/ai-setup.ts';
import {
  CloudDeviceRuntimeService,
  type ProductUpdater,
  type RuntimeHealthSource,
} from './device/service.ts';
import { DisplayChecks } from './people/display-checks.ts';
import { CloudProductReads } from './reads/product-reads.ts';
import { MemberSignIn } from './sign-in/member-sign-in.ts';
import type { CommentAttachmentUpload } from './tasks/commands.ts';
import { CloudTaskService } from './tasks/service.ts';
import { CloudWorkflowHistoryService } from './workflows/history.ts';
import { CloudWorkflowService } from './workflows/service.ts';

export type { CommitTargets, ProductLocalData } from './context/local-data.ts';
export type { CommitSource, ProductSync } from './context/sync.ts';
export type { AiSetupCheck } from './device/ai-setup.ts';
export type { ProductUpdater, RuntimeHealthSource } from './device/service.ts';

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
  };
  readonly localData: ProductLocalData;
  readonly session: DesktopSessionController;
  readonly runtime: RuntimeHealthSource;
  readonly updater?: ProductUpdater | undefined;
  readonly aiSetup?: AiSetupCheck | undefined;
  readonly taskCommentAttachments?: CommentAttachmentUpload | undefined;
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
  readonly #workflows: CloudWorkflowService;
  readonly #workflowHistory: CloudWorkflowHistoryService;
  readonly #boards: CloudWorkflowBoardService;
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
    this.#device = new CloudDeviceRuntimeService({ context, runtime, updater, importsSkills: false });
    const reads = new CloudProductReads(context, cloud);
    this.#displayChecks = new DisplayChecks(localData, context.people);
    this.#tasks = new CloudTaskService({
      context,
      cloud: cloud.collaboration,
      reads,
      attachments: options.taskCommentAttachments,
      onOperationDiagnostic,
    });
    this.#workflows = new CloudWorkflowService({ context, cloud: cloud.collaboration, reads });
    this.#workflowHistory = new CloudWorkflowHistoryService(context, (...input) =>
      cloud.productMcp.workflowRunHistory(...input),
    );
    this.#boards = new CloudWorkflowBoardService(context, cloud.workflowBoards);
    this.#directory = new CloudDirectoryService(context, cloud.organizations);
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

  /** To be called now and then: names change without a trace in the organization's data. */
  async recheckDisplayData(): Promise<void> {
    await this.#context.people.recheckPeople('directory').catch(() => undefined);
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

  readonly createWorkflow: Operations['createWorkflow'] = () => this.#workflows.createWorkflow();
  readonly listWorkflowEligibleMembers: Operations['listWorkflowEligibleMembers'] = () =>
    this.#workflows.listWorkflowEligibleMembers();
  readonly saveWorkflowTemplate: Operations['saveWorkflowTemplate'] = () =>
    this.#workflows.saveWorkflowTemplate();
  readonly executeWorkflow: Operations['executeWorkflow'] = (command) =>
    this.#workflows.executeWorkflow(command);
  readonly listWorkflows: Operations['listWorkflows'] = (lifecycle, page, projectId) =>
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
