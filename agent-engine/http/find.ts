/*
 * Searches a folder with ripgrep and returns up to 100 matches with path, line number and text.
 */
import { EngineRefusal } from '../../main/contracts/engine/calls.ts';
import { runProcess } from '../../main/support/child-process.ts';
import { childEnvironment } from '../tools/processes.ts';

const TIMEOUT_MS = 10_000;
const MAX_MATCHES = 100;
const NOTHING_FOUND = 1;

export async function findInFiles(directory: string, pattern: string, signal: AbortSignal) {
  if (!pattern) throw new EngineRefusal('BadRequestError', 'A pattern is needed.');
  const words = [
    '--no-config',
    '--line-number',
    '--null',
    '--hidden',
    '--no-ignore-parent',
    '--max-columns=500',
  ];
  const { code, stdout, stopped } = await runProcess('rg', [...words, '--regexp', pattern, '.'], {
    cwd: directory,
    env: childEnvironment(),
    timeoutMs: TIMEOUT_MS,
    signal,
  });
  // Exit code 1 means no match, which gives an empty list. Output cut at its limit still counts as
  // a result.
  if (code !== 0 && code !== NOTHING_FOUND && stopped !== 'output-limit') {
    throw new EngineRefusal('UnknownError', 'The search failed.');
  }
  return [...stdout.toString().matchAll(/^(.+)\0(\d+):(.*)\r?\n/gm)]
    .slice(0, MAX_MATCHES)
    .map(([, path, line, text]) => ({ path, line: Number(line), text }));
}
