/*
 * Runs the Learning center's conversations as internal chats of the relay, in a general workspace
 * kept for the signed-in account. The guide asks for the open organization, creates a session in
 * it, and sends each message with a model chosen from a freshly loaded catalogue. A change of
 * member closes all conversations, and stop() ends the whole arrangement.
 */
import { randomUUID } from 'node:crypto';
import { LearningGuide, learningGuideModelId } from '../chat/guide.ts';
import { onMemberChange } from '../cloud/session.ts';
import { LEARNING_GUIDE_AGENT } from '../contracts/agents/engine-names.ts';
import { HarnessMessageSchema } from '../contracts/harness/messages.ts';
import { LearningGuideError } from '../contracts/ipc/learning-guide.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import type { ProductWindowHarnessRelay } from '../harness-state/relay.ts';
import { deadlineSignal } from '../support/deadline.ts';
import type { ApplicationContext } from './context.ts';
import { relayValue, textPrompt } from './relay-value.ts';

const CATALOG_TIMEOUT_MS = 30_000;

interface GuideNeeds {
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly relay: ProductWindowHarnessRelay;
}

/** The guide of the Learning center. Its conversations end with the member's sign-in. */
export function createLearningGuide({ cloud, files }: ApplicationContext, { catalog, relay }: GuideNeeds) {
  const { localData, session } = cloud;
  const guide = new LearningGuide({
    // Requires both an authenticated session and open local data, since either can be present
    // without the other during sign-in or sign-out.
    activeOrganizationId: () =>
      session.snapshot.phase === 'authenticated' ? (localData.access?.scope.organizationId ?? null) : null,
    async createSession(organizationId) {
      const scope = localData.access?.scope;
      // The member may have changed organization since the guide asked for the active one. A
      // missing scope fails the same comparison, so the code below can rely on scope being set.
      if (scope?.organizationId !== organizationId) throw new LearningGuideError('not_found');
      const generalWorkspace = { kind: 'learning', id: scope.accountId } as const;
      const { directory } = await files.resources.resolveGeneralWorkspace({ ...scope, generalWorkspace });
      return relay.createInternalSession({
        organizationId,
        projectId: null,
        title: 'Learning center',
        location: { directory, generalWorkspace },
      });
    },
    deleteSession: (organizationId, sessionId) => relay.deleteInternalSession(organizationId, sessionId),
    async send(sessionId, text) {
      const scope = localData.access?.scope;
      if (!scope) throw new LearningGuideError('unavailable');
      // The deadline covers the catalogue load alone, not the sending of the message that follows.
      const resolved = await catalog.loadResolvedCatalog(scope, deadlineSignal(CATALOG_TIMEOUT_MS));
      const message = await relayValue(
        relay,
        'messages.send',
        textPrompt({
          sessionId,
          text,
          selectedModelId: learningGuideModelId(resolved),
          selectedAgent: LEARNING_GUIDE_AGENT,
        }),
      );
      // The relay's reply is validated against the message schema before its id is handed out, as
      // cancel() later needs that id.
      return { messageId: HarnessMessageSchema.parse(message).id };
    },
    cancel: (sessionId, messageId) =>
      relayValue(relay, 'messages.cancel', { schemaVersion: 1, sessionId, messageId }),
    subscribe: (listener) => relay.subscribeInternal(listener),
    createId: randomUUID,
  });
  const stopFollowing = onMemberChange(session, () => void guide.closeAll());
  return {
    guide,
    // Unsubscribes first, so that a member change cannot call closeAll() on a guide that has been
    // disposed.
    stop(): void {
      stopFollowing();
      guide.dispose();
    },
  };
}
