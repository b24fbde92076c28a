/*
 * Offers the desktop's private chat operations as one object and passes them on to the stores and
 * helper functions behind it. Work on chat records, new chats, prompts and linked files goes to
 * functions that receive the shared services. Calls made directly on a store are wrapped in
 * `mapErrors`, which gives their failures a common form. Where a result also earns an achievement,
 * the member's scope is taken before the save and used after it.
 */
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { HarnessPromptSnapshot } from '../../contracts/harness/prompts.ts';
import type { CreateHarnessSessionRequest } from '../../contracts/harness/sessions.ts';
import type { RequestOf } from '../attachments/chat-actions.ts';
import type { BindingFilter } from '../bindings/listing.ts';
import { DeviceStateHarnessSessionBindingStore } from '../bindings/store.ts';
import { DeviceStateHarnessPromptSnapshotStore } from '../chat-state/prompt-snapshots.ts';
import { DeviceStateHarnessSessionUiStateStore, type QueuePauseChange } from '../chat-state/ui-state.ts';
import { DeviceStateHarnessWorkspaceFileSearch } from '../chat-state/workspace-search.ts';
import type { DeviceStateHarnessWorkspaceCatalogue as Catalogue } from '../resources/catalogue.ts';
import type { NamedFile } from '../resources/output-files.ts';
import {
  resolveInputAttachment,
  resolveWorkspace,
  type InputResolution,
  type WorkspaceResolution,
} from './chat-folders.ts';
import {
  deleteBinding,
  recoverBinding,
  reportExecutionFinished,
  saveBinding,
  withProject,
} from './chat-records.ts';
import { mapErrors, refusal } from './failures.ts';
import {
  resolveMarkdownImage,
  resolveProjectFile,
  resolveSessionFile,
  resolveTaskFile,
} from './linked-files.ts';
import { assertMayChat, prepareSessionCreation, recordSessionCreation } from './new-chats.ts';
import type { ApplicationServices, PrivateApplicationOptions } from './options.ts';
import { authorizePrompt, type PromptSelections } from './prompt-authorization.ts';
import { openAccess, readBinding } from './scope.ts';
import { toolEntries } from './tool-entries.ts';

type Search = DeviceStateHarnessWorkspaceFileSearch;
type Snapshots = DeviceStateHarnessPromptSnapshotStore;
type UiState = DeviceStateHarnessSessionUiStateStore;
/**
 * The request type of a store's method, so a signature here follows the store's own. The `never`
 * bound lets a method with any type of request fit.
 */
type Input<Method extends (request: never) => unknown> = Parameters<Method>[0];
type InChat = { readonly sessionId: string };
type InOrganization = { readonly organizationId: string };

/** Joins the local stores of chats: every call belongs to the open organization, and fails with one set of codes. */
export class DesktopPrivateHarnessApplication {
  /**
   * One object for the helper functions, with the binding store made in the constructor added to
   * the options.
   */
  readonly #services: ApplicationServices;
  readonly #catalogue: Catalogue;
  readonly #references: Search;
  readonly #snapshots: Snapshots;
  readonly #uiState: UiState;

  constructor(options: PrivateApplicationOptions) {
    const { localData, projects, workspaceCatalogue, onUnreadable, taskQueueChanged } = options;
    // Passed as a function, so the binding store can ask for the current project when it needs it
    // instead of keeping the one from construction.
    const privateProjectId = () => projects.privateProjectId();
    const bindings = new DeviceStateHarnessSessionBindingStore(localData, { privateProjectId, onUnreadable });
    this.#services = { ...options, bindings };
    this.#catalogue = workspaceCatalogue;
    this.#references = new DeviceStateHarnessWorkspaceFileSearch(workspaceCatalogue, localData);
    this.#snapshots = new DeviceStateHarnessPromptSnapshotStore(localData, onUnreadable);
    this.#uiState = new DeviceStateHarnessSessionUiStateStore(localData);
    // Subscribed once for the life of this object, so changes of the queue reach the callback from
    // the options.
    this.#uiState.queueChanges.add(taskQueueChanged);
  }

  /**
   * The caller's `assertGeneration` goes along, so the recovery itself can find out that it has
   * been overtaken.
   */
  recoverBinding(request: Parameters<typeof recoverBinding>[1], assertGeneration: () => void) {
    return recoverBinding(this.#services, request, assertGeneration);
  }

  async getBinding({ sessionId }: InChat): Promise<HarnessSessionBinding | null> {
    const binding = await readBinding(this.#services, sessionId);
    // A missing chat stays null and is not joined with a project.
    return binding && withProject(this.#services, binding);
  }

  async listBindings(filter: BindingFilter): Promise<readonly HarnessSessionBinding[]> {
    const chats = await mapErrors(() => this.#services.bindings.list(filter));
    // Read once, after the list has arrived, so all its chats are joined with the same private
    // project.
    const privateProjectId = this.#services.projects.privateProjectId();
    return chats.map((chat) => withProject(this.#services, chat, () => privateProjectId));
  }

  saveBinding({ binding }: { readonly binding: HarnessSessionBinding }): Promise<void> {
    return saveBinding(this.#services, binding);
  }

  deleteBinding({ sessionId }: InChat): Promise<void> {
    return deleteBinding(this.#services, sessionId);
  }

  reportExecutionFinished(report: Parameters<typeof reportExecutionFinished>[1]): Promise<void> {
    return reportExecutionFinished(this.#services, report);
  }

  prepareSessionCreation(request: CreateHarnessSessionRequest): Promise<CreateHarnessSessionRequest> {
    return prepareSessionCreation(this.#services, request);
  }

  recordSessionCreation(sessionId: string, forkedFrom?: string): Promise<void> {
    return recordSessionCreation(this.#services, sessionId, forkedFrom);
  }

  /** Before anything that makes the agent work in a chat, and before a fork. */
  prepareSessionPrompt(sessionId: string): Promise<void> {
    return assertMayChat(this.#services, sessionId);
  }

  authorizePrompt(request: PromptSelections) {
    return authorizePrompt(this.#services, request);
  }

  async listTools({ organizationId }: InOrganization) {
    // Taken before the catalogue is loaded, so the tools belong to the scope that was open when
    // the call began.
    const { scope } = openAccess(this.#services, organizationId);
    return toolEntries(await mapErrors(() => this.#services.catalog.loadResolvedCatalog(scope)));
  }

  listWorkspaces(request: Input<Catalogue['list']>) {
    return mapErrors(() => this.#catalogue.list(request));
  }

  async saveWorkspace(request: Input<Catalogue['save']>) {
    const { scope } = openAccess(this.#services, request.organizationId);
    // Captured before the save, so the award stays with the member who began it. It is handed out
    // below, once there is a workspace id; a failed save gives none.
    const award = this.#services.achievements.captureAward(scope, ['workspace_ready']);
    const workspace = await mapErrors(() => this.#catalogue.save(request));
    award(workspace.id);
    return workspace;
  }

  setWorkspaceLifecycle(request: Input<Catalogue['setLifecycle']>) {
    return mapErrors(() => this.#catalogue.setLifecycle(request));
  }

  setWorkspacePinned(request: Input<Catalogue['setPinned']>) {
    return mapErrors(() => this.#catalogue.setPinned(request));
  }

  reorderWorkspace(request: Input<Catalogue['reorder']>) {
    return mapErrors(() => this.#catalogue.reorder(request));
  }

  /**
   * The services go along whole, because resolving a folder for a chat takes more than the
   * catalogue that the neighbouring methods call.
   */
  resolveWorkspace(request: WorkspaceResolution) {
    return resolveWorkspace(this.#services, request);
  }

  searchWorkspaceReferences(request: Input<Search['search']>) {
    return mapErrors(() => this.#references.search(request));
  }

  resolveWorkspaceReference(request: Input<Search['resolve']>) {
    return mapErrors(() => this.#references.resolve(request));
  }

  getPromptSnapshot(request: Input<Snapshots['get']>) {
    return mapErrors(() => this.#snapshots.get(request));
  }

  /**
   * The snapshot names just its chat, so the organization comes from the chat's binding. Without a
   * binding nothing is saved and the call fails with `not_found`.
   */
  async savePromptSnapshot({ snapshot }: { readonly snapshot: HarnessPromptSnapshot }): Promise<void> {
    const binding = await readBinding(this.#services, snapshot.sessionId);
    if (binding === null) throw refusal('not_found');
    // Opened before the save, so a member who signs in meanwhile is not credited with the prompt.
    const { scope } = openAccess(this.#services, binding.organizationId);
    await mapErrors(() => this.#snapshots.save(snapshot));
    // Reached only after a successful save. The last argument is true for a chat without a parent
    // and false for one that has a parent.
    this.#services.achievements.acceptedPrompt(scope, snapshot, binding.parentSessionId === null);
  }

  /**
   * Does not look up the binding, unlike saving: the request already names the organization.
   */
  deletePromptSnapshotsForSession(request: InOrganization & InChat): Promise<void> {
    return mapErrors(() => this.#snapshots.deleteSession(request));
  }

  loadSessionUiState(request: Input<UiState['load']>) {
    return mapErrors(() => this.#uiState.load(request));
  }

  saveSessionUiState(request: Input<UiState['save']>) {
    return mapErrors(() => this.#uiState.save(request));
  }

  observeQueuePause(listener: (change: QueuePauseChange) => void): () => void {
    return this.#uiState.queuePauses.add(listener);
  }

  resolveInputAttachment(request: InputResolution) {
    return resolveInputAttachment(this.#services, request);
  }

  /**
   * Being `async`, it turns an error thrown by `openAccess` into a rejected promise, like the
   * failures of the lookup itself.
   */
  async resolveOutputAttachment(file: NamedFile) {
    // Called for its check alone; the result is not needed, since the file carries its
    // organization.
    openAccess(this.#services, file.organizationId);
    return mapErrors(() => this.#services.resources.resolveOutputAttachment(file));
  }

  /**
   * This and the three methods below take their request types from the chat actions of the same
   * names, so a changed action shows up here as a type error.
   */
  resolveTaskFile(request: RequestOf<'resolve-task-file'>) {
    return resolveTaskFile(this.#services, request);
  }

  resolveProjectFile(request: RequestOf<'resolve-project-file'>) {
    return resolveProjectFile(this.#services, request);
  }

  resolveSessionFile(request: RequestOf<'resolve-file'>) {
    return resolveSessionFile(this.#services, request);
  }

  resolveMarkdownImage(request: RequestOf<'resolve-markdown-image'>) {
    return resolveMarkdownImage(this.#services, request);
  }
}
