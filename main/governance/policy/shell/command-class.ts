import { wordSet } from '../../../contracts/values/text.ts';
import { IS_WINDOWS } from '../critical-paths.ts';
import { startedCommand } from './starters.ts';
import { ASSIGNMENT, operatorAt, programName, skippedAt, wordAt } from './words.ts';

const ANY_COMMAND = 'shell';
/** They stand where a program does, and what follows them is the command. */
const KEYWORDS = wordSet('if then elif else fi while until for do done case esac select function coproc');
const JOINTS: ReadonlySet<string | undefined> = new Set(['&&', '||', ';', '|', '\n']);
const QUOTED_HERE_DOCUMENT = /(?<!<)<<(-?)[ \t]*(["'])([A-Za-z_]\w*)\2/;

/** What an "Always allow" of this command covers: one program, "python", or with "shell" every command. */
export function commandPermission(command: string, windows = IS_WINDOWS): string {
  const commands = plainCommands(withoutLiteralInput(command, windows)?.trim(), windows);
  return commands?.length === 1 ? classOf(commands[0], windows) : ANY_COMMAND;
}

/** The same for each program of joined commands, or null for a command that cannot be taken apart. */
export function joinedPermissions(command: string, windows = IS_WINDOWS): string[] | null {
  const commands = plainCommands(withoutLiteralInput(command, windows)?.trim(), windows) ?? [];
  const filled = commands.filter((words) => words.length > 0);
  const classes = [...new Set(filled.map((words) => classOf(words, windows)))];
  return commands.length < 2 || classes.length === 0 || classes.includes(ANY_COMMAND) ? null : classes;
}

function classOf(words: readonly string[] = [], windows: boolean): string {
  const start = words.findIndex((word) => !ASSIGNMENT.test(word));
  const program = programName(words[start] ?? '');
  const isPlain = /^[a-z\d][a-z\d._+-]{0,119}$/.test(program) && !KEYWORDS.has(program);
  const started = isPlain ? startedCommand(program, words.slice(start + 1)) : null;
  if (started === null) return ANY_COMMAND;
  // A grant for a program that runs another one would cover whatever that is.
  if (started.length > 0) return classOf(started, windows);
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
  const isHeader =
    !/(?:^|\s)#/.test(before) && !/^[^ \t]/.test(after) && plainCommands(before, windows) !== null;
  return isWhole && isHeader ? `${before} ${after}` : null;
}

/** The words of each joined command; null when anything is redirected, substituted or grouped. */
function plainCommands(text: string | undefined, windows: boolean): string[][] | null {
  if (text === undefined || text.includes('\r')) return null;
  const commands: string[][] = [[]];
  for (let index = 0; index < text.length;) {
    const operator = operatorAt(text, index);
    if (JOINTS.has(operator)) {
      commands.push([]);
      index += operator?.length ?? 1;
      continue;
    }
    // What looks like a quote in a comment is none, so the text after it would be read wrongly.
    const skipped = skippedAt(text, index, windows);
    if (skipped) {
      index += skipped.length;
      continue;
    }
    const { value, raw, dynamic, closed, pattern, end } = wordAt(text, index, windows);
    const hasBrace = /(?<!\\)[{}]/.test(pattern ?? '');
    const endsInEscape = !windows && /(?<!\\)(?:\\\\)*\\$/.test(raw);
    if (end === index || dynamic || !closed || hasBrace || endsInEscape) return null;
    commands.at(-1)?.push(value);
    index = end;
  }
  return commands;
}
