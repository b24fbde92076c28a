/*
 * Hands a command to a helper agent and words what comes back. A result can arrive in two ways: as
 * the tool's JSON result, read by `report`, or later as a prompt of its own, read by
 * `replyToHelper`. Both end in `helperReport`, so they read alike.
 */
import { parseJson } from '../../../../main/contracts/values/json.ts';
import { fieldsOf } from '../../../../main/contracts/values/records.ts';
import { cutText } from '../../../../main/contracts/values/text.ts';
import type { ModelRequest } from '../../exchange.ts';
import type { PracticeCommand } from '../command.ts';

const MAX_LABEL_LENGTH = 60;

export const SUBAGENT_COMMANDS: readonly PracticeCommand[] = [
  {
    usage: 'delegate [in the background]: COMMAND',
    pattern: /^delegate(\s+in the background)?\s*:\s*(.+)$/is,
    // The helper gets the whole text after the colon as its prompt. Its label is the same text,
    // cut to `MAX_LABEL_LENGTH`.
    calls: ([background, prompt = '']) => [
      {
        tool: 'subagent',
        input: {
          agent: 'general',
          description: cutText(prompt, MAX_LABEL_LENGTH),
          prompt,
          background: background !== '',
        },
      },
    ],
    report(_words, [result = '']) {
      // A running helper has nothing to report yet. If the result holds no output text, the raw
      // result stands in for it, so an error is still shown.
      const { status, output } = fieldsOf(parseJson(result));
      if (status === 'running') return 'A helper is working on it. I will tell you what it reports.';
      return helperReport(status === 'completed', typeof output === 'string' ? output : result);
    },
  },
];

/**
 * The first entry alone is tested, so the phrase in a later message does not make a chat a
 * subagent's.
 */
export function isSubagent({ entries: [first] }: ModelRequest): boolean {
  return first?.kind === 'user' && first.text.includes('You are a subagent spawned by');
}

/** The reply to a background helper's result, whose lines are no orders. Undefined for any other prompt. */
export function replyToHelper(prompt: string): string | undefined {
  // The output group is greedy and runs to the last closing tag, so a report that quotes such a
  // tag is not cut short. A state other than "completed" is told as unfinished.
  const [, status, output = ''] =
    /^Subagent \w+: [^]*?\n<subagent state="(\w+)">\n([^]*)\n<\/subagent>/.exec(prompt) ?? [];
  return status === undefined ? undefined : helperReport(status === 'completed', output);
}

function helperReport(isDone: boolean, output: string): string {
  return `${isDone ? 'My helper reports:' : 'My helper did not finish:'}\n\n${output}`;
}
