// What an outside agent is told of a chat, and what the tools that read other chats are.
import { fileURLToPath } from 'node:url';
import { promptNoteText } from '../../contracts/chat/prompt-note.ts';
import { cutWhole, jsonSize } from '../../contracts/values/text.ts';
import type { TransportPrompt } from '../../harness/engine-transport.ts';
import { promptSkillText } from '../../harness/transport.ts';
import type { RawToolPart, StoredMessage } from '../records/record.ts';
import type { PlanCarriedMessage } from '../runners/runner.ts';

const CARRIED_TOOL_OUTPUT = 2000;
const MAX_TRANSCRIPT_LENGTH = 60_000;
const MAX_HISTORY_MESSAGES = 200;
/** Leaves room for the envelope within the 1 MiB that the plugin reads of an answer. */
const MAX_HISTORY_BYTES = 1000 * 1024;

export function promptText({ text, note, skills = [], files }: TransportPrompt): string {
  const paragraphs = [text];
  if (note) paragraphs.push(promptNoteText(note));
  if (skills.length > 0) paragraphs.push(promptSkillText(skills));
  const lines = files.flatMap(({ uri, displayName }) =>
    localPath(uri).map((file) => `- ${displayName}: ${file}`),
  );
  if (lines.length > 0) paragraphs.push(['Attached files (saved on this computer):', ...lines].join('\n'));
  return paragraphs.join('\n\n');
}

export function attachmentPaths(
  messages: readonly StoredMessage[],
  files: TransportPrompt['files'],
): string[] {
  const earlier = messages.flatMap(({ parts }) => parts.filter((part) => part.type === 'file'));
  return [...new Set([...earlier, ...files].flatMap(({ uri }) => localPath(uri)))];
}

function localPath(uri: string): string[] {
  try {
    return [fileURLToPath(uri)];
  } catch {
    return [];
  }
}

/** Opens the prompt when the agent has lost the chat's conversation. */
export function transcriptText(messages: readonly StoredMessage[]): string {
  const lines = messages.flatMap(({ role, parts }) => {
    const texts = parts.flatMap((part) => (part.type === 'text' && !part.synthetic ? [part.text] : []));
    const text = texts.join('\n').trim();
    return text === '' ? [] : [`${role === 'user' ? 'Member' : 'You'}: ${text}`];
  });
  if (lines.length === 0) return '';
  return [
    'This chat continues an earlier conversation, which is shown below for context.',
    '<earlier_conversation>',
    lines.join('\n\n').slice(-MAX_TRANSCRIPT_LENGTH).toWellFormed(),
    '</earlier_conversation>\n\n',
  ].join('\n');
}

export function carriedMessages(messages: readonly StoredMessage[]): PlanCarriedMessage[] {
  return messages.flatMap(({ role, parts }) => {
    const lines = parts.flatMap((part) => {
      if (part.type === 'text') return part.ignored ? [] : [part.text];
      return part.type === 'raw-tool' && role === 'assistant' ? [carriedToolCall(part)] : [];
    });
    const text = lines.join('\n').trim();
    return text === '' ? [] : [{ role: role === 'user' ? 'user' : 'assistant', text }];
  });
}

function carriedToolCall({ raw: { tool, state } }: RawToolPart): string {
  const call = `[Tool ${tool}: ${cutWhole(JSON.stringify(state.input), CARRIED_TOOL_OUTPUT)}]`;
  const output = state.status === 'completed' ? state.output : state.status === 'error' ? state.error : '';
  return output === '' ? call : `${call}\n${cutWhole(output, CARRIED_TOOL_OUTPUT)}`;
}

export type PlanHistoryMessage = ReturnType<typeof engineForm>;

/** The newest messages that fit into one answer to the plugin, in the engine's form and with their texts only. */
export function chatHistory(messages: readonly StoredMessage[]): PlanHistoryMessage[] {
  const history: PlanHistoryMessage[] = [];
  let room = MAX_HISTORY_BYTES;
  for (const message of messages.slice(-MAX_HISTORY_MESSAGES).map(engineForm).reverse()) {
    const size = jsonSize(message) + 1;
    // A message that would not fit even alone must not hide all before it.
    if (size > MAX_HISTORY_BYTES) continue;
    room -= size;
    if (room < 0) break;
    history.unshift(message);
  }
  return history;
}

function engineForm({ id, role, sessionId, createdAtMs, parts }: StoredMessage) {
  return {
    info: { id, role, sessionID: sessionId, time: { created: createdAtMs } },
    parts: parts
      .filter((part) => part.type === 'text')
      .map(({ id, type, text, synthetic, ignored }) => ({ id, type, text, synthetic, ignored })),
  };
}
