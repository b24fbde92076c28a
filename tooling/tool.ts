/*
 * Runs the scripts of installed packages as child processes in the project's root and resolves
 * with exit code and output. A tool that fails still resolves; only a process error, such as a
 * failed start, rejects.
 */
import { spawn } from 'node:child_process';
import path from 'node:path';
import process from 'node:process';

export const ROOT = path.resolve(import.meta.dirname, '..');

interface ToolResult {
  readonly code: number;
  readonly output: string;
}

/** Runs a program of the installed packages with this Node.js and gathers what it prints. */
export function runTool(
  script: string,
  args: readonly string[],
  options: { readonly live?: boolean; readonly env?: NodeJS.ProcessEnv } = {},
): Promise<ToolResult> {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [path.join(ROOT, 'node_modules', script), ...args], {
      cwd: ROOT,
      env: { ...process.env, FORCE_COLOR: '0', ...options.env },
      stdio: options.live ? ['ignore', 'inherit', 'inherit'] : ['ignore', 'pipe', 'pipe'],
    });
    let output = '';
    // In live mode both streams are null, so the output stays empty.
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => (output += text));
    }
    // Keeps a tool from outliving this process. The listener is taken off when the child ends, so
    // that many runs don't pile them up.
    const end = () => child.kill();
    process.once('exit', end);
    child.on('error', reject);
    child.on('exit', (code) => {
      process.off('exit', end);
      // The code is null when a signal ended the child, which counts as failure.
      resolve({ code: code ?? 1, output });
    });
  });
}
