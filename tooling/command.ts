import process from 'node:process';

/** A fault whose message is meant for the developer as it stands. */
export class CommandError extends Error {}

const REASONS: Readonly<Record<string, string>> = {
  ENOSPC: 'The disk is full. Make some room, then try again.',
  EROFS: 'A folder cannot be written to: its disk is read-only.',
  EACCES: 'A file or folder belongs to somebody else.',
};

function explain(error: unknown): string {
  if (error instanceof CommandError) return error.message;
  const { code, path, port } = error as NodeJS.ErrnoException & { port?: number };
  if (code === 'EADDRINUSE')
    return `Port ${port} is in use by another program. Stop that one, then try again.`;
  const reason = code === undefined ? undefined : REASONS[code];
  if (reason !== undefined) return path === undefined ? reason : `${reason} (${path})`;
  // A failed build names its faults itself; where in the bundler it noticed them helps nobody.
  if (error instanceof Error && 'errors' in error) return error.message;
  return error instanceof Error ? (error.stack ?? error.message) : String(error);
}

interface CommandContext {
  /** The task runs, for ten seconds at most, before everything ends because the launcher was killed. */
  readonly beforeEnd: (task: () => Promise<unknown>) => void;
}

const LAST_TASK_MS = 10_000;

/** Runs one command of the launcher: its words in, its exit code out, a sentence when it fails. */
export async function runCommand(
  main: (words: readonly string[], context: CommandContext) => Promise<number>,
): Promise<void> {
  let lastTask: () => Promise<unknown> = async () => {};
  endWithLauncher(() => lastTask());
  try {
    process.exitCode = await main(process.argv.slice(2), { beforeEnd: (task) => void (lastTask = task) });
  } catch (error) {
    // Whatever the command had opened before it failed must not keep it waiting.
    process.stderr.write(`${explain(error)}\n`, () => process.exit(1));
  }
}

/** Ends this program, and all that it started, when the launcher is gone, however it went. */
function endWithLauncher(lastTask: () => Promise<unknown>): void {
  if (!process.connected) return;
  process.once('disconnect', () => {
    const end = () => {
      try {
        process.kill(-process.pid, 'SIGKILL');
      } catch {
        process.exit(1);
      }
    };
    setTimeout(end, LAST_TASK_MS);
    lastTask().then(end, end);
  });
  process.channel?.unref();
}
