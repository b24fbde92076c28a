import path from 'node:path';
import { runProcess } from '../../support/child-process.ts';
import { windowsSystemRoot } from '../../support/windows-root.ts';

const TOOL_TIMEOUT_MS = 4000;

type RunTool = typeof runWindowsTool;

/** Linked folders are checked all the time; one try for each path is enough. */
const unhidden = new Set<string>();

async function runWindowsTool(program: string, words: readonly string[]): Promise<void> {
  const root = windowsSystemRoot();
  const options = { env: { SystemRoot: root, WINDIR: root }, timeoutMs: TOOL_TIMEOUT_MS };
  const result = await runProcess(program, words, options).catch(() => null);
  if (result?.code !== 0) throw new Error('Windows file attribute unavailable');
}

async function setHiddenAttribute(file: string, change: '+h' | '-h', run: RunTool): Promise<void> {
  const program = path.win32.join(windowsSystemRoot(), 'System32', 'attrib.exe');
  await run(program, [change, file]).catch(() => undefined);
}

/** Does nothing off Windows, and never fails. */
export async function hideWindowsFile(file: string, platform: string, run = runWindowsTool): Promise<void> {
  if (platform === 'win32') await setHiddenAttribute(file, '+h', run);
}

/** Does nothing off Windows, and never fails. */
export async function unhideWindowsFile(file: string, platform: string, run = runWindowsTool): Promise<void> {
  if (platform !== 'win32' || unhidden.has(file)) return;
  unhidden.add(file);
  await setHiddenAttribute(file, '-h', run);
}
