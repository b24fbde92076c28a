/*
 * Posts messages into chats on the member's behalf, either from another chat or to wake the chat
 * of a workflow item. Both services find their target through the project bindings and share one
 * `send`, which `postInto` creates. Before sending, it reads the recent messages and the resolved
 * catalogue to choose a model, then queues the text through the relay. The relay comes as a
 * function, because the harness is built after these services.
 */
import { z } from 'zod';
import { ChatMessageDelivery, ItemChatWake, type ChatPost } from '../chat/messages.ts';
import { CapabilityFailure } from '../contracts/agents/failures.ts';
import { isItemChat } from '../contracts/chat/item-chat.ts';
import type { HarnessSessionBinding } from '../contracts/harness/bindings.ts';
import { HarnessMessageSchema } from '../contracts/harness/messages.ts';
import { TaskIdSchema } from '../contracts/values/identifiers.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import type { HarnessRelay } from '../ipc/harness-services.ts';
import { systemClock } from '../support/clock.ts';
import { deadlineSignal } from '../support/deadline.ts';
import type { ProjectServices } from './projects.ts';
import { relayValue, textPrompt } from './relay-value.ts';

/**
 * Also the reach of the searches below: an answer further back than this is not found, neither for
 * its model nor for its text.
 */
const RECENT_MESSAGES = 20;
const CATALOG_TIMEOUT_MS = 30_000;

interface PostNeeds {
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly projects: ProjectServices;
  readonly relay: () => HarnessRelay;
}

/**
 * The relay's value is untyped, so the schema checks it; one malformed message makes the whole
 * call fail. Callers search with `findLast` and so rely on the newest message standing at the end.
 */
export async function recentMessages(relay: HarnessRelay, sessionId: string, limit = RECENT_MESSAGES) {
  const page = { schemaVersion: 1, sessionId, beforeMessageId: null, limit };
  return z.array(HarnessMessageSchema).parse(await relayValue(relay, 'messages.list', page));
}

/** The services that write into a chat in place of the member. */
export function createChatPosts(needs: PostNeeds) {
  const { bindings, chats, projectChats } = needs.projects;
  const send = postInto(needs);
  // Asks for a single chat that fits the filter and passes `keep`. Chats whose creation is still
  // pending are skipped, since they are not ready to be written to. Null means that none was
  // found.
  const newestChat = async (
    filter: Parameters<typeof bindings.listTopLevel>[0],
    keep: (chat: HarnessSessionBinding) => boolean = () => true,
  ) => (await bindings.listTopLevel(filter, 1, (chat) => !chat.creationPending && keep(chat)))[0] ?? null;
  return {
    delivery: new ChatMessageDelivery({
      binding: chats.chatBinding,
      // An id that is not a valid task id gives null, just like a task without a chat; `safeParse`
      // keeps it from throwing.
      async taskChat({ organizationId }, id) {
        const taskId = TaskIdSchema.safeParse(id).data;
        return taskId ? newestChat({ organizationId, scope: 'task', taskId }) : null;
      },
      projectId: (chat) => projectChats.effectiveProjectId(chat),
      now: systemClock,
      send,
    }),
    itemChatWake: new ItemChatWake({
      // A null `projectId` is left out of the filter instead of being searched for as a value. Run
      // ids are compared without regard to case, so 'AB12' finds 'ab12'.
      itemChat: ({ organizationId }, runId, projectId) =>
        newestChat(
          { organizationId, ...(projectId !== null && { projectId }) },
          (chat) => isItemChat(chat) && chat.workflowRunId.toLowerCase() === runId.toLowerCase(),
        ),
      // Takes the last assistant message that is not a summary. Without one, `parts` falls back to
      // an empty list, the joined text is empty, and the result is null.
      async lastReply(_scope, sessionId) {
        const messages = await recentMessages(needs.relay(), sessionId);
        const { parts = [] } =
          messages.findLast(({ role, summary }) => role === 'assistant' && !summary) ?? {};
        // Skips synthetic text and other kinds of part. The text parts 'Done' and 'See the table'
        // with a tool part between them become two lines.
        const texts = parts.flatMap((part) => (part.kind === 'text' && !part.synthetic ? [part.text] : []));
        return texts.join('\n').trim() || null;
      },
      send,
    }),
  };
}

/** The chat goes on with the model of its last answer, as long as the member may use it. */
function postInto({ catalog, relay }: PostNeeds): ChatPost {
  return async (scope, { sessionId }, message) => {
    const [messages, { effectiveConfiguration, models, planModels }] = await Promise.all([
      recentMessages(relay(), sessionId),
      catalog.loadResolvedCatalog(scope, deadlineSignal(CATALOG_TIMEOUT_MS)),
    ]);
    // Passes over answers without a model: after answers from 'a' and then null, the result is
    // 'a'.
    const lastModelId = messages.findLast(
      ({ role, modelId }) => role === 'assistant' && modelId !== null,
    )?.modelId;
    // The last model counts if it is among the chat models or the plan models. If it has been
    // withdrawn, the configured selection follows, then the default. With last model 'b' and a
    // catalogue holding just 'a', the configuration decides.
    const selectedModelId =
      [...models, ...planModels].find(({ id }) => id === lastModelId)?.id ??
      effectiveConfiguration.selectedModelId ??
      effectiveConfiguration.modelDefaults.defaultModelId;
    // Fails before anything is sent, so a chat without a usable model receives no half-prepared
    // message.
    if (!selectedModelId) throw new CapabilityFailure('chat_message_target_unavailable');
    // `delivery` and the model come after `...message` and cannot be overridden by it. 'queue' is
    // what the relay is told about a chat that may be busy.
    await relayValue(
      relay(),
      'messages.send',
      textPrompt({ sessionId, ...message, delivery: 'queue', selectedModelId }),
    );
  };
}
