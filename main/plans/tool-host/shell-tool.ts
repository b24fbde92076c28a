// The tool "bash", which stands in for the agent's own command tool so that its output streams into the chat.
import path from 'node:path';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { planShell, runPlanShell } from '../process/shell.ts';
import { filesNamedIn } from '../../support/snapshots/found-files.ts';
import { finiteNumber } from '../runners/fields.ts';
import type { ListedTool, ToolOutcome } from './folder.ts';
import type { PlanSessionShell } from './types.ts';

export const SHELL_TOOL = 'bash';

const PLAN_SHELL_DEFAULT_TIMEOUT_MS = 120_000;
const PLAN_SHELL_MAX_TIMEOUT_MS = 600_000;

const PLAN_SHELL_INPUT_SCHEMA = {
  type: 'object',
  properties: {
    command: { type: 'string', description: 'The command to execute' },
    timeout: {
      type: 'number',
      description: `Optional timeout in milliseconds (default ${PLAN_SHELL_DEFAULT_TIMEOUT_MS}, at most ${PLAN_SHELL_MAX_TIMEOUT_MS})`,
    },
    workdir: {
      type: 'string',
      description: "The folder to run the command in. Defaults to the chat's folder.",
    },
    description: {
      type: 'string',
      description: 'Clear, concise description of what this command does in 5-10 words.',
    },
  },
  required: ['command', 'description'],
  additionalProperties: false,
};

const SHELL_NAMES = {
  posix: 'a POSIX shell',
  powershell: 'Windows PowerShell (use its syntax, not that of bash)',
};

export function shellTool({ environment, windowsBash }: PlanSessionShell): ListedTool {
  const shell = SHELL_NAMES[planShell(environment, windowsBash).kind];
  return {
    name: SHELL_TOOL,
    description: `Runs a command in ${shell} on the user's computer and returns its output. Every call starts a new shell without input, so use workdir instead of cd and avoid interactive programs. Only the end of a long output is kept. Read, write and search files with the file tools instead.`,
    inputSchema: PLAN_SHELL_INPUT_SCHEMA,
  };
}

interface ShellCall {
  readonly shell: PlanSessionShell;
  /** Returns the words that keep the command to its places. */
  readonly onStart: () => Promise<readonly string[]>;
  /** Returns what the agent has to know beside the output. */
  readonly onEnd: () => Promise<string>;
  readonly directory: string;
  /** As the policy approved them. */
  readonly args: PlainRecord;
  readonly signal: AbortSignal;
  readonly onProgress: (progress: Omit<ToolOutcome, 'result'>) => void;
}

export async function runShellTool({
  shell,
  onStart,
  onEnd,
  directory,
  args,
  signal,
  onProgress,
}: ShellCall): Promise<ToolOutcome> {
  const textOf = (name: string) => (typeof args[name] === 'string' ? args[name] : '');
  const command = textOf('command');
  if (command.trim() === '') throw new Error('Invalid tool arguments.');
  const description = textOf('description');
  const timeout = finiteNumber(args['timeout']) ?? 0;
  // The policy judged a relative folder against the chat's folder too.
  const cwd = path.resolve(directory, textOf('workdir'));
  const launcher = await onStart();
  // Later than the call's own start by as long as the agent wrote it and the member thought about its card.
  const started = { startedAt: Date.now(), found: await filesNamedIn(command, cwd) };
  let note = '';
  const { output, exitCode } = await runPlanShell({
    shell: planShell(shell.environment, shell.windowsBash),
    launcher,
    command,
    cwd,
    environment: shell.environment,
    timeoutMs: timeout > 0 ? Math.min(timeout, PLAN_SHELL_MAX_TIMEOUT_MS) : PLAN_SHELL_DEFAULT_TIMEOUT_MS,
    signal,
    onOutput: (soFar) =>
      onProgress({ title: description, metadata: { ...started, output: soFar, description } }),
  }).finally(async () => {
    note = await onEnd();
  });
  const text = `${output || '(no output)'}${exitCode ? `\n\nExit code: ${exitCode}` : ''}${note}`;
  return {
    result: { content: [{ type: 'text', text }] },
    title: description,
    metadata: { ...started, output, exit: exitCode, description },
  };
}
