import { COMPACTION_SUMMARY_HEADINGS, TITLE_PROMPT_OPENING } from '../../main/contracts/engine/plugin.ts';
import type { ModelRequest } from './exchange.ts';

/** "text" is the runtime's own question to a model, outside any chat. */
export const PURPOSES = ['chat', 'title', 'summary', 'text'] as const;
export type Purpose = (typeof PURPOSES)[number];

/** What engine and runtime add to a conversation in the user's name. */
export const NOT_THE_MEMBER =
  /^(?:<[a-z_-]+[ >]|\[Attached |Attached file |\(Sent |The user attached |Files from the tool results|ERROR: Cannot read|Skills referenced by|The earlier part of this conversation|Continue the existing task from)/;

export function purposeOf({ system, stream }: ModelRequest): Purpose {
  if (!stream) return 'text';
  if (system.startsWith(TITLE_PROMPT_OPENING)) return 'title';
  return system.includes(COMPACTION_SUMMARY_HEADINGS.join('\n')) ? 'summary' : 'chat';
}

/** The member's newest words, and all that followed them. */
export function newestPrompt({ entries }: ModelRequest) {
  const own = entries.findLastIndex((entry) => entry.kind === 'user' && !NOT_THE_MEMBER.test(entry.text));
  const position = own >= 0 ? own : entries.findLastIndex(({ kind }) => kind === 'user');
  const prompt = entries[position];
  return { text: prompt?.kind === 'user' ? prompt.text : '', since: entries.slice(position + 1) };
}
