import { spawn, type ChildProcess } from 'node:child_process';
import process from 'node:process';
import type { Readable } from 'node:stream';

interface Display {
  readonly name: string;
  /** The process of the window manager. */
  readonly managerId: number;
  stop(): void;
}

/** Ends the server when its own input closes, and so also when the process that started it was killed. */
const LEASH = `Xvfb -displayfd 3 -screen 0 1600x1000x24 -nolisten tcp & server=$!
exec 3>&-
read _
kill $server`;

/** A screen that nobody sees, with a window manager; null where the programs for it are missing. */
export async function startDisplay(): Promise<Display | null> {
  const server = spawn('sh', ['-c', LEASH], { stdio: ['pipe', 'ignore', 'ignore', 'pipe'] });
  const number = (await readUntil('\n', server, server.stdio[3] as Readable)).trim();
  const stop = () => void server.stdin?.end();
  const name = `:${number}`;
  if (number !== '') {
    // Ends with its screen. Windows that open before it is ready would keep places of their own.
    const manager = spawn('openbox', ['--sm-disable', '--startup', 'echo ready'], {
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...process.env, DISPLAY: name },
    });
    if ((await readUntil('ready', manager, manager.stdout)) !== '')
      return { name, managerId: manager.pid!, stop };
  }
  stop();
  return null;
}

/** What a program says up to this text; nothing when it ends before or cannot start. */
function readUntil(end: string, program: ChildProcess, output: Readable): Promise<string> {
  return new Promise((resolve) => {
    let text = '';
    output.setEncoding('utf8');
    output.on('data', (piece: string) => {
      text += piece;
      if (text.includes(end)) resolve(text);
    });
    output.once('close', () => resolve(''));
    program.once('error', () => resolve(''));
  });
}
