/*
 * Runs one shell command for the model once permission is given, and reports on it while it runs.
 * Plugins can add environment variables, launcher words and a closing note around the run. The
 * watcher joins both pipes into one text, sends previews through the context, and ends on exit,
 * timeout or abort. The gathered text goes back as the output, and its tail as metadata.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { z } from 'zod';
import type { FoundFiles, ShellMetadata } from '../../main/contracts/engine/parts.ts';
import { tool, type ToolContext } from '../../main/contracts/engine/tool.ts';
import type { SupervisedProcess } from '../../main/support/child-process.ts';
import { filesNamedIn } from '../../main/support/snapshots/found-files.ts';
import { settlesWithin } from '../../main/support/wait.ts';
import type { Plugins } from '../instances/plugins.ts';
import { requireReach, statOf } from './paths.ts';
import { commandEnvironment, type Commands } from './processes.ts';

const DEFAULT_TIMEOUT_MS = 120_000;
const MAX_OUTPUT_LENGTH = 4 * 1024 * 1024;
const MAX_PREVIEW_LENGTH = 16_000;
const PREVIEW_INTERVAL_MS = 200;
/** A background process may keep the pipes open for ever. */
const DRAIN_MS = 200;

/** `savedOutputs` returns the files with long results that the chat knows of. */
export function bashTool(commands: Commands, plugins: Plugins, savedOutputs: () => readonly string[]) {
  return tool({
    description:
      'Run a shell command in the working folder and return what it printed. Each call is a new shell without ' +
      'input; it is stopped after 2 minutes unless you give a timeout. Quote paths with spaces. ' +
      'To read, search or change files, prefer the tools made for that.',
    args: {
      command: z.string().min(1).describe('The command to execute'),
      timeout: z.int().positive().optional().describe('In milliseconds'),
      workdir: z.string().optional().describe('Where to run it; by default the working folder'),
      description: z.string().optional().describe('What it does, in a few words'),
    },
    async execute({ command, timeout = DEFAULT_TIMEOUT_MS, workdir = '.', description }, context) {
      const { sessionID, callID } = context;
      const cwd = path.resolve(context.directory, workdir);
      await requireReach(cwd, context);
      await context.ask({
        permission: 'bash',
        patterns: [command],
        always: [command],
        metadata: { command },
      });
      if (!(await statOf(cwd))?.isDirectory()) throw new Error(`The folder does not exist: ${cwd}`);
      const { env } = await plugins.run('shell.env', { sessionID, callID }, { env: {} });
      // The question may have been open for long. A turn stopped meanwhile ends here, before
      // `shell.start`, so no `shell.end` is owed.
      context.abort.throwIfAborted();

      const start = { sessionID, callID, savedOutputs: savedOutputs() };
      const { launcher } = await plugins.run('shell.start', start, { launcher: [] });
      // Plugins can write into this object during `shell.end`, so its note is read only
      // afterwards. The `finally` runs them also when the command could not be started.
      const after = { note: '' };
      let result: ShellMetadata;
      try {
        // Launcher words go in front: with ['a', 'b'] the program is 'a', and 'b', the shell, '-c'
        // and the command become its arguments.
        const [program = '', ...words] = [...launcher, ...shellInvocation(command)];
        const found = await filesNamedIn(command, cwd);
        const running = await commands.start(program, words, cwd, commandEnvironment(env));
        result = await watch(running, { timeout, found }, context);
      } finally {
        await plugins.run('shell.end', { sessionID, callID }, after);
      }
      const { output, ...ending } = result;
      const note = ending.outcome === 'timed_out' ? `\n(The command was stopped after ${timeout} ms.)` : '';
      const metadata: ShellMetadata = { ...ending, output: output.slice(-MAX_PREVIEW_LENGTH) };
      return { title: description ?? command, output: output + note + after.note, metadata };
    },
  });
}

/** Only shells whose syntax the tool policy can read; the member's own may be another. */
function shellInvocation(command: string): string[] {
  if (process.platform === 'win32')
    return ['powershell.exe', '-NoProfile', '-NonInteractive', '-Command', command];
  const shells = [process.env['SHELL'] ?? '', '/bin/bash'];
  return [
    shells.find((shell) => /\/(?:bash|zsh)$/.test(shell) && existsSync(shell)) ?? '/bin/sh',
    '-c',
    command,
  ];
}

async function watch(
  running: SupervisedProcess,
  { timeout, found }: { readonly timeout: number; readonly found: FoundFiles },
  context: ToolContext,
): Promise<ShellMetadata> {
  const pipes = [running.child.stdout, running.child.stderr];
  // Listened for from the start, since a `close` that came before the listener would be missed.
  const closed = once(running.child, 'close');
  const startedAt = Date.now();
  let output = '';
  let isCut = false;
  let previewTimer: NodeJS.Timeout | undefined;
  const preview = (ending?: Pick<ShellMetadata, 'exit' | 'outcome'>) => {
    clearTimeout(previewTimer);
    previewTimer = undefined;
    const metadata = { ...ending, startedAt, found, output: output.slice(-MAX_PREVIEW_LENGTH) };
    context.metadata({ metadata });
  };
  const collect = (text: string) => {
    output += text;
    // The text may grow to twice the limit, 8,388,608 UTF-16 units, before it is cut to its last
    // 4,194,304. So a long output is sliced once per 4 Mi of new text, not at each chunk.
    if (output.length > 2 * MAX_OUTPUT_LENGTH) [output, isCut] = [output.slice(-MAX_OUTPUT_LENGTH), true];
    // One timer at a time: chunks that arrive within 200 ms share a preview, and the next chunk
    // after it starts a new timer.
    previewTimer ??= setTimeout(preview, PREVIEW_INTERVAL_MS);
  };
  // A stopped turn does not wait for this call, so what is known is reported at once.
  const cancel = () => {
    preview({ exit: null, outcome: 'cancelled' });
    void running.stop();
  };
  // The decoder holds back a character that is split between two chunks.
  for (const pipe of pipes) pipe.setEncoding('utf8').on('data', collect);
  // A signal that has already aborted fires no event, so this case is handled by hand.
  if (context.abort.aborted) cancel();
  context.abort.addEventListener('abort', cancel);

  const inTime = await settlesWithin(running.exited, timeout);
  if (!inTime) await running.stop();
  // A process can exit before its last output is read; `close` comes once the pipes have ended
  // too.
  await settlesWithin(closed, DRAIN_MS);
  context.abort.removeEventListener('abort', cancel);
  clearTimeout(previewTimer);
  // The pipes keep flowing, so that a background process can go on writing.
  for (const pipe of pipes) pipe.off('data', collect).resume();

  if (isCut) output = `(Earlier output was dropped.)\n${output}`;
  if (!inTime) return { startedAt, found, output, exit: null, outcome: 'timed_out' };
  // A process ended by a signal has no exit code, which gives 'unknown' and not 'failed'.
  const exit = running.child.exitCode;
  return {
    startedAt,
    found,
    output,
    exit,
    outcome: exit === null ? 'unknown' : exit === 0 ? 'succeeded' : 'failed',
  };
}
