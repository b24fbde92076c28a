/*
 * Plays the part of a model by matching the newest prompt against a list of commands. The prompt
 * is split into orders, and on each request these are replayed against the tool results received
 * so far. The first call without a result is returned as the next step; when every call has one,
 * the reports are joined into the final text. Progress lives entirely in the conversation, so the
 * commands must yield the same calls again for the same words and results.
 */
import { fieldsOf } from '../../../main/contracts/values/records.ts';
import { cutText } from '../../../main/contracts/values/text.ts';
import type { ModelRequest, OfferedTool } from '../exchange.ts';
import { newestPrompt } from '../purpose.ts';
import type { PracticeCall, PracticeCommand } from './command.ts';
import { FILE_COMMANDS } from './commands/files.ts';
import { PRACTICE_COMMANDS } from './commands/index.ts';
import { MEETING_SUMMARY } from './commands/meetings.ts';
import { isSubagent, replyToHelper } from './commands/subagents.ts';
import { readTaskPrompt } from './task-prompt.ts';

const MAX_REPORT_LENGTH = 4_000;
/**
 * The outer group captures, so `split` returns the joints as well and `readOrders` can put back
 * the ones that were part of a text.
 */
const JOINT = /(,?\s+(?:and then|and|then)\s+|\s*\n\s*)/i;
/**
 * The first `[^]*` is greedy, so if one note lists several projects on lines of their own, the
 * last of them is captured.
 */
const SHOWN_PROJECT = /^<app_note [^]*^\{"kind":"projects".*"projectId":"([^"]+)"\}$/m;
const LATE_ANSWERS = /^Answers to your questions:\s+([^]+)$/;

const INTRODUCTION = 'I am a practice model, not a real one: I only follow plain commands.';
const listOf = (commands: readonly PracticeCommand[]) =>
  `I understand these, alone or joined by "then":\n\n${commands.map(({ usage }) => `- \`${usage}\``).join('\n')}`;
const HELP = [
  listOf(FILE_COMMANDS),
  'Say `help` for all my other commands: tasks, workflows, people, research and more.',
  'For a real agent, start the application with `OSTREL_MODEL_URL` and `OSTREL_MODEL_NAME`.',
].join('\n\n');

export interface PracticeReply {
  readonly text: string;
  readonly call?: PracticeCall;
}

/** It keeps nothing between requests: the results since the prompt tell how far it has come. */
export function chatReply(request: ModelRequest): PracticeReply {
  const { text, since } = newestPrompt(request);
  // Checked before any command is read, so text that is meant for a helper is not taken for an
  // order.
  const relayed = replyToHelper(text);
  if (relayed !== undefined) return { text: relayed };
  // Answers to a question that outlived its turn arrive as a prompt.
  const answers = LATE_ANSWERS.exec(text)?.[1];
  if (answers !== undefined) return { text: report(answers) };
  const task = readTaskPrompt(request, text);
  const meeting = MEETING_SUMMARY.pattern.exec(text.trim());
  if (/^help\W*$/i.test(text.trim())) return { text: `${INTRODUCTION}\n\n${listOf(PRACTICE_COMMANDS)}` };
  // A meeting prompt is matched as a whole and not split, since "and", "then" or line breaks in it
  // would otherwise cut it into pieces.
  const orders = meeting
    ? [{ command: MEETING_SUMMARY, words: meeting.slice(1) }]
    : readOrders(task?.instructions ?? text);
  // Instructions that it cannot follow leave the task to its owner.
  if (task && (orders.length > 0 || task.instructions === ''))
    orders.push({ command: task.ending, words: [] });
  if (orders.length === 0) {
    // The full introduction appears just once: not in tasks or subagents, and not after an earlier
    // assistant message.
    const isFirst =
      !task && !isSubagent(request) && !request.entries.some(({ kind }) => kind === 'assistant');
    return { text: isFirst ? `${INTRODUCTION}\n\n${HELP}` : `That is no command that I know. ${HELP}` };
  }

  // Results are consumed strictly in order, so they must stand in the order in which the calls
  // were made.
  const results = since.flatMap((entry) => (entry.kind === 'result' ? [withoutReminders(entry.text)] : []));
  const reports: string[] = [];
  // Suppose "write" and "read" were ordered and one result is there. The write takes it and is
  // reported, the read finds none, and its call is returned. On the next request both have results
  // and the final text follows.
  for (const { command, words } of orders) {
    const own: string[] = [];
    // The calls are worked out again after each result, so a later call can depend on what an
    // earlier one returned. No entry at this index means that the command is finished.
    const next = () => command.calls(words, own, request.system)[own.length];
    for (let call = next(); call; call = next()) {
      const result = results.shift();
      const { tool } = call;
      const offered = request.tools.find(({ name }) => name === tool);
      // A recorded result is taken before looking at the offer, so a tool that has since been
      // withdrawn does not spoil steps already done.
      if (result !== undefined) own.push(result);
      else if (offered) return { text: '', call: inShownProject(call, offered, request) };
      else return { text: [...reports, `I was not offered the tool \`${tool}\` in this chat.`].join('\n\n') };
    }
    // Without a report of its own, a command shows its last result, or an empty one if it made no
    // calls.
    reports.push(command.report?.(words, own) ?? report(own.at(-1) ?? ''));
  }
  return { text: reports.join('\n\n') };
}

/** A chat inside a project's view may itself lie in the Private folder. */
function inShownProject(
  call: PracticeCall,
  { schema }: OfferedTool,
  { entries }: ModelRequest,
): PracticeCall {
  // Takes the project from the latest note, since the user may have moved to another one during
  // the chat.
  const shown = entries
    .flatMap((entry) => (entry.kind === 'user' && SHOWN_PROJECT.exec(entry.text)?.[1]) || [])
    .at(-1);
  if (!shown || !('project_id' in fieldsOf(schema['properties']))) return call;
  // The call's own input is spread last, so a project ID that the command has set itself wins over
  // the shown one.
  return { ...call, input: { project_id: shown, ...call.input } };
}

/**
 * The first command whose pattern fits wins, so the order of `PRACTICE_COMMANDS` matters where
 * patterns overlap. Groups that did not take part become empty strings.
 */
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
  // After the first sentence, `rest` alternates between a joint and the text behind it, hence the
  // steps of two.
  for (let index = 0; index < rest.length; index += 2) {
    const last = sentences.at(-1) ?? '';
    // For `write notes.txt: salt and pepper, then read it back`, "pepper" is no command and is
    // joined on again with its " and ". The sentence then still names `notes.txt`, so "read it
    // back" becomes `read notes.txt`.
    const file = /^(?:please\s+)?(?:write|edit)\s+("[^"]+"|[^\s:]+)/i.exec(last)?.[1];
    const [joint = '', next = ''] = rest.slice(index, index + 2);
    if (file && /^read it(?: back)?\.?$/i.test(next)) sentences.push(`read ${file}`);
    else if (readOrder(next)) sentences.push(next);
    else sentences[sentences.length - 1] = last + joint + next;
  }
  // A sentence that fits no command is dropped here, so a prompt without any command gives an
  // empty list.
  return sentences.flatMap((sentence) => readOrder(sentence) ?? []);
}

function withoutReminders(result: string): string {
  // The match is as short as possible, so text between two reminders survives.
  return result.replace(/<system-reminder>[\s\S]*?<\/system-reminder>/g, '').trim();
}

function report(result: string): string {
  // The closing tag must be the same as the opening one. If neither wrapping is found, `tag` stays
  // undefined and the whole result is shown.
  const [, tag, inner = ''] = /<(content|entries)>\n([\s\S]*?)\n?<\/\1>/.exec(result) ?? [];
  const shown = cutText(
    tag === 'content' ? inner.replace(/^\d+: /gm, '') : tag ? inner : result,
    MAX_REPORT_LENGTH,
  );
  // One backtick more than the longest run in the shown text, and at least three, so the content
  // cannot close the fence early. It is measured after cutting, on the text that is really shown.
  const fence = '`'.repeat(Math.max(2, ...(shown.match(/`+/g) ?? []).map(({ length }) => length)) + 1);
  const heading = tag === 'content' ? 'The file says:' : tag ? 'The folder holds:' : 'The result:';
  return `${heading}\n\n${fence}\n${shown || '(nothing)'}\n${fence}`;
}
