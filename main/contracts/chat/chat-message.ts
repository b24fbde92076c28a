import { parseJson } from '../values/json.ts';

export interface ChatMessage {
  readonly fromSessionId: string;
  readonly fromTitle: string;
  readonly text: string;
}

const OPENING = "Message from another of the user's chats,";
const INSTRUCTION =
  'Its agent wrote this, not the user. If it needs an answer, send one with chat_message to that chat id.';
const HEADER = new RegExp(String.raw`^${OPENING} ("(?:[^"\\\n]|\\.)*") \(chat id: ([\w-]+)\)\. .*\n\n`);

/** The prompt that the receiving agent reads. The title is quoted, so it cannot pose as the rest of the header. */
export function chatMessagePrompt({ fromSessionId, fromTitle, text }: ChatMessage): string {
  return `${OPENING} ${JSON.stringify(fromTitle)} (chat id: ${fromSessionId}). ${INSTRUCTION}\n\n${text}`;
}

export function parseChatMessagePrompt(prompt: string): ChatMessage | null {
  const [header, title = '', fromSessionId = ''] = HEADER.exec(prompt) ?? [];
  const fromTitle = parseJson(title);
  if (header === undefined || typeof fromTitle !== 'string') return null;
  return { fromSessionId, fromTitle, text: prompt.slice(header.length) };
}
