/*
 * Has the model condense a chat's history, given to it as one plain-text transcript in a single
 * user message. Plugins may transform the messages first; transcript then flattens them and cuts
 * them to the room that the model has. streamAnswer writes the summary into the message that the
 * caller opened.
 */
import type {
  EngineAssistantMessage,
  EngineMessage,
  EnginePart,
  EngineUserMessage,
} from '../../main/contracts/engine/parts.ts';
import { cutText } from '../../main/contracts/values/text.ts';
import { raceSignal } from '../../main/support/wait.ts';
import { textOf, toolResultText } from '../models/conversation.ts';
import { endOpenPart } from '../sessions/chat.ts';
import { usableContext } from '../models/usage.ts';
import { streamAnswer } from './answer.ts';
import { agentOf, modelOf } from './model-call.ts';
import type { Turn } from './turn.ts';

export const COMPACTION_AGENT = 'compaction';

/** Low enough for the densest scripts; the request for a summary must fit where the conversation did not. */
const CHARACTERS_PER_TOKEN = 2;
const MAX_TRANSCRIPT_LENGTH = 1_000_000;
const MAX_TOOL_TEXT_LENGTH = 2_000;

/** Writes the summary of the history into the open message. */
export async function summarise(
  turn: Turn,
  info: EngineAssistantMessage,
  prompt: EngineUserMessage,
  history: EngineMessage[],
): Promise<void> {
  const agent = agentOf(turn, COMPACTION_AGENT);
  const connected = modelOf(turn, prompt.model);
  const { messages } = await raceSignal(
    turn.instance.plugins.run('experimental.chat.messages.transform', {}, { messages: history }),
    turn.signal,
  );
  // A usable context of 100,000 tokens gives room for 200,000 characters; from 500,000 tokens on,
  // the fixed maximum applies.
  const room = Math.min(MAX_TRANSCRIPT_LENGTH, usableContext(connected.model) * CHARACTERS_PER_TOKEN);
  const text = `<transcript>\n${transcript(messages, room)}\n</transcript>\nWrite the summary now.`;
  const strayCalls = await streamAnswer(turn, info, {
    agent,
    connected,
    prompt,
    system: [agent.prompt],
    conversation: [{ role: 'user', content: [{ type: 'text', text }] }],
  });
  // No tools are offered, but a model may call one all the same. Nobody runs it, so its part is
  // ended here instead of staying pending.
  for (const { part } of strayCalls) if (endOpenPart(part, Date.now())) turn.chat.savePart(part);
}

/** Where not all fits, the middle goes: the start holds the request or the last summary, the end the present state. */
function transcript(messages: readonly EngineMessage[], room: number): string {
  const whole = messages
    .map(({ info, parts }) => {
      const speaker = info.role === 'user' ? 'User' : info.summary ? 'Earlier summary' : 'Agent';
      return [`${speaker}: ${textOf(parts)}`, ...parts.flatMap(describe)].join('\n');
    })
    .join('\n\n');
  if (whole.length <= room) return whole;
  const start = Math.floor(room / 4);
  // With room for 1,000 characters, the first 250 and the last 750 stay (250 - 1,000 = -750).
  // Either cut can split a surrogate pair, which toWellFormed repairs.
  return `${whole.slice(0, start)}\n(Part of the conversation is left out.)\n${whole.slice(start - room)}`.toWellFormed();
}

/**
 * Text is left to textOf. A tool call gives two lines, each cut on its own, so that one huge
 * result cannot crowd out the rest.
 */
function describe(part: EnginePart): string[] {
  if (part.type === 'file') return [`(Attached: ${part.filename ?? part.mime})`];
  if (part.type !== 'tool') return [];
  return [
    `Called ${part.tool} with ${cutText(JSON.stringify(part.state.input), MAX_TOOL_TEXT_LENGTH)}`,
    `Result: ${cutText(toolResultText(part.state), MAX_TOOL_TEXT_LENGTH)}`,
  ];
}
