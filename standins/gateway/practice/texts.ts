// Answers that have a fixed form: titles, summaries, and the runtime's own questions.
import { COMPACTION_SUMMARY_HEADINGS } from '../../../main/contracts/engine/plugin.ts';
import { parseJson } from '../../../main/contracts/values/json.ts';
import { fieldsOf, itemsOf } from '../../../main/contracts/values/records.ts';
import { capitalized, cutText } from '../../../main/contracts/values/text.ts';
import type { ModelRequest } from '../exchange.ts';
import { newestPrompt } from '../purpose.ts';

const MAX_TITLE_LENGTH = 50;
const TASK_TITLE_WORDS = 5;
const MAX_LINE_LENGTH = 200;

export function title(request: ModelRequest): string {
  const [line] = newestPrompt(request).text.trim().split('\n');
  const words = cutText(line || 'Practice chat', MAX_TITLE_LENGTH);
  return capitalized(words);
}

export function summary(request: ModelRequest): string {
  const transcript = newestPrompt(request).text;
  // Duplicates are dropped after cutting, so two long lines that are the same once cut appear
  // once, at the place of the first.
  const found = (pattern: RegExp) => [
    ...new Set([...transcript.matchAll(pattern)].map(([, text = '']) => cutText(text, MAX_LINE_LENGTH))),
  ];
  const asked = found(/^User: (.+)$/gm);
  // Sections are matched to headings by position, so their order has to follow
  // COMPACTION_SUMMARY_HEADINGS. With 12 different user lines, the first fills the first section,
  // the last ten fill the second, and the one in between is left out.
  const sections = [
    asked.slice(0, 1),
    asked.slice(1).slice(-10),
    found(/^Called (\S+) with/gm).map((tool) => `Used ${tool}`),
    ['Wait for the next message.'],
    found(/"filePath":"([^"]+)"/g).slice(-10),
  ];
  // A heading whose section is empty or absent still appears, with "None" below it.
  return COMPACTION_SUMMARY_HEADINGS.map((heading, index) =>
    [heading, ...(sections[index]?.length ? sections[index] : ['None']).map((line) => `- ${line}`)].join(
      '\n',
    ),
  ).join('\n\n');
}

/** Repeats what the card says, because the practice model understands no action. */
function approvalText(action: string): string {
  // Only the first pattern is named. Parts that are not strings are left out, and with none left
  // the text speaks of "An action".
  const { title: label, patterns } = fieldsOf(parseJson(action));
  const [first] = itemsOf(patterns);
  const named = [label, first].filter((part) => typeof part === 'string').join(': ');
  return `Practice text, not an explanation. ${cutText(named || 'An action', MAX_LINE_LENGTH)}`;
}

export function oneShotText(request: ModelRequest): string {
  if (request.system.startsWith('You are an advisor')) {
    const brief = cutText(newestPrompt(request).text, MAX_LINE_LENGTH);
    return `Practice advice, not a real opinion. You asked: “${brief}”`;
  }
  // Whatever else it answered would be written into the project's memory.
  if (newestPrompt(request).text.startsWith('Write a short daily digest')) {
    return '## Possible facts\nNothing new.\n\n## Lessons\nNothing new.';
  }
  // The task text may span several lines. An empty one still matches and gives an empty title,
  // because the test below is for undefined and not for emptiness.
  const task = /^Write only a short task title.*\n\nTask text:\n([^]*)/.exec(newestPrompt(request).text)?.[1];
  if (task !== undefined) return task.trim().split(/\s+/).slice(0, TASK_TITLE_WORDS).join(' ');
  // The action has to stand on one line at the very end of the prompt; any other prompt is
  // answered with a title.
  const action = /<action>\n(.*)\n<\/action>$/.exec(newestPrompt(request).text)?.[1];
  return action === undefined ? title(request) : approvalText(action);
}
