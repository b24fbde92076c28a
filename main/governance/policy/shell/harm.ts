import { IS_WINDOWS } from '../critical-paths.ts';
import type { ShellPolicyInput } from './policy-input.ts';
import { programName } from './words.ts';

/** An alias of Git's that runs a program begins with "!". */
const WORD_START = String.raw`(?<=^|[\s;|&/\\("'\x60!])`;
const WORD_END = String.raw`(?=[\s"'\x60);]|$)`;
const ESCAPED = IS_WINDOWS ? String.raw`\\` : String.raw`\\.`;
const VALUE = String.raw`(?:"[^"]*"|'[^']*'|${ESCAPED}|[^\s;|&"'\\])+`;

const commandWord = (names: string) => new RegExp(`${WORD_START}(?:${names})${WORD_END}`, 'i');

const PRIVILEGED = commandWord(String.raw`sudo|doas|runas|bcdedit|diskpart|diskutil|fdisk|mkfs(?:\.\w+)?`);
const RAW_DISK_WRITE = /\bdd\b[^\n]*\bof\s*=/i;
/** Everyday words too ("npm run format"), so they count only as the program. */
const CRITICAL_PROGRAMS = ['format', 'shutdown', 'reboot', 'su'];
const SUBSTITUTED_CRITICAL_PROGRAM = new RegExp(
  String.raw`(?:\$\(|\x60)\s*(?:${CRITICAL_PROGRAMS.join('|')})${WORD_END}`,
  'i',
);

const PERMISSION_CHANGE = commandWord('chmod|chown|chgrp|setfacl');
const REMOVAL = commandWord(String.raw`(?:rm|rmdir|rd|del|erase|shred|unlink|remove-item)(?:\.exe)?`);
// Each option can be read in one way only; otherwise a long list of them would take exponential time.
const GIT_VALUE_OPTION = String.raw`(?:-c|--git-dir|--work-tree)\s+${VALUE}`;
const GIT_FLAG = String.raw`(?:-p|(?!--(?:git-dir|work-tree)\s)--[\w-]+(?:=${VALUE})?)`;
/** Captures a Git command from its name on, be it called or given to an alias. */
const GIT_COMMAND = new RegExp(
  String.raw`${WORD_START}(?:git(?:\.exe)?["']?\s+|alias\.[\w-]+[=\s]["']?)` +
    String.raw`(?=(?:(?:${GIT_VALUE_OPTION}|${GIT_FLAG})\s+)*([^\n;|&]*))`,
  'gi',
);
const FORCE = String.raw`\s(?:--force|--discard-changes|-q?fq?)${WORD_END}`;
/** No branch can have such a name. */
const PLAIN_PATH = String.raw`\s["']?(?:\.{1,2}|\.{1,2}/\S+|\S+/|\S*\*\S*|:\S+)${WORD_END}`;
/**
 * These lose changes that are in no commit. Going back in the chat returns only the files that the command names, so a
 * whole folder would be gone. Commits and stashes can still be found in Git.
 */
const GIT_LOSSES = [
  new RegExp(String.raw`^clean${WORD_END}`, 'i'),
  /^reset\b.*--hard\b/i,
  new RegExp(String.raw`^(?:checkout|switch)\b.*${FORCE}`),
  new RegExp(String.raw`^checkout\b.*(?:\s--(?:\s|$)|\sHEAD\S*\s+[^\s\d<>)-]|${PLAIN_PATH})`),
  // With "--staged" alone the files stay as they are.
  /^restore(?!\S|.*\s(?:--staged|-\w*S)\b)/,
  /^restore\b.*\s(?:--worktree\b|-\w*W)/,
];

/** Gains privileges, or can ruin the system. Never run, even with approval. */
export function isCriticalOperation({ words, destructiveText }: ShellPolicyInput): boolean {
  return (
    [PRIVILEGED, RAW_DISK_WRITE, SUBSTITUTED_CRITICAL_PROGRAM].some((test) => test.test(destructiveText)) ||
    words.some(({ executable, program }) => executable && CRITICAL_PROGRAMS.includes(program))
  );
}

/** Removes files, changes who may use them, or throws away work in Git. */
export function isDestructive({ words, destructiveText }: ShellPolicyInput): boolean {
  return (
    [PERMISSION_CHANGE, REMOVAL].some((test) => test.test(destructiveText)) ||
    losesGitChanges(destructiveText) ||
    (words.some(({ value }) => programName(value) === 'find') &&
      words.some(({ value }) => value === '-delete'))
  );
}

function losesGitChanges(text: string): boolean {
  return text.matchAll(GIT_COMMAND).some(([, command = '']) => GIT_LOSSES.some((loss) => loss.test(command)));
}
