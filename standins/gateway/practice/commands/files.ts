/*
 * Maps short file commands to one tool call each: reading, writing, editing, searching or running
 * a command. Most show the tool's output as it is, while writing and editing turn a success into a
 * link to the file.
 */
import type { PracticeCommand } from '../command.ts';

/** One word, or anything in double quotes. */
const FILE = String.raw`("[^"]+"|[^\s:]+)`;

/**
 * The whole message has to match, in any case, and the dot also matches line breaks, so a text to
 * write may span several lines.
 */
const pattern = (source: string) => new RegExp(`^${source}$`, 'is');
const unquote = (text: string) => text.replace(/^"(.*)"$/s, '$1');

/** The tool answers with the file's absolute path; anything else is a refusal, and is passed on. */
function changed([file = '']: readonly string[], [result = '']: readonly string[]): string {
  const verb = /^(Wrote|Edited) /.exec(result)?.[1];
  // The link uses the path as the member typed it, not the absolute one from the output.
  return verb ? `${verb} [${unquote(file)}](<${unquote(file)}>).` : result;
}

export const FILE_COMMANDS: readonly PracticeCommand[] = [
  {
    usage: 'list FOLDER',
    pattern: pattern(String.raw`list(?:\s+(?:the\s+)?files|\s+${FILE})?`),
    // Both `list` and `list files` leave the group empty, which lists the current folder.
    calls: ([folder]) => [{ tool: 'read', input: { filePath: unquote(folder || '.') } }],
  },
  {
    usage: 'read FILE',
    pattern: pattern(String.raw`read\s+${FILE}`),
    calls: ([file = '']) => [{ tool: 'read', input: { filePath: unquote(file) } }],
  },
  {
    usage: 'look at FILE',
    pattern: pattern(String.raw`(?:look at|listen to)\s+${FILE}`),
    calls: ([file = '']) => [{ tool: 'read_media', input: { filePath: unquote(file) } }],
  },
  {
    usage: 'write FILE: TEXT',
    pattern: pattern(String.raw`write\s+${FILE}(?:(?::\s*|\s+with\s+|\s+)(.+))?`),
    // An unquoted name ends at a space or colon, so `write a.txt: Hello` writes “Hello” and a line
    // break to `a.txt`.
    calls: ([file = '', text]) => [
      {
        tool: 'write',
        input: { filePath: unquote(file), content: `${text || 'Written by the practice model.'}\n` },
      },
    ],
    report: changed,
  },
  {
    usage: 'edit FILE: OLD -> NEW',
    pattern: pattern(String.raw`edit\s+${FILE}:?\s+(.+?)\s*->\s*(.*)`),
    // The first `->` divides old from new; with nothing after it the new text is empty, which
    // removes the old.
    calls: ([file = '', oldString, newString]) => [
      { tool: 'edit', input: { filePath: unquote(file), oldString, newString } },
    ],
    report: changed,
  },
  {
    usage: 'search TEXT',
    pattern: pattern(String.raw`search\s+(?:for\s+)?(.+)`),
    calls: ([text = '']) => [{ tool: 'grep', input: { pattern: unquote(text) } }],
  },
  {
    usage: 'run COMMAND',
    pattern: pattern(String.raw`run\s+(.+)`),
    calls: ([command]) => [{ tool: 'bash', input: { command, description: 'Run your command' } }],
  },
];
