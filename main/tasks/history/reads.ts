import { z } from 'zod';
import { HarnessMessageSchema, type HarnessMessage } from '../../contracts/harness/messages.ts';
import { HarnessSessionSchema, type HarnessSession } from '../../contracts/harness/sessions.ts';
import { TaskAgentRecoveryPending } from '../access/errors.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { hasPendingChildren } from '../journal/child-work.ts';
import { journalKey, runPromptId, type TaskAgentDispatch } from '../journal/record.ts';
import { PAGE_BUDGET, SESSION_LIMIT, TaskAgentRecoveryScan } from './scan.ts';

const ChatsSchema = z.array(HarnessSessionSchema);
const MessagesSchema = z.array(HarnessMessageSchema);

export function isAtRest({ state }: HarnessSession): boolean {
  return state === 'idle' || state === 'failed';
}

export function isWorking({ state }: HarnessSession): boolean {
  return state === 'running' || state === 'retrying';
}

export function awaitedInput({ state }: HarnessSession): 'permission' | 'question' | null {
  return state === 'awaiting_approval' ? 'permission' : state === 'awaiting_question' ? 'question' : null;
}

function scanOf({ state, access }: TaskRunContext, record: TaskAgentDispatch): TaskAgentRecoveryScan {
  const { launchId, sessionId } = record;
  const key = journalKey(record);
  const { generation } = state.options.runtime;
  const identity = JSON.stringify([access.scope, launchId, sessionId, runPromptId(record), generation]);
  const known = state.recoveryScans.get(key);
  if (known?.identity === identity) return known.scan;
  const scan = new TaskAgentRecoveryScan();
  state.recoveryScans.set(key, { identity, scan });
  return scan;
}

async function listTaskChats(run: TaskRunContext, taskId: string, page: object): Promise<HarnessSession[]> {
  const { organizationId } = run.access.scope;
  const filter = { organizationId, scope: 'task', taskId, workspaceHandleId: null, query: '', ...page };
  const chats = ChatsSchema.parse(await run.ask('sessions.list', filter));
  if (chats.some((chat) => chat.organizationId !== organizationId || chat.taskId !== taskId)) {
    throw new Error('Invalid task session destination');
  }
  return chats;
}

/** The run's chat, or null when the engine does not have it. */
export async function readChat(
  run: TaskRunContext,
  record: TaskAgentDispatch,
): Promise<HarnessSession | null> {
  run.check();
  const { sessionId, taskId } = record;
  if (sessionId === null) return null;
  const scan = scanOf(run, record);
  const known = run.recovery?.sessions.get(scan);
  if (known !== undefined) return known;
  const listed = await scan.session(sessionId, (lifecycle, beforeSessionId, limit) =>
    listTaskChats(run, taskId, { lifecycle, beforeSessionId, limit, verifyNativeSessionId: sessionId }),
  );
  if (listed?.parentSessionId && (!record.adoptedChat || listed.isSubagent)) {
    throw new Error('Invalid task session destination');
  }
  if (listed && listed.nativePresence === undefined) throw new TaskAgentRecoveryPending();
  const chat = listed?.nativePresence === 'present' ? listed : null;
  run.recovery?.sessions.set(scan, chat);
  return chat;
}

/** Reads the chat, and tells the cloud when this device sees the run at work. */
export async function observeChat(
  run: TaskRunContext,
  record: TaskAgentDispatch,
): Promise<HarnessSession | null> {
  const isKnown = run.recovery?.sessions.has(scanOf(run, record));
  const chat = await readChat(run, record);
  if (!chat || isKnown || record.revoked) return chat;
  if (!isAtRest(chat) || hasPendingChildren(run.journal.current(record) ?? record)) {
    await run.cloud((cloud, signal) => cloud.observeTaskRun(run.identity(record), signal));
  }
  return chat;
}

/** The chat's messages back to the run's prompt, oldest first. */
export async function readMessages(
  run: TaskRunContext,
  record: TaskAgentDispatch,
): Promise<readonly HarnessMessage[]> {
  run.check();
  const { sessionId } = record;
  const scan = scanOf(run, record);
  const messages =
    run.recovery?.messages.get(scan) ??
    (await scan.messages(runPromptId(record), async (beforeMessageId, limit) => {
      const page = MessagesSchema.parse(
        await run.ask('messages.list', { sessionId, beforeMessageId, limit }),
      );
      if (page.some((message) => message.sessionId !== sessionId))
        throw new Error('Invalid task message destination');
      return page;
    }));
  run.recovery?.messages.set(scan, messages);
  return messages;
}

export async function cancelPrompt(run: TaskRunContext, record: TaskAgentDispatch): Promise<void> {
  await run.ask('messages.cancel', { sessionId: record.sessionId, messageId: runPromptId(record) });
}

/** For a turn that will be continued: what its subagents do in the background goes on. */
export async function suspendPrompt(
  run: TaskRunContext,
  record: TaskAgentDispatch,
  messageId: string,
): Promise<void> {
  await run.ask('messages.cancel', { sessionId: record.sessionId, messageId, keepsSubagents: true });
}

/** What a subagent below the run waits for, which a running root chat does not rule out. */
export async function pendingChildInput(run: TaskRunContext, record: TaskAgentDispatch) {
  const chats = await readActiveChats(run, record.taskId);
  if (record.sessionId === null || !chats.has(record.sessionId)) throw new TaskAgentRecoveryPending();
  const isBelowRun = (chat: HarnessSession) => {
    const ancestors = new Set<string>();
    for (
      let id = chat.parentSessionId;
      id && !ancestors.has(id);
      id = chats.get(id)?.parentSessionId ?? null
    ) {
      ancestors.add(id);
    }
    return ancestors.has(record.sessionId ?? '');
  };
  const awaited = new Set([...chats.values()].filter(isBelowRun).map(awaitedInput));
  return awaited.has('permission') ? 'permission' : awaited.has('question') ? 'question' : null;
}

async function readActiveChats(run: TaskRunContext, taskId: string): Promise<Map<string, HarnessSession>> {
  const chats = new Map<string, HarnessSession>();
  let beforeSessionId: string | null = null;
  for (let pages = 0; pages < PAGE_BUDGET; pages += 1) {
    const page = await listTaskChats(run, taskId, {
      lifecycle: 'active',
      beforeSessionId,
      limit: SESSION_LIMIT,
    });
    for (const chat of page) chats.set(chat.id, chat);
    if (page.length < SESSION_LIMIT) return chats;
    beforeSessionId = page.at(-1)?.id ?? null;
  }
  throw new TaskAgentRecoveryPending();
}
