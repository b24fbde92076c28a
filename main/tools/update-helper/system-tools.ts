import { spawn } from 'node:child_process';
import process from 'node:process';
import { runProcess } from '../../support/child-process.ts';
import { powershellCommand, powershellString } from '../../support/windows-powershell.ts';

// oxlint-disable-next-line ostrel/real-system -- a program of its own, without a desktop layer to ask
export const IS_WINDOWS = process.platform === 'win32';

const TOOL_TIMEOUT_MS = 540_000;

/** What the helper needs of the system. */
export interface HelperTools {
  /** Returns what the program wrote to both streams; rejects unless it ends with 0. */
  run(program: string, words: readonly string[], signal?: AbortSignal): Promise<string>;
  /** Returns what closes the window again. */
  showWindow(title: string, text: string): () => void;
}

export const systemTools: HelperTools = {
  async run(program, words, signal) {
    const { code, stdout, stderr } = await runProcess(program, words, {
      env: process.env,
      timeoutMs: TOOL_TIMEOUT_MS,
      signal,
    });
    if (code !== 0) throw new Error(`${program} ended with ${code}.`);
    return `${stdout.toString()}${stderr.toString()}`;
  },
  showWindow(title, text) {
    const [program, words] = windowCommand(title, text);
    const window = spawn(program, words, { stdio: 'ignore', detached: true, windowsHide: true });
    // An update is not given up for want of its window.
    window.on('error', () => undefined).unref();
    return () => void window.kill();
  },
};

function windowCommand(title: string, text: string): readonly [string, readonly string[]] {
  if (IS_WINDOWS) {
    const box = `[Windows.Forms.MessageBox]::Show(${powershellString(text)}, ${powershellString(title)})`;
    return powershellCommand(`Add-Type -AssemblyName System.Windows.Forms; ${box}`);
  }
  const dialog = 'display dialog (item 2 of given) with title (item 1 of given) buttons {"OK"}';
  return ['/usr/bin/osascript', ['-e', 'on run given', '-e', dialog, '-e', 'end run', title, text]];
}
