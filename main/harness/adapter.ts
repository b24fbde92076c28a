/** The agent harness of one engine generation and one organization: the only way to its chats. */
import type { z } from 'zod';
import {
  capabilityFields,
  HarnessCapabilitiesSchema,
  isInternalHarnessSession,
} from '../contracts/harness/capabilities.ts';
import type { HarnessEvent } from '../contracts/harness/events.ts';
import { OpenCodeHarnessError, toOpenCodeHarnessError } from '../contracts/harness/failures.ts';
import { HARNESS_CONTRACT_VERSION } from '../contracts/harness/identifiers.ts';
import {
  HarnessWorkspaceReferenceSchema,
  SearchHarnessWorkspaceReferencesRequestSchema,
} from '../contracts/harness/references.ts';
import {
  HarnessWorkspaceSchema,
  ListHarnessWorkspacesRequestSchema,
  ReorderHarnessWorkspaceRequestSchema,
  SaveHarnessWorkspaceRequestSchema,
  SetHarnessWorkspaceLifecycleRequestSchema,
  SetHarnessWorkspacePinnedRequestSchema,
} from '../contracts/harness/workspaces.ts';
import {
  browserRunContext,
  listApprovals,
  observeToolApproval,
  requestToolApproval,
  respondToApproval,
} from './adapter/approval-operations.ts';
import { assembleContext } from './adapter/assemble.ts';
import {
  compactSession,
  forkSession,
  renameSession,
  revertSession,
  setSessionLifecycle,
  unrevertSession,
} from './adapter/chats/change.ts';
import { ChatCreation, type CreationIdentity, type InternalSessionRequest } from './adapter/chats/create.ts';
import { deleteSession } from './adapter/chats/delete.ts';
import { exportSession } from './adapter/chats/export.ts';
import { listSessions } from './adapter/chats/list.ts';
import { getContextUsage, getTodos, listMessages } from './adapter/chats/reads.ts';
import type { AdapterContext } from './adapter/context.ts';
import {
  observeLocalSearchProgress,
  observeSubagentChat,
  type SubagentChatObservation,
} from './adapter/events/progress.ts';
import { EventPump } from './adapter/events/pump.ts';
import { assertOrganization, assertVersions } from './adapter/guards.ts';
import { restorePrompt } from './adapter/prompts/restore.ts';
import { sendPrompt } from './adapter/prompts/send.ts';
import { cancelPrompt } from './adapter/prompts/stop.ts';
import { QuestionOperations } from './adapter/questions/operations.ts';
import type { OpenCodeHarnessAdapterOptions } from './ports.ts';

export { toSession } from './adapter/session-records.ts';

/**
 * The answer of both listing and reordering, which return workspaces in an array rather than a
 * single one.
 */
const WorkspacesSchema = HarnessWorkspaceSchema.array();

/** Every operation parses its request, and fails with an `OpenCodeHarnessError` unless it says otherwise. */
export class OpenCodeHarnessAdapter {
  /**
   * Shared by the pump, the creation, the questions and the operation functions, so they all see
   * the same bindings, turns and approvals.
   */
  readonly #context: AdapterContext;
  readonly #pump: EventPump;
  readonly #creation: ChatCreation;
  readonly #questions: QuestionOperations;

  constructor(options: OpenCodeHarnessAdapterOptions) {
    // The pump needs the context and the context needs the pump's lifetime. The closure breaks the
    // circle, but it must not be called before the next line has set the pump.
    this.#context = assembleContext(options, () => this.#pump.lifetime());
    this.#pump = new EventPump(this.#context);
    this.#creation = new ChatCreation(this.#context);
    this.#questions = new QuestionOperations(this.#context);
  }

  /** The engine's events are read while at least one listener is subscribed. */
  subscribe(listener: (event: HarnessEvent) => void): () => void {
    const { options, events, accounting, computerUse, toolApprovals } = this.#context;
    // Checked before the listener is added, so a mismatch leaves nothing subscribed.
    assertVersions(options);
    const remove = events.listeners.add(listener);
    // Runs for every new subscriber, not just the first, so starting has to be harmless while the
    // pump is already running.
    this.#pump.start();
    return () => {
      // The size before removal tells the last real unsubscribe from a repeated call. With two
      // listeners, 2 to 1 keeps the pump, 1 to 0 shuts it down, and calling again, 0 to 0, does
      // nothing.
      const before = events.listeners.size;
      remove();
      if (before === 0 || events.listeners.size > 0) return;
      accounting.suspend();
      computerUse.clear();
      // Unsubscribing is synchronous and cannot wait for this. The empty catch keeps a failure
      // from becoming an unhandled rejection.
      toolApprovals.clearAll().catch(() => undefined);
      this.#pump.stop();
    };
  }

  /**
   * An empty `modelOptions` has three possible meanings: the caller asked to leave it out, the
   * listing failed, or the engine offers none. Just the failure is reported.
   */
  async getCapabilities({ includeModelOptions = true }: { readonly includeModelOptions?: boolean } = {}) {
    const { options, transport, report } = this.#context;
    assertVersions(options);
    // A failing model listing must not make a reachable engine look unhealthy.
    const modelOptions = () =>
      transport.modelOptions().catch((error: unknown) => {
        report('modelOptions', error);
        return [];
      });
    return this.#run('getCapabilities', async () => {
      // Health comes first, so an unreachable engine fails the call before any models are asked
      // for.
      if (!(await transport.health())) throw new OpenCodeHarnessError('harness_unavailable');
      // Feature names are taken from the contract's schema and all set to true, so a feature added
      // there is announced here without another change.
      return HarnessCapabilitiesSchema.parse({
        schemaVersion: 1,
        contractVersion: HARNESS_CONTRACT_VERSION,
        modelOptions: includeModelOptions ? await modelOptions() : [],
        features: Object.fromEntries(
          Object.keys(capabilityFields.features.shape).map((name) => [name, true]),
        ),
      });
    });
  }

  /**
   * The workspace operations go to the injected store and not to the engine. `#forward` checks
   * both what goes in and what comes back.
   */
  listWorkspaces(input: unknown) {
    return this.#forward(
      'listWorkspaces',
      input,
      ListHarnessWorkspacesRequestSchema,
      WorkspacesSchema,
      (request) => this.#context.options.workspaceStore.list(request),
    );
  }

  saveWorkspace(input: unknown) {
    return this.#forward(
      'saveWorkspace',
      input,
      SaveHarnessWorkspaceRequestSchema,
      HarnessWorkspaceSchema,
      (request) => this.#context.options.workspaceStore.save(request),
    );
  }

  setWorkspaceLifecycle(input: unknown) {
    const schema = SetHarnessWorkspaceLifecycleRequestSchema;
    return this.#forward('setWorkspaceLifecycle', input, schema, HarnessWorkspaceSchema, (request) =>
      this.#context.options.workspaceStore.setLifecycle(request),
    );
  }

  setWorkspacePinned(input: unknown) {
    const schema = SetHarnessWorkspacePinnedRequestSchema;
    return this.#forward('setWorkspacePinned', input, schema, HarnessWorkspaceSchema, (request) =>
      this.#context.options.workspaceStore.setPinned(request),
    );
  }

  /**
   * Answers with an array, unlike the other changes to a workspace, which return the one they
   * changed.
   */
  reorderWorkspace(input: unknown) {
    const schema = ReorderHarnessWorkspaceRequestSchema;
    return this.#forward('reorderWorkspace', input, schema, WorkspacesSchema, (request) =>
      this.#context.options.workspaceStore.reorder(request),
    );
  }

  /**
   * Uses the separate references port, not the workspace store, but keeps to the same checks.
   */
  searchWorkspaceReferences(input: unknown) {
    const schema = SearchHarnessWorkspaceReferencesRequestSchema;
    const answer = HarnessWorkspaceReferenceSchema.array();
    return this.#forward('searchWorkspaceReferences', input, schema, answer, (request) =>
      this.#context.options.workspaceReferences.search(request),
    );
  }

  /**
   * This and the similar methods below hand the raw request on inside `#run`, so a request that
   * fails to parse is reported and translated like any other failure.
   */
  listSessions(request: unknown) {
    return this.#run('listSessions', () => listSessions(this.#context, request));
  }

  /**
   * The optional `identity` is a separate argument, so it cannot come in as part of the untyped
   * request.
   */
  createSession(request: unknown, identity?: CreationIdentity) {
    return this.#run('createSession', () => this.#creation.create(request, identity));
  }

  createInternalSession(request: InternalSessionRequest) {
    return this.#run('createInternalSession', () => this.#creation.createInternal(request));
  }

  /**
   * Answers from memory without asking the bindings, which lets it stay synchronous.
   */
  isInternalSession(sessionId: string): boolean {
    return this.#creation.internalSessions.has(sessionId);
  }

  /**
   * An ordinary chat is refused before anything is touched. An id without a binding is merely
   * forgotten, so repeating the call does no harm. If the deletion fails, the id stays in the set
   * and the chat still counts as internal.
   */
  async deleteInternalSession(sessionId: string): Promise<void> {
    const binding = await this.#context.bindings.find(sessionId);
    if (binding && !isInternalHarnessSession(binding)) throw new OpenCodeHarnessError('permission_denied');
    if (binding) await this.deleteSession({ schemaVersion: 1, sessionId });
    this.#creation.internalSessions.delete(sessionId);
  }

  renameSession(request: unknown) {
    return this.#run('renameSession', () => renameSession(this.#context, request));
  }

  setSessionLifecycle(request: unknown) {
    return this.#run('setSessionLifecycle', () => setSessionLifecycle(this.#context, request));
  }

  /**
   * Also used by `deleteInternalSession`, which adds its ownership check in front; this method
   * itself makes no such distinction.
   */
  deleteSession(request: unknown) {
    return this.#run('deleteSession', () => deleteSession(this.#context, request));
  }

  forkSession(request: unknown) {
    return this.#run('forkSession', () => forkSession(this.#context, request));
  }

  revertSession(request: unknown) {
    return this.#run('revertSession', () => revertSession(this.#context, request));
  }

  unrevertSession(request: unknown) {
    return this.#run('unrevertSession', () => unrevertSession(this.#context, request));
  }

  exportSession(request: unknown) {
    return this.#run('exportSession', () => exportSession(this.#context, request));
  }

  compactSession(request: unknown) {
    return this.#run('compactSession', () => compactSession(this.#context, request));
  }

  listMessages(request: unknown) {
    return this.#run('listMessages', () => listMessages(this.#context, request));
  }

  restorePrompt(request: unknown) {
    return this.#run('restorePrompt', () => restorePrompt(this.#context, request));
  }

  /**
   * Bypasses `#run`, as `cancelPrompt` does: nothing is reported or translated at this level, and
   * a failure leaves just as the called function threw it.
   */
  sendPrompt(request: unknown) {
    return sendPrompt(this.#context, request);
  }

  cancelPrompt(request: unknown) {
    return cancelPrompt(this.#context, request);
  }

  getContextUsage(request: unknown) {
    return this.#run('getContextUsage', () => getContextUsage(this.#context, request));
  }

  getTodos(request: unknown) {
    return this.#run('getTodos', () => getTodos(this.#context, request));
  }

  /**
   * Listing, answering and rejecting go through the one `QuestionOperations` made in the
   * constructor, so they work on the same instance.
   */
  listQuestions(request: unknown) {
    return this.#run('listQuestions', () => this.#questions.list(request));
  }

  respondToQuestion(request: unknown) {
    return this.#run('respondToQuestion', () => this.#questions.respond(request));
  }

  rejectQuestion(request: unknown) {
    return this.#run('rejectQuestion', () => this.#questions.reject(request));
  }

  /**
   * Wrapped in `#run`, unlike the other approval operations further down, so here the caller gets
   * a translated error.
   */
  respondToApproval(request: unknown) {
    return this.#run('respondToApproval', () => respondToApproval(this.#context, request));
  }

  /** Ends every chat's session-wide choices; open cards stay answerable. */
  forgetRememberedApprovals(): void {
    // Choices are remembered in two places, for tools and for computer use. Clearing just one
    // would leave the other's grants in force.
    this.#context.toolApprovals.forgetGrants();
    this.#context.computerUse.forgetSessions();
  }

  // The operations below pass their failures on unchanged.

  listApprovals(request: unknown) {
    return listApprovals(this.#context, request);
  }

  /**
   * The signal belongs to the waiting tool call; aborting it is how a caller gives up on a card
   * that nobody has answered.
   */
  requestToolApproval(request: unknown, signal: AbortSignal) {
    return requestToolApproval(this.#context, request, signal);
  }

  /** `observer` ends with the one HTTP request, `owner` with the relay. */
  observeToolApproval(request: unknown, observer: AbortSignal, owner: AbortSignal) {
    return observeToolApproval(this.#context, request, observer, owner);
  }

  browserRunContext(sessionId: string, signal: AbortSignal) {
    return browserRunContext(this.#context, sessionId, signal);
  }

  observeLocalSearchProgress(observation: unknown, signal: AbortSignal) {
    return observeLocalSearchProgress(this.#context, observation, signal);
  }

  observeSubagentChat(observation: SubagentChatObservation, signal: AbortSignal) {
    return observeSubagentChat(this.#context, observation, signal);
  }

  /**
   * The path of each workspace operation: parse the request, check its organization, call the
   * port, parse the answer. The bound on `Request` guarantees the field that the organization
   * check reads.
   */
  #forward<Request extends { readonly organizationId: string }, Answer>(
    operation: string,
    input: unknown,
    requestSchema: z.ZodType<Request>,
    answerSchema: z.ZodType<Answer>,
    call: (request: Request) => Promise<unknown>,
  ): Promise<Answer> {
    // Parsing happens inside the callback, so bad input gives a rejected promise with a translated
    // error instead of a synchronous throw.
    return this.#run(operation, async () => {
      const request = requestSchema.parse(input);
      // Stands between parsing and the call: it needs the parsed field, and a mismatch must be
      // caught before the port sees the request.
      assertOrganization(this.#context.options, request);
      // The port's result is typed as unknown, and parsing is what gives it its type. A malformed
      // answer therefore fails here and not in the caller.
      return answerSchema.parse(await call(request));
    });
  }

  /** The cause goes to the failure observer; the caller gets a fixed text and an id that finds it there. */
  async #run<Value>(operation: string, work: () => Promise<Value>): Promise<Value> {
    try {
      // The `await` is needed: returning the bare promise would leave the `try` block before it
      // settles, and a rejection would miss the catch below.
      return await work();
    } catch (error) {
      // Reported before the translation, so that the observer receives the original error with its
      // details.
      this.#context.report(operation, error);
      throw toOpenCodeHarnessError(error);
    }
  }
}
