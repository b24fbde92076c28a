/*
 * Lets the agent find, read and message the user's other chats. Search and read first ask the main
 * process for the list of chats and then load histories from it; a message goes straight to the
 * main process with its target. Arguments are parsed again inside each call with the strict
 * schemas whose shapes the tools declare, and replies from the bridge are parsed too.
 */
import { z } from 'zod';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { tool, type ToolContext } from '../../contracts/engine/tool.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import { trimmedText } from '../../contracts/values/trimmed-text.ts';
import { MAX_CHAT_MESSAGE_LENGTH } from '../../governance/bridge.ts';
import type { PluginContext } from '../entry/context.ts';
import { parseToolArguments } from '../tools/adapt.ts';
import { readChatHistory } from './history.ts';
import { comparable, snippet } from './snippet.ts';

const DEFAULT_RESULTS = 8;
const READ_PAGE = 20;
const MAX_READ_MESSAGE = 2000;

const title = z.string().max(240);
const ChatSearchSessionsSchema = z.strictObject({
  sessions: z
    .array(z.strictObject({ sessionId: ChatIdSchema, title, lastUsedAt: z.string().max(40).nullable() }))
    .max(50),
});
/**
 * Only delivered: true passes, so any other reply throws and the agent is never told of a delivery
 * that was not confirmed.
 */
const ChatMessageResultSchema = z.strictObject({ delivered: z.literal(true), chat: title });

const SearchSchema = z.strictObject({
  query: z.string().trim().min(2).max(200),
  limit: z.int().min(1).max(20).optional(),
});
const ReadSchema = z.strictObject({ chatId: ChatIdSchema, before: ChatIdSchema.optional() });
const MessageSchema = z.strictObject({ chatId: ChatIdSchema, message: trimmedText(MAX_CHAT_MESSAGE_LENGTH) });

/** Tools over the member's other chats of the project. The main process decides which those are. */
export function createChatHooks(plugin: PluginContext): Hooks {
  if (!plugin.options.capabilityManagement) return {};
  return {
    tool: {
      chat_search: tool({
        description:
          "Search the user's own earlier chats in this project for a word or phrase. Returns a short list of matching chats, each with its sessionId and one dated snippet. Read a chat with chat_read, or message it with chat_message. Other members' chats are private and never searched; shared knowledge is in the project memory and its digests.",
        args: SearchSchema.shape,
        execute: async (args, call) => JSON.stringify(await search(plugin, args, call)),
      }),
      chat_read: tool({
        description: `Read one of the user's earlier chats in this project, ${READ_PAGE} messages at a time, newest first: the user's messages and the agent's replies. The chatId comes from chat_search. Pass the returned before value to read further back.`,
        args: ReadSchema.shape,
        execute: async (args, call) => JSON.stringify(await read(plugin, args, call)),
      }),
      chat_message: tool({
        description:
          "Send a message to another of the user's chats in this project, to hand over work, ask for information or report back. It arrives there as a message from you and starts that chat's agent, waiting its turn when that chat is busy. Chat ids come from chat_search. A message from another chat says so, and is answered with this tool. Send no message only to acknowledge one.",
        args: MessageSchema.shape,
        async execute(args, { sessionID: sessionId, abort }) {
          const { chatId, message } = parseToolArguments('chat_message', MessageSchema, args);
          const reply = await plugin.request(
            { action: 'chat.message', sessionId, targetSessionId: chatId, text: message },
            abort,
          );
          return `Message delivered to the chat "${ChatMessageResultSchema.parse(reply).chat}".`;
        },
      }),
    },
  };
}

/**
 * Fetched for each call and not kept, so search and read work from the list as it is now.
 */
async function otherChats({ request }: PluginContext, { sessionID: sessionId, abort }: ToolContext) {
  return ChatSearchSessionsSchema.parse(await request({ action: 'chat.sessions', sessionId }, abort))
    .sessions;
}

async function search(plugin: PluginContext, args: unknown, call: ToolContext) {
  const { query, limit = DEFAULT_RESULTS } = parseToolArguments('chat_search', SearchSchema, args);
  // The query is put into comparison form before it is split, because the texts are compared in
  // that form too. "Budget 2026" gives the terms budget and 2026.
  const terms = comparable(query).split(/\s+/).filter(Boolean);
  // Every term must occur, in any order and also inside longer words. One text has to hold them
  // all: terms spread over two messages do not match.
  const matches = (text: string) => {
    const compared = comparable(text);
    return terms.every((term) => compared.includes(term));
  };
  const chats = await otherChats(plugin, call);
  const results: object[] = [];
  let unreadableChats = 0;
  for (const { sessionId, title: chat, lastUsedAt } of chats) {
    // Tested before the next history is loaded, so no chat is read once the limit is reached.
    if (results.length >= limit) break;
    // One chat that cannot be read must not end the search. It is counted and passed over, without
    // a look at its title.
    const lines = await readChatHistory(plugin, sessionId, call.abort).catch(() => null);
    // The catch above also swallows the error of an abort. Without this line a cancelled search
    // would go on and count the remaining chats as unreadable.
    call.abort.throwIfAborted();
    if (!lines) {
      unreadableChats += 1;
      continue;
    }
    // Lines run oldest first, so this is the earliest matching message of those loaded.
    const line = lines.find(({ text }) => matches(text));
    // The excerpt is cut around the first term only; the others may lie outside it. A chat that
    // matches by title alone has no excerpts.
    const excerpts = line ? [{ role: line.role, at: line.at, text: snippet(line.text, terms[0] ?? '') }] : [];
    if (line || matches(chat)) results.push({ chat, sessionId, lastUsedAt, excerpts });
  }
  return { results, searchedChats: chats.length, ...(unreadableChats > 0 && { unreadableChats }) };
}

async function read(plugin: PluginContext, args: unknown, call: ToolContext) {
  const { chatId, before } = parseToolArguments('chat_read', ReadSchema, args);
  // The id must be in the current list, so a chat outside it is refused before its history is
  // loaded.
  const chat = (await otherChats(plugin, call)).find(({ sessionId }) => sessionId === chatId);
  if (!chat) return { error: 'Use a chatId that chat_search returned.' };
  const lines = await readChatHistory(plugin, chatId, call.abort);
  // The end is exclusive: the message named by before was already shown and is left out. An id
  // that is not among the lines gives -1, which becomes 0 and leaves an empty page.
  const end =
    before === undefined
      ? lines.length
      : Math.max(
          0,
          lines.findIndex(({ id }) => id === before),
        );
  const page = lines.slice(Math.max(0, end - READ_PAGE), end);
  // The page is turned round for the answer, but page itself stays oldest first, so page[0] is the
  // message from which to read further back. It is given only when older lines remain.
  return {
    chat: chat.title,
    messages: page.toReversed().map(({ role, at, text }) => ({
      role,
      at,
      text: text.length > MAX_READ_MESSAGE ? `${cutWhole(text, MAX_READ_MESSAGE)}…` : text,
    })),
    ...(end > READ_PAGE && { before: page[0]?.id }),
  };
}
