// Every chat is a session of the engine, which keeps its title, lineage and folder. Only the conversation of a plan chat
// lives with the plan transport.
import { OpenCodeHarnessError } from '../contracts/harness/failures.ts';
import { isPlanProviderKey } from '../contracts/plans/providers.ts';
import type { OpenCodeTransport, TransportPrompt } from '../harness/engine-transport.ts';
import { mergeEvents } from './transport/merged-events.ts';
import type { ConversationOperations, PlanTransport } from './transport/transport.ts';

/**
 * Required makes the optional methods mandatory too, so the object returned below must route each
 * of them to compile.
 */
type Transport = Required<OpenCodeTransport>;

export function createPlanRoutingTransport(engine: Transport, plan: PlanTransport): Transport {
  // Done before any prompt can be routed, because sendPrompt relies on the titles when a chat
  // sends its first plan prompt.
  plan.titles.setEngine(engine);

  // Ownership is asked anew on each call instead of being remembered, so a chat that changes sides
  // is routed rightly from its next call on.
  const side = async (sessionId: string): Promise<ConversationOperations> =>
    (await plan.owns(sessionId)) ? plan : engine;
  const publish = async (sessionId: string) => plan.publishSession(await engine.readSession(sessionId));

  async function sendPrompt(prompt: TransportPrompt) {
    const { sessionId, model, text } = prompt;
    const isOwned = await plan.owns(sessionId);
    // A model outside the plans is fine for a chat that the plan does not own. An owned chat is
    // refused instead, since its conversation is not with the engine.
    if (!isPlanProviderKey(model.providerId)) {
      if (!isOwned) return engine.sendPrompt(prompt);
      // The window falls back to another model when the plan's are gone from its list.
      throw new OpenCodeHarnessError(
        (await plan.checkAvailable(sessionId)) ? 'engine_locked' : 'plan_unavailable',
      );
    }
    // A chat that already holds engine messages cannot move to a plan. One message is enough to
    // tell, so no more is fetched.
    if (!isOwned && (await engine.listMessages({ sessionId, limit: 1, beforeMessageId: null })).length > 0) {
      throw new OpenCodeHarnessError('engine_locked');
    }
    // Asked before the prompt goes out, so that it tells of the state that the prompt found.
    const wasRewound = isOwned && (await plan.revertedMessageId(sessionId)) !== null;
    const admitted = plan.sendPrompt(prompt);
    // The titles get the pending promise, not its result, so they learn of the prompt before it is
    // admitted. This happens only for a chat that the plan did not own yet.
    if (!isOwned) plan.titles.expect(sessionId, text, admitted);
    const message = await admitted;
    // Not awaited, and a failure is dropped: the message is already admitted, and its sender must
    // not be told otherwise.
    if (wasRewound) publish(sessionId).catch(() => undefined);
    return message;
  }

  /** The engine deletes a chat's subagent chats along with it, and their records must not stay behind. */
  async function* engineEvents(signal: AbortSignal) {
    for await (const event of engine.events(signal)) {
      // The deletion is not awaited, so the event is passed on without delay. As this is a
      // generator, the clean-up runs only while the events are being read.
      if (event.type === 'session.deleted') plan.deleteChat(event.sessionId).catch(() => undefined);
      yield event;
    }
  }

  return {
    health: () => engine.health(),
    createSession: (input) => engine.createSession(input),
    replyToApproval: (input) => engine.replyToApproval(input),
    listRecoverableSessions: (cursor, signal) => engine.listRecoverableSessions(cursor, signal),

    // The harness mirrors each of these answers, rewind point included.
    readSession: async (sessionId) => plan.patchSession(await engine.readSession(sessionId)),
    renameSession: async (input) => plan.patchSession(await engine.renameSession(input)),
    setSessionLifecycle: async (input) => plan.patchSession(await engine.setSessionLifecycle(input)),

    sessionState: async (sessionId) => (await side(sessionId)).sessionState(sessionId),
    modelUsageFacts: async (input) => (await side(input.sessionId)).modelUsageFacts(input),
    compactSession: async (input) => (await side(input.sessionId)).compactSession(input),
    listMessages: async (input) => (await side(input.sessionId)).listMessages(input),
    getMessage: async (input) => (await side(input.sessionId)).getMessage(input),
    interrupt: async (input) => (await side(input.sessionId)).interrupt(input),
    getTodos: async (input) => (await side(input.sessionId)).getTodos(input),
    listQuestions: async (input) => (await side(input.sessionId)).listQuestions(input),
    replyToQuestion: async (input) => (await side(input.sessionId)).replyToQuestion(input),
    rejectQuestion: async (input) => (await side(input.sessionId)).rejectQuestion(input),

    sendPrompt,
    modelOptions: async () => [...(await engine.modelOptions()), ...plan.modelOptions()],
    events: (signal) => mergeEvents(engineEvents, plan, signal),

    async listPendingApprovals(sessionId) {
      return (await plan.owns(sessionId)) ? [] : engine.listPendingApprovals(sessionId);
    },
    async deleteSession(input) {
      // Whether it has a record or not: one that cannot be read must not keep its chat from being deleted.
      await plan.deleteChat(input.sessionId);
      // The engine's session goes last: when deleteChat rejects, the session is still there and
      // the deletion can be asked for again.
      await engine.deleteSession(input);
    },
    async forkSession(input) {
      if (!(await plan.owns(input.sessionId))) return engine.forkSession(input);
      // The engine copies the session without a cut point, because the message to cut at belongs
      // to the plan's conversation. It goes to plan.fork below.
      const session = await engine.forkSession({ ...input, messageId: null });
      try {
        await plan.fork(input.sessionId, session.id, input.messageId);
      } catch (error) {
        // Takes back the new session, which would otherwise stay behind without a conversation. A
        // failure here is swallowed so that the caller gets the first error.
        await engine.deleteSession({ sessionId: session.id }).catch(() => undefined);
        throw error;
      }
      return session;
    },
    async revertSession(input) {
      if (!(await plan.owns(input.sessionId))) return engine.revertSession(input);
      await plan.revert(input.sessionId, input.messageId);
      // Published after the change, so that the session sent out and returned carries the new
      // rewind point.
      return publish(input.sessionId);
    },
    async unrevertSession(input) {
      if (!(await plan.owns(input.sessionId))) return engine.unrevertSession(input);
      await plan.unrevert(input.sessionId);
      return publish(input.sessionId);
    },
  };
}
