import type { EngineMessage, EngineUserMessage } from '../../main/contracts/engine/parts.ts';
import { cutText } from '../../main/contracts/values/text.ts';
import { hasDefaultTitle } from '../sessions/sessions.ts';
import { agentOf, callModel, modelOf } from './model-call.ts';
import type { Turn } from './turn.ts';

const MAX_REQUEST_LENGTH = 4_000;
const MAX_TITLE_LENGTH = 100;

/** Names the chat after a prompt. One attempt: a chat that stays unnamed is tried again with its next prompt. */
export async function nameChat(
  turn: Turn,
  prompt: EngineUserMessage,
  parts: EngineMessage['parts'],
): Promise<void> {
  const { chat, instance, sessions } = turn;
  const words = parts.flatMap((part) => {
    if (part.type === 'file') return [`Attached: ${part.filename ?? part.mime}`];
    return part.type === 'text' && !part.ignored ? [part.text] : [];
  });
  const request = cutText(words.join('\n').trim(), MAX_REQUEST_LENGTH);
  if (!request) return;

  const agent = agentOf(turn, 'title');
  const connected = modelOf(turn, agent.model ?? prompt.model);
  const { system } = await instance.plugins.run(
    'experimental.chat.system.transform',
    { sessionID: chat.id, model: connected.model },
    { system: [agent.prompt] },
  );
  let answer = '';
  await callModel(
    turn,
    {
      agent,
      connected,
      prompt,
      system,
      conversation: [{ role: 'user', content: [{ type: 'text', text: request }] }],
    },
    (piece) => {
      if (piece.type === 'text-delta') answer += piece.delta;
    },
  );
  // Some local models think aloud in their text.
  const [title] = answer
    .replace(/^[\s\S]*<\/think>/, '')
    .trim()
    .split('\n');
  if (!title || !hasDefaultTitle(sessions.get(chat.id))) return;
  sessions.update(chat.id, (session) => {
    session.title = cutText(title.trim(), MAX_TITLE_LENGTH);
  });
}
