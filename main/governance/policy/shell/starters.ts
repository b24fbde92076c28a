// Programs that run another one, which their arguments name.
import { wordSet } from '../../../contracts/values/text.ts';

/** Nothing but options and numbers stands before that one. */
export const LAUNCHERS = wordSet(
  'busybox command nice nocorrect noglob nohup setsid stdbuf time timeout xargs',
);
/** A number, or an option without a value or with a number. What follows any other option may be its value. */
const PLAIN_OPTION = /^(?:-[0nprv]|-?\d+(?:\.\d+)?[smhd]?)$/;

export const POSIX_SHELLS = ['sh', 'bash', 'zsh', 'dash', 'fish', 'ksh', 'csh', 'tcsh'];
/** They read commands from their input or their arguments. */
export const SHELL_CONSUMERS: ReadonlySet<string> = new Set([
  ...POSIX_SHELLS,
  'cmd',
  'powershell',
  'pwsh',
  'eval',
]);

/** The other program may stand anywhere. */
const STARTERS: ReadonlySet<string> = new Set([
  ...SHELL_CONSUMERS,
  ...wordSet(`builtin call chroot chrt env exec firejail flock forfiles iex invoke-command invoke-expression ionice
    npx nsenter parallel repeat runuser script source ssh start start-process strace systemd-run taskset toybox trap
    unshare uvx watch`),
]);

export const FIND_ACTION = /^-(?:exec|ok)(?:dir)?$/;

/** Git runs nothing in these that the call names. Any other command may be an alias, or have an option for it. */
const PLAIN_GIT_COMMANDS = wordSet(
  'add branch checkout clean commit diff log mv reset restore revert rm show stash status switch tag',
);
const PLAIN_GIT_OPTIONS = ['--no-pager', '-C'];

/** The arguments from the program on that this one runs, with its own arguments; null when they cannot tell. */
export function startedCommand(program: string, words: readonly string[]): readonly string[] | null {
  if (LAUNCHERS.has(program)) {
    const start = words.findIndex((word) => !PLAIN_OPTION.test(word));
    return start < 0 || words[start]!.startsWith('-') ? null : words.slice(start);
  }
  const isUnclear =
    program === 'find'
      ? words.some((word) => FIND_ACTION.test(word))
      : program === 'git'
        ? !PLAIN_GIT_COMMANDS.has(gitCommand(words))
        : STARTERS.has(program);
  return isUnclear ? null : [];
}

function gitCommand(words: readonly string[]): string {
  const start = words.findIndex(
    (word, index) => !PLAIN_GIT_OPTIONS.includes(word) && words[index - 1] !== '-C',
  );
  return words[start] ?? 'status';
}
