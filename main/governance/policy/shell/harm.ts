import type { ShellPolicyInput } from './policy-input.ts';
import { programName } from './words.ts';

/** An alias of Git's that runs a program begins with "!". */
const WORD_START = String.raw`(?<=^|[\s;|&/\\("'\x60!])`;
const WORD_END = String.raw`(?=[\s"'\x60);]|$)`;
const VALUE = String.raw`[^\s;|&]+`;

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
const GIT_VALUE_OPTION = String.raw`(?:-c|--git-dir|--work-tree)\s+(?:"[^"]*"|'[^']*'|(?!["'])${VALUE})`;
const GIT_FLAG = String.raw`(?!--(?:git-dir|work-tree)\s)--[\w-]+(?:=${VALUE})?`;
const GIT_HISTORY_LOSS = new RegExp(
  String.raw`${WORD_START}git(?:\.exe)?["']?\s+(?:(?:${GIT_VALUE_OPTION}|${GIT_FLAG})\s+)*` +
    String.raw`(?:clean${WORD_END}|reset\b[^\n;|&]*--hard\b)`,
  'i',
);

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
    [PERMISSION_CHANGE, REMOVAL, GIT_HISTORY_LOSS].some((test) => test.test(destructiveText)) ||
    (words.some(({ value }) => programName(value) === 'find') &&
      words.some(({ value }) => value === '-delete'))
  );
}
