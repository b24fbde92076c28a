/*
 * Gathers a prompt's texts and the names of its files, asks the model of the title agent for a
 * name, and stores the first line of the answer. A failed request is logged and counts as no name,
 * so it does not prevent a title from the prompt's own words.
 */
import type { EngineMessage, EngineUserMessage } from '../../main/contracts/engine/parts.ts';
import { cutText } from '../../main/contracts/values/text.ts';
import { logFailure } from '../log.ts';
import { hasDefaultTitle } from '../sessions/sessions.ts';
import { agentOf, callModel, modelOf } from './model-call.ts';
import type { Turn } from './turn.ts';

const MAX_REQUEST_LENGTH = 4_000;
const MAX_TITLE_LENGTH = 100;
const MAX_WORDS_LENGTH = 50;

/** Names the chat after a prompt, with the prompt's first words where the model finds no name. */
export async function nameChat(
  turn: Turn,
  prompt: EngineUserMessage,
  parts: EngineMessage['parts'],
): Promise<void> {
  const { chat, sessions } = turn;
  const words = parts.flatMap((part) => {
    if (part.type === 'file') return [`Attached: ${part.filename ?? part.mime}`];
    return part.type === 'text' && !part.ignored ? [part.text] : [];
  });
  const request = cutText(words.join('\n').trim(), MAX_REQUEST_LENGTH);
  // A prompt with neither usable text nor a file leaves the default title, and a later prompt can
  // name the chat.
  if (!request) return;

  const title =
    (await askForTitle(turn, prompt, request).catch((error: unknown) => logFailure('title', error))) ||
    firstWords(parts);
  // Checked again because the request takes time, and a title given meanwhile must not be
  // overwritten.
  if (!title || !hasDefaultTitle(sessions.get(chat.id))) return;
  sessions.update(chat.id, (session) => {
    session.title = cutText(title, MAX_TITLE_LENGTH);
  });
}

async function askForTitle(turn: Turn, prompt: EngineUserMessage, request: string): Promise<string> {
  const { instance, chat } = turn;
  const agent = agentOf(turn, 'title');
  // The title agent's own model goes first; without one, the model of the prompt is used.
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
  return firstLine(answer.replace(/^[\s\S]*<\/think>/, ''));
}

function firstWords(parts: EngineMessage['parts']): string {
  // Synthetic text does go into the request, but it is not the user's wording and so is no title
  // by itself.
  const written = parts.find((part) => part.type === 'text' && !part.ignored && !part.synthetic);
  return written?.type === 'text' ? cutText(firstLine(written.text), MAX_WORDS_LENGTH) : '';
}

function firstLine(text: string): string {
  // Trimmed before the split, so blank lines at the start do not yield an empty title.
  return text.trim().split('\n', 1)[0]?.trim() ?? '';
}
