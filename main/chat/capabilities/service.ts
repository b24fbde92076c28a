/*
 * Owns the long-lived state behind chat capabilities and builds the call object that each request
 * runs with. The constructor creates the selections, prompt contexts and subagent journal; connect
 * must supply the ports before handle is used. handle merges the options, ports and shared state
 * with the request's scope, catalogue and signal, and passes that to answerChatRequest. The other
 * methods reach the same selections and bindings directly, without an engine request.
 */
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { AUTOMATIONS_CAPABILITY_ID, type ProductCapabilityId } from '../../contracts/agents/toolsets.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { ChatSubagentJournal } from '../subagent-work.ts';
import type { ChatCapabilityOptions } from './call.ts';
import { boundChat, topLevelChat } from './chats.ts';
import type { ChatCapabilityPorts, ChatRequest } from './ports.ts';
import { PromptContexts } from './prompt-context.ts';
import { answerChatRequest } from './requests/dispatch.ts';
import { ChatSelections } from './selections.ts';

/** Remembers what each chat has loaded, and answers most of the engine plugin's requests. */
export class DesktopChatCapabilities {
  /** Shared with the task executor, which takes over a chat's jobs when the chat becomes a task. */
  readonly subagentJournal: ChatSubagentJournal;
  readonly #options: ChatCapabilityOptions & { readonly now: Clock };
  readonly #selections: ChatSelections;
  readonly #promptContexts: PromptContexts;
  #ports: ChatCapabilityPorts | undefined;

  constructor(options: ChatCapabilityOptions) {
    const { localData, now = systemClock } = options;
    // Stores the clock that was resolved above, so later code can rely on `now` being set.
    this.#options = { ...options, now };
    this.#selections = new ChatSelections(localData, now);
    // The ports are passed as a function, since connect has not run yet when the constructor does.
    this.#promptContexts = new PromptContexts(localData, () => this.#connectedPorts(), now);
    this.subagentJournal = new ChatSubagentJournal(now);
  }

  /** Not an option: most services behind the ports are built after this one, because they need it in turn. */
  connect(ports: ChatCapabilityPorts): void {
    this.#ports = ports;
  }

  /** `authorizeExecution` fails when policy or preferences no longer allow a connector call. */
  async handle(
    scope: LocalDataScope,
    catalog: ResolvedHarnessCatalog,
    request: ChatRequest,
    signal: AbortSignal,
    authorizeExecution: () => Promise<void> = async () => undefined,
  ): Promise<unknown> {
    // An aborted request ends here, before the ports are even looked up.
    signal.throwIfAborted();
    // Built anew for each request. The options are spread first, so the values below win over an
    // option of the same name.
    const call = {
      ...this.#options,
      ports: this.#connectedPorts(),
      selections: this.#selections,
      promptContexts: this.#promptContexts,
      subagentJournal: this.subagentJournal,
      scope,
      catalog,
      sessionId: request.sessionId,
      signal,
    };
    return answerChatRequest(call, request, authorizeExecution);
  }

  select(
    scope: LocalDataScope,
    catalog: ResolvedHarnessCatalog,
    sessionId: string,
    connectors: readonly string[],
    skills: readonly string[],
  ): void {
    // Adds to what the chat has loaded; leaving an id out does not unload it.
    this.#selections.add(scope, catalog, sessionId, { connectors, skills });
  }

  loaded(scope: LocalDataScope, catalog: ResolvedHarnessCatalog, sessionId: string) {
    return this.#selections.read(scope, catalog, sessionId);
  }

  /** Gives a fork its parent's selections. */
  inherit(
    scope: LocalDataScope,
    catalog: ResolvedHarnessCatalog,
    parentSessionId: string,
    sessionId: string,
  ): void {
    this.#selections.copy(scope, catalog, parentSessionId, sessionId);
  }

  delete(scope: LocalDataScope, sessionId: string): void {
    this.#selections.delete(scope, sessionId);
    // Prompt contexts are kept apart from the selections, so deleting one does not clear the
    // other.
    this.#promptContexts.delete(scope, sessionId);
  }

  boundChat(scope: LocalDataScope, sessionId: string): Promise<HarnessSessionBinding> {
    return boundChat(this.#options, scope, sessionId);
  }

  async assertBoundSession(scope: LocalDataScope, sessionId: string): Promise<void> {
    await boundChat(this.#options, scope, sessionId);
  }

  async assertToolsetLoaded(
    scope: LocalDataScope,
    sessionId: string,
    toolset: ProductCapabilityId,
  ): Promise<void> {
    // Comes first, so a chat without a binding fails as such and not as one that lacks a toolset.
    await this.assertBoundSession(scope, sessionId);
    if (this.#selections.hasToolset(scope, sessionId, toolset)) return;
    throw new CapabilityFailure(
      toolset === AUTOMATIONS_CAPABILITY_ID ? 'automations_not_loaded' : 'capability_not_loaded',
    );
  }

  /** Whether the task behind a chat, or behind its top-level chat, keeps its retry settings private. */
  async retrySettingsPrivate(scope: LocalDataScope, sessionId: string): Promise<boolean> {
    const top = await topLevelChat(this.#options, scope, sessionId);
    // Without a task there are no retry settings to ask about, so the ports are not needed.
    if (top.taskId === null) return false;
    // Asks about the top-level chat, which for a subagent is not the session that was passed in.
    return this.#connectedPorts().taskRetryPrivacy(scope, top.sessionId);
  }

  #connectedPorts(): ChatCapabilityPorts {
    // Fails here with a clear message, so the code that uses the ports need not handle their
    // absence.
    if (!this.#ports) throw new Error('Chat capabilities were used before connect().');
    return this.#ports;
  }
}
