/*
 * Routes the requests of the Learning center to conversations kept by id, and engine events to the
 * conversation whose session they name. Each request is checked against the active organization
 * before a conversation is looked up. Asking opens a conversation when needed, stopping returns
 * its current snapshot, and the remaining kind removes and closes it. Changes reach subscribers
 * through one shared listener set, whichever conversation they come from.
 */
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import {
  LearningGuideError,
  type LearningGuideRequest,
  type LearningGuideSnapshot,
} from '../../contracts/ipc/learning-guide.ts';
import { ListenerSet, type Listener, type Source } from '../../contracts/values/listeners.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import { harnessEventSessionId } from '../../harness-state/relay.ts';
import { permittedModel } from '../models/one-shot.ts';
import { GuideConversation, type ConversationPorts } from './conversation.ts';

export interface LearningGuidePorts extends ConversationPorts {
  /** Null while nobody is signed in. */
  readonly activeOrganizationId: () => string | null;
  /** The events of the runtime's own chats. */
  readonly subscribe: Source<HarnessEvent>;
}

/**
 * Resolves the configured default model and throws 'unavailable' when it is not permitted, instead
 * of choosing another one.
 */
export function learningGuideModelId(catalog: ResolvedHarnessCatalog): string {
  const model = permittedModel(catalog, catalog.effectiveConfiguration.modelDefaults.defaultModelId);
  if (!model) throw new LearningGuideError('unavailable');
  return model.id;
}

/** Holds the open conversations, in memory only, and publishes each one whole whenever it changes. */
export class LearningGuide {
  readonly #ports: LearningGuidePorts;
  readonly #conversations = new Map<string, GuideConversation>();
  readonly #listeners = new ListenerSet<LearningGuideSnapshot>();
  #unsubscribe: (() => void) | null = null;

  constructor(ports: LearningGuidePorts) {
    this.#ports = ports;
  }

  subscribe(listener: Listener<LearningGuideSnapshot>): () => void {
    return this.#listeners.add(listener);
  }

  async handle(request: LearningGuideRequest): Promise<LearningGuideSnapshot | null> {
    const { organizationId, conversationId } = request;
    if (organizationId !== this.#ports.activeOrganizationId()) throw new LearningGuideError('not_found');
    if (request.kind === 'ask') {
      const conversation = this.#conversations.get(conversationId) ?? this.#open(request);
      // A conversation id already held by another organization is refused as not found, so its
      // content is never returned across organizations.
      if (conversation.organizationId !== organizationId) throw new LearningGuideError('not_found');
      await conversation.ask(request.text, request.topicTitle);
      return conversation.snapshot;
    }
    const conversation = this.#conversations.get(conversationId);
    // Also true for an unknown id, so stopping or closing a conversation that is not there quietly
    // gives null.
    if (conversation?.organizationId !== organizationId) return null;
    if (request.kind === 'stop') {
      await conversation.stop();
      return conversation.snapshot;
    }
    // Removed before the wait, so that events no longer reach it and a new question under the same
    // id opens a fresh conversation.
    this.#conversations.delete(conversationId);
    await conversation.close();
    return null;
  }

  async closeAll(): Promise<void> {
    // Copied first, because clearing the map would leave nothing to close.
    const open = [...this.#conversations.values()];
    this.#conversations.clear();
    await Promise.all(open.map((conversation) => conversation.close()));
  }

  /**
   * Only detaches the event source and the listeners. The engine sessions are deleted by closeAll,
   * which has to be called separately.
   */
  dispose(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = null;
    this.#listeners.clear();
  }

  #open(request: LearningGuideRequest): GuideConversation {
    // The first conversation starts the one subscription that all later ones share.
    this.#unsubscribe ??= this.#ports.subscribe((event) => this.#observe(event));
    const conversation = new GuideConversation(request, this.#ports, (snapshot) =>
      this.#listeners.notify(snapshot),
    );
    this.#conversations.set(request.conversationId, conversation);
    return conversation;
  }

  #observe(event: HarnessEvent): void {
    const sessionId = harnessEventSessionId(event);
    for (const conversation of this.#conversations.values()) {
      if (conversation.sessionId === sessionId) conversation.observe(event);
    }
  }
}
