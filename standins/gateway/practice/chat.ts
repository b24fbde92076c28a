import { cutText } from '../../../main/contracts/values/text.ts';
import type { ModelRequest } from '../exchange.ts';
import { newestPrompt } from '../purpose.ts';
import type { PracticeCall } from './command.ts';
import { PRACTICE_COMMANDS } from './commands/index.ts';
import { isSubagent, replyToHelper } from './commands/subagents.ts';
import { readTaskPrompt } from './task-prompt.ts';

const MAX_REPORT_LENGTH = 4_000;
const JOINT = /(,?\s+(?:and then|and|then)\s+|\s*\n\s*)/i;

const INTRODUCTION = 'I am a practice model, not a real one: I only follow plain commands.';
const HELP = [
  'I understand these, alone or joined by "then":',
  PRACTICE_COMMANDS.map(({ usage }) => `- \`${usage}\``).join('\n'),
  'For a real agent, start the application with `OSTREL_MODEL_URL` and `OSTREL_MODEL_NAME`.',
].join('\n\n');

export interface PracticeReply {
  readonly text: string;
  readonly call?: PracticeCall;
}

/** It keeps nothing between requests: the results since the prompt tell how far it has come. */
export function chatReply(request: ModelRequest): PracticeReply {
  const { text, since } = newestPrompt(request);
  const relayed = replyToHelper(text);
  if (relayed !== undefined) return { text: relayed };
  const task = readTaskPrompt(request, text);
  const isFirst =
    !task &&
    !isSubagent(request) &&
    !request.entries.some(({ kind }) => kind === 'assistant' || kind === 'call');
  const say = (...paragraphs: string[]) =>
    [...(isFirst ? [INTRODUCTION, HELP] : []), ...paragraphs].join('\n\n');
  const orders = readOrders(task?.instructions ?? text);
  // Instructions that it cannot follow leave the task to its owner.
  if (task && (orders.length > 0 || task.instructions === ''))
    orders.push({ command: task.ending, words: [] });
  if (orders.length === 0) return { text: isFirst ? say() : `That is no command that I know. ${HELP}` };

  const results = since.flatMap((entry) => (entry.kind === 'result' ? [withoutReminders(entry.text)] : []));
  const reports: string[] = [];
  for (const { command, words } of orders) {
    const own: string[] = [];
    for (let call = command.calls(words, own)[0]; call; call = command.calls(words, own)[own.length]) {
      const result = results.shift();
      const { tool } = call;
      if (result !== undefined) own.push(result);
      else if (request.tools.some(({ name }) => name === tool)) return { text: say(), call };
      else return { text: say(...reports, `I was not offered the tool \`${tool}\` in this chat.`) };
    }
    reports.push(command.report?.(words, own) ?? report(own.at(-1) ?? ''));
  }
  return { text: say(...reports) };
}

function readOrder(text: string) {
  const plain = text.trim().replace(/^please,?\s+/i, '');
  for (const command of PRACTICE_COMMANDS) {
    const found = command.pattern.exec(plain);
    if (found) return { command, words: found.slice(1).map((word) => word ?? '') };
  }
  return undefined;
}

/** "and" or "then" starts a new order only where a command follows. "read it" means the file named last. */
function readOrders(prompt: string) {
  const [first = '', ...rest] = prompt.trim().split(JOINT);
  const sentences = [first];
  for (let index = 0; index < rest.length; index += 2) {
    const last = sentences.at(-1) ?? '';
    const file = /^(?:please\s+)?(?:write|edit)\s+("[^"]+"|[^\s:]+)/i.exec(last)?.[1];
    const [joint = '', next = ''] = rest.slice(index, index + 2);
    if (file && /^read it(?: back)?\.?$/i.test(next)) sentences.push(`read ${file}`);
    else if (readOrder(next)) sentences.push(next);
    else sentences[sentences.length - 1] = last + joint + next;
  }
  return sentences.flatMap((sentence) => readOrder(sentence) ?? []);
}

function withoutReminders(result: string): string {
  return result.replace(/<system-reminder>[\s\S]*?<\/system-reminder>/g, '').trim();
}

function report(result: string): string {
  const [, tag, inner = ''] = /<(content|entries)>\n([\s\S]*?)\n?<\/\1>/.exec(result) ?? [];
  const shown = cutText(
    tag === 'content' ? inner.replace(/^\d+: /gm, '') : tag ? inner : result,
    MAX_REPORT_LENGTH,
  );
  const fence = '`'.repeat(Math.max(2, ...(shown.match(/`+/g) ?? []).map(({ length }) => length)) + 1);
  const heading = tag === 'content' ? 'The file says:' : tag ? 'The folder holds:' : 'The result:';
  return `${heading}\n\n${fence}\n${shown || '(nothing)'}\n${fence}`;
}
