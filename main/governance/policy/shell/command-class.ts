import { IS_WINDOWS } from '../critical-paths.ts';
import { SHELL_CONSUMERS } from './policy-input.ts';
import { ASSIGNMENT, programName, wordAt } from './words.ts';

const ANY_COMMAND = 'shell';
const RUNS_ANYTHING: ReadonlySet<string> = new Set([...SHELL_CONSUMERS, 'env', 'exec', 'source']);
const QUOTED_HERE_DOCUMENT = /(?<!<)<<(-?)\s*(["'])([A-Za-z_]\w*)\2/;

/** What an "Always allow" of this command covers: one program, "python", or with "shell" every command. */
export function commandPermission(command: string, windows = IS_WINDOWS): string {
  const simple = withoutLiteralInput(command, windows);
  const first =
    simple === null ? undefined : plainWords(simple.trim(), windows)?.find((word) => !ASSIGNMENT.test(word));
  const program = programName(first ?? '');
  if (!/^[a-z\d][a-z\d._+-]{0,119}$/.test(program) || RUNS_ANYTHING.has(program)) return ANY_COMMAND;
  const isPython = /^(?:python(?:\d+(?:\.\d+)*)?|pypy\d*)$/.test(program) || (windows && program === 'py');
  return isPython ? 'python' : program;
}

/** A quoted here-document is data, so its first line alone decides. Null when anything could follow it. */
function withoutLiteralInput(command: string, windows: boolean): string | null {
  const [header = '', ...lines] = command.split(/\r?\n/);
  const match = QUOTED_HERE_DOCUMENT.exec(header);
  if (!match) return command;
  const [operator, tabs, , delimiter] = match;
  const before = header.slice(0, match.index);
  const after = header.slice(match.index + operator.length);
  const end = lines.findIndex((line) => (tabs ? line.replace(/^\t+/, '') : line) === delimiter);
  const isWhole = end >= 0 && lines.slice(end + 1).every((line) => line.trim() === '');
  // In a comment, or with more joined to its delimiter, the shell would read the body as commands.
  const isHeader = !/(?:^|\s)#/.test(before) && !/^\S/.test(after) && plainWords(before, windows) !== null;
  return isWhole && isHeader ? `${before} ${after}` : null;
}

/** The words of one simple command; null for anything compound, redirected or substituted. */
function plainWords(text: string, windows: boolean): string[] | null {
  const words: string[] = [];
  for (let index = 0; index < text.length;) {
    if (/[^\S\r\n]/.test(text.charAt(index))) {
      index += 1;
      continue;
    }
    const { value, raw, dynamic, closed, pattern, end } = wordAt(text, index, windows);
    const hasBrace = /(?<!\\)[{}]/.test(pattern ?? '');
    const endsInEscape = !windows && /(?<!\\)(?:\\\\)*\\$/.test(raw);
    if (end === index || dynamic || !closed || hasBrace || endsInEscape) return null;
    words.push(value);
    index = end;
  }
  return words;
}
