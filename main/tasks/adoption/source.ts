/*
 * Collects what a new task takes over from a chat: instructions from the member's first message,
 * the folder, and the model if it is still offered. Messages and folders are read page by page
 * through `run.ask`, which checks before and after the call that the operation still holds.
 * `memberPrompt` also serves the adoption of a chat, which needs the newest message instead.
 */
import { z } from 'zod';
import { MAX_CHAT_TASK_INSTRUCTIONS, type ChatTaskSource } from '../../contracts/chat/chat-task.ts';
import { HarnessMessageSchema, type HarnessMessage } from '../../contracts/harness/messages.ts';
import { HarnessPromptSnapshotSchema } from '../../contracts/harness/prompts.ts';
import { HarnessWorkspaceSchema } from '../../contracts/harness/workspaces.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { isLastingChatRefusal, unavailable, unavailableForNow } from '../access/errors.ts';
import type { TaskRunContext } from '../access/run-context.ts';

/**
 * Bounds both searches below: at most 20,000 messages of a chat, and 10,000 folders for each
 * lifecycle.
 */
const MAX_PAGES = 100;
const MESSAGE_PAGE_SIZE = 200;
const WORKSPACE_PAGE_SIZE = 100;

const MessagesSchema = z.array(HarnessMessageSchema);
const WorkspacesSchema = z.array(HarnessWorkspaceSchema);

/** What the task that is made of this chat takes from it. */
export async function prepareChatTask(
  run: TaskRunContext,
  sessionId: string,
  modelId: string | null,
): Promise<ChatTaskSource> {
  const { bindings, catalog } = run.state.options;
  const { scope } = run.access;
  const chat = await bindings.get(sessionId);
  if (chat?.organizationId !== scope.organizationId || chat.hasMessages === false) {
    throw new ProductBoundaryError('forbidden', 'Chat access is unavailable.');
  }
  const instructions = await instructionsOf(run, await memberPrompt(run, sessionId, 'first'));
  const workspace = chat.workspaceHandleId === null ? null : await findWorkspace(run, chat.workspaceHandleId);
  // Without the catalogue the task runs on the default model.
  const offered = await run.briefly((signal) => catalog.loadCatalog(scope, signal)).catch(() => null);
  // The catch above also swallows a failed check inside `briefly`, such as a changed account. This
  // one raises it again.
  run.check();
  return {
    instructions,
    workspace,
    modelId: offered?.models.some(({ id }) => id === modelId) ? modelId : null,
  };
}

/** The oldest or the newest message of the member in a chat. */
export async function memberPrompt(
  run: TaskRunContext,
  sessionId: string,
  which: 'first' | 'latest',
): Promise<HarnessMessage> {
  let found: HarnessMessage | undefined;
  let beforeMessageId: string | null = null;
  for (let pages = 0; pages < MAX_PAGES; pages += 1) {
    const page = MessagesSchema.parse(
      await run.ask('messages.list', { sessionId, beforeMessageId, limit: MESSAGE_PAGE_SIZE }),
    );
    if (page.some((message) => message.sessionId !== sessionId))
      throw new Error('Invalid chat message destination');
    // Oldest first, with the id deciding between equal times. Both the choice of the prompt and
    // the cursor `page[0]` rely on this order.
    page.sort(
      (left, right) =>
        compareCodeUnits(left.createdAt, right.createdAt) || compareCodeUnits(left.id, right.id),
    );
    const prompts = page.filter(({ role, summary }) => role === 'user' && !summary);
    // Pages lead back in time, so the first prompt of an older page replaces the one found before,
    // and a page without prompts keeps it. For 450 messages, 'first' reads 200, 200 and 50 and
    // returns after the short page. 'latest' returns from the first page that holds a prompt.
    found = prompts.at(which === 'first' ? 0 : -1) ?? found;
    const isLastPage = page.length < MESSAGE_PAGE_SIZE;
    if (found && (isLastPage || which === 'latest')) return found;
    if (isLastPage)
      throw new ProductBoundaryError('conflict', 'Send a message before adding this chat to a task.');
    beforeMessageId = page[0]?.id ?? null;
  }
  throw unavailableForNow('The first chat message could not be loaded.');
}

async function instructionsOf(run: TaskRunContext, prompt: HarnessMessage): Promise<string> {
  const text = (await typedText(run, prompt)) ?? shownText(prompt);
  // The length is taken before any trimming, so surrounding white space counts towards the limit.
  if (text.length > MAX_CHAT_TASK_INSTRUCTIONS) {
    const limit = `maximum ${MAX_CHAT_TASK_INSTRUCTIONS} characters`;
    throw new ProductBoundaryError(
      'conflict',
      `The first chat message is too long to use as task instructions (${limit}).`,
    );
  }
  return text.trim() === '' ? 'Continue the work in the linked chat' : text;
}

/** Undefined when this device kept no copy of what the member typed. */
async function typedText(
  run: TaskRunContext,
  { sessionId, id: messageId }: HarnessMessage,
): Promise<string | undefined> {
  const saved = await run.ask('messages.restore', { sessionId, messageId }).catch((error: unknown) => {
    // With a lasting refusal the caller falls back to the shown text. Other failures are thrown,
    // so that a brief outage does not put the shown text in place of what was typed.
    if (isLastingChatRefusal(error)) return null;
    throw error;
  });
  if (saved === null) return undefined;
  const snapshot = HarnessPromptSnapshotSchema.parse(saved);
  if (snapshot.sessionId !== sessionId || snapshot.messageId !== messageId)
    throw new Error('Invalid chat prompt destination');
  return snapshot.text;
}

function shownText({ parts }: HarnessMessage): string {
  return parts
    .flatMap((part) => (part.kind === 'text' && !part.synthetic && !part.ignored ? [part.text] : []))
    .join('\n');
}

async function findWorkspace(run: TaskRunContext, id: string): Promise<ChatTaskSource['workspace']> {
  const { organizationId, accountId } = run.access.scope;
  for (const lifecycle of ['active', 'closed']) {
    let beforeWorkspaceId: string | undefined;
    for (let pages = 0; pages < MAX_PAGES; pages += 1) {
      const request = {
        organizationId,
        lifecycle,
        beforeWorkspaceId: beforeWorkspaceId ?? null,
        query: '',
        limit: WORKSPACE_PAGE_SIZE,
      };
      const page = WorkspacesSchema.parse(await run.ask('workspaces.list', request));
      const found = page.find((folder) => folder.id === id && folder.organizationId === organizationId);
      if (found)
        return { id, label: found.displayName, owner_id: accountId, device_id: run.journal.deviceId };
      // Only a full page has an entry at index 99. With 57 folders the cursor is undefined and the
      // search moves on to the closed ones, while exactly 100 cost one more request.
      beforeWorkspaceId = page[WORKSPACE_PAGE_SIZE - 1]?.id;
      if (beforeWorkspaceId === undefined) break;
    }
  }
  throw unavailable('The chat workspace is unavailable.');
}
