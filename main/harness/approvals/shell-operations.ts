// What the well-known commands do, in the card's own words.
import type { ApprovalShellAction, ApprovalShellEntryLabel } from '../../contracts/agents/approval-card.ts';
import { basename } from '../projection/display-text.ts';

export interface Operand {
  readonly value: string;
  readonly label: ApprovalShellEntryLabel | null;
  /** Given, it marks the value as a path. */
  readonly name?: string | undefined;
}

export interface ShellOperation {
  readonly action: ApprovalShellAction;
  readonly operands: readonly Operand[];
}

/**
 * The first list holds the arguments without options and without a bare "*", the second holds all
 * of them in order. Both false and undefined mean that the rule has no description to give.
 */
type Rule = (positional: readonly string[], args: readonly string[]) => ShellOperation | false | undefined;

const ASSIGNMENT = /^[A-Za-z_]\w*=/;

/**
 * Missing and empty values are dropped, so a rule can pass an optional argument without checking
 * it first.
 */
const labelled = (label: Operand['label'], ...values: readonly (string | undefined)[]): Operand[] =>
  values.flatMap((value) => (value ? { value, label } : []));
const operation = (action: ApprovalShellAction, ...operands: readonly Operand[][]): ShellOperation => ({
  action,
  operands: operands.flat(),
});
const onPaths =
  (action: ApprovalShellAction): Rule =>
  (paths) =>
    operation(action, labelled(null, ...paths));
/**
 * Everything but the last path is a source: "cp a b c" gives a and b as "from" and c as "to". With
 * fewer than two paths there is no destination, so the result is false.
 */
const toLast = (
  action: ApprovalShellAction,
  paths: readonly string[],
  from: Operand['label'],
  to: Operand['label'],
) =>
  paths.length >= 2 && operation(action, labelled(from, ...paths.slice(0, -1)), labelled(to, paths.at(-1)));
/**
 * The first argument is the setting and the rest are paths: "chown ann x y" labels ann as the
 * owner and leaves x and y without a label. A setting without any path gives false.
 */
const withSetting =
  (action: ApprovalShellAction, label: Operand['label']): Rule =>
  ([setting, ...paths]) =>
    paths.length > 0 && operation(action, labelled(label, setting), labelled(null, ...paths));

const TABLE: Readonly<Record<string, Rule>> = {
  ls: (_, args) => {
    // After "--" a leading dash no longer marks an option, so this rule splits the raw arguments
    // itself. For "ls -l src -- -x" the targets are src and -x.
    const end = args.includes('--') ? args.indexOf('--') : args.length;
    const before = args.slice(0, end);
    const targets = [...before.filter((arg) => !arg.startsWith('-')), ...args.slice(end + 1)];
    // Too many targets, a character the shell might expand, or an option outside the known short
    // letters turns the description off. A long option such as "--color" fails as well, because
    // its second dash is not among the letters.
    const isPlain =
      targets.length <= 16 &&
      !args.some((arg) => /[$`<>&(){}]/.test(arg)) &&
      before.every((arg) => !arg.startsWith('-') || /^-[1aAlhFdrRStUfinspcugoCxmBbqHLPG@e]+$/.test(arg));
    // Without a target the command lists the current directory, and the card says so with ".".
    const listed = labelled('target', ...(targets.length > 0 ? targets : ['.']));
    return (
      isPlain &&
      operation(
        'list_files',
        listed.map((target) => ({ ...target, name: basename(target.value) })),
      )
    );
  },
  rm: (paths, args) =>
    onPaths(args.some((arg) => /^-.*r/i.test(arg)) ? 'delete_folder' : 'delete')(paths, args),
  'unlink shred del erase': onPaths('delete'),
  'rmdir rd remove-item': onPaths('delete_folder'),
  'mkdir md': onPaths('create_directory'),
  'cp copy copy-item': (paths, args) =>
    toLast(
      args.some((arg) => /^-(?:[arR]|recurse)$/.test(arg)) ? 'copy_folder' : 'copy',
      paths,
      'from',
      'to',
    ),
  'mv move move-item ren rename rename-item': (paths) => toLast('move', paths, 'from', 'to'),
  touch: onPaths('touch'),
  'cat head tail type get-content': onPaths('read_file'),
  'tee set-content out-file': onPaths('write_file'),
  'add-content': onPaths('append_file'),
  // Only a mode of exactly "+x" as the first argument counts as making files executable: "chmod +x
  // run.sh" does, while "chmod 755 run.sh" is a permission change with 755 as its mode.
  chmod: (positional, args) =>
    positional[0] === '+x' && positional.length > 1
      ? onPaths('make_executable')(positional.slice(1), args)
      : withSetting('change_permissions', 'mode')(positional, args),
  chown: withSetting('change_owner', 'owner'),
  chgrp: withSetting('change_group', 'group'),
  // A link without a separate "-s" argument gets no description.
  ln: (paths, args) => args.includes('-s') && toLast('symlink', paths, 'target', 'link'),
  'curl wget': (_, args) => {
    // The index is -1 when no output option is given. It must be tested before adding one, or the
    // first argument would be taken for the destination.
    const output = args.findIndex((arg) => arg === '-o' || arg === '--output');
    return operation(
      'download',
      labelled('url', ...args.filter((arg) => /^(?:https?|mailto):/i.test(arg))),
      labelled('to', output < 0 ? undefined : args[output + 1]),
    );
  },
  'kill pkill stop-process': (processes) => operation('stop_process', labelled('process', ...processes)),
  'open xdg-open start-process': onPaths('open'),
  'sleep start-sleep': ([duration]) => operation('wait', labelled('duration', duration)),
  'echo printf write-host': (words) => operation('display_message', labelled('message', words.join(' '))),
  // The archive comes first on the command line but goes last here as "to", the position from
  // which the card keeps a destination when it has to shorten the operands.
  zip: ([archive, ...paths]) =>
    paths.length > 0 && operation('create_archive', labelled('from', ...paths), labelled('to', archive)),
  unzip: ([archive]) => archive !== undefined && operation('extract_archive', labelled('from', archive)),
  // The first argument with a dash decides the mode, and "c" is tested before "x". "tar -czf
  // out.tgz src" creates an archive, with out.tgz and src both listed without a label; without
  // such an argument the result is false.
  tar: (paths, args) => {
    const mode = args.find((arg) => arg.startsWith('-')) ?? '';
    const action = mode.includes('c') ? 'create_archive' : mode.includes('x') && 'extract_archive';
    return paths.length > 0 && action && onPaths(action)(paths, args);
  },
  'npm pnpm yarn bun': ([, ...packages], [command = '']) =>
    /^(?:add|install|i)$/.test(command) && operation('install', labelled('target', ...packages)),
  install: onPaths('install'),
  // The subcommand is read from the first raw argument, so an option placed before it leads to no
  // description. "git push origin main" gives origin as the remote and main as the branch.
  git: ([, first, second], args) => {
    switch (args[0]?.toLowerCase()) {
      case 'clean':
        return operation('git_clean');
      case 'reset':
        return args.includes('--hard') && operation('git_reset_hard', labelled('revision', first));
      case 'push':
        return operation('git_push', labelled('remote', first), labelled('branch', second));
      case 'switch':
      case 'checkout':
        return operation('git_switch', labelled('branch', first));
      default:
        return undefined;
    }
  },
};

/**
 * Each space-separated name gets its own entry. A Map finds nothing for a program called
 * "constructor", where a plain object would return an inherited member.
 */
const RULES: ReadonlyMap<string, Rule> = new Map(
  Object.entries(TABLE).flatMap(([names, rule]) => names.split(' ').map((name) => [name, rule] as const)),
);

/**
 * Prefixes are peeled off until the program itself is in front. "A=1 sudo env B=2 /bin/rm -r
 * build" loses A=1, sudo, env and B=2; the rule for rm then sees the option "-r" and reports
 * delete_folder on build.
 */
export function operationFromTokens(tokens: readonly string[]): ShellOperation | undefined {
  const rest = [...tokens];
  // The loop ends when the tokens run out, because none of the patterns passed in matches an empty
  // string. A new pattern must keep to that.
  const skip = (pattern: RegExp) => {
    while (pattern.test(rest[0] ?? '')) rest.shift();
  };
  skip(ASSIGNMENT);
  skip(/^(?:command|sudo)$/i);
  if (rest[0]?.toLowerCase() === 'env') {
    rest.shift();
    skip(/^(?:-|[A-Za-z_]\w*=)/);
  }
  const [executable = '', ...args] = rest;
  const positional = args.filter((arg) => !arg.startsWith('-') && arg !== '*');
  return RULES.get(basename(executable).toLowerCase())?.(positional, args) || undefined;
}
