import type { EngineMessage, EnginePart } from '../../contracts/engine/parts.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import type { PluginContext } from '../entry/context.ts';

const HISTORY_LIMIT = 200;

interface ChatLine {
  readonly id: string;
  readonly role: string;
  readonly at: string | null;
  readonly text: string;
}

/** What the member or the agent wrote, without what the app added. */
export function typedText(parts: readonly EnginePart[]): string {
  return parts
    .flatMap((part) => (part.type === 'text' && !part.synthetic && !part.ignored ? [part.text] : []))
    .join('\n');
}

/** The newest messages of a chat that have text, oldest first. */
export async function readChatHistory(
  plugin: PluginContext,
  sessionId: string,
  signal: AbortSignal,
): Promise<ChatLine[]> {
  const messages = await readMessages(plugin, sessionId, signal);
  return messages.flatMap(({ info: { id, role, time }, parts }) => {
    const text = typedText(parts).trim();
    const at = Number.isFinite(time.created) ? new Date(time.created).toISOString() : null;
    return text === '' ? [] : [{ id, role, at, text }];
  });
}

async function readMessages(
  { client, directory, request }: PluginContext,
  sessionId: string,
  signal: AbortSignal,
): Promise<readonly EngineMessage[]> {
  // Chats on the member's own plan run outside the engine; only the main process has their messages.
  const { messages } = fieldsOf(
    await request({ action: 'chat.history', sessionId }, signal).catch(() => null),
  );
  if (Array.isArray(messages)) return messages.slice(-HISTORY_LIMIT) as EngineMessage[];
  const { data } = await client.session.messages({
    path: { id: sessionId },
    query: { directory, limit: HISTORY_LIMIT },
    signal,
    throwOnError: true,
  });
  if (!Array.isArray(data)) throw new Error('Chat history is unavailable.');
  return data;
}
