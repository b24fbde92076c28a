import path from 'node:path';
import process from 'node:process';
import { runProcess } from './child-process.ts';
import { windowsSystemRoot } from './windows-root.ts';

const MAX_OUTPUT_BYTES = 1024 * 1024;
const SWITCHES = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-InputFormat', 'None'];

/** A string that no value can end: PowerShell takes the four typographic single quotes for quotes, too. */
export function powershellString(value: string): string {
  return `'${value.replace(/['\u2018-\u201b]/g, '$&$&')}'`;
}

/** The program and arguments that run a script with the system's own PowerShell. */
export function powershellCommand(script: string): readonly [string, readonly string[]] {
  const program = path.win32.join(windowsSystemRoot(), 'System32/WindowsPowerShell/v1.0/powershell.exe');
  return [program, [...SWITCHES, '-Command', script]];
}

/** Returns the script's standard output. */
export async function runWindowsPowerShell(script: string, timeoutMs: number): Promise<string> {
  // A module path inherited from a newer PowerShell would break the built-in modules.
  const env = Object.fromEntries(
    Object.entries(process.env).filter(([name]) => !/^PSModulePath$/i.test(name)),
  );
  const result = await runProcess(...powershellCommand(script), {
    env,
    timeoutMs,
    maxOutputBytes: MAX_OUTPUT_BYTES,
  }).catch(() => null);
  if (result?.code !== 0 || result.stopped !== null) throw new Error('Windows PowerShell did not complete');
  return result.stdout.toString();
}
