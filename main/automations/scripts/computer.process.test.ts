/*
 * Tests the driver of a script from start to close against a real MCP server in a child process,
 * with the system's access simulated.
 */
import path from 'node:path';
import process from 'node:process';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ROOT } from '../../../tooling/tool.ts';
import { ScriptComputer } from './computer.ts';

const NEVER = new AbortController().signal;
const EVERYTHING = path.join(ROOT, 'node_modules/@modelcontextprotocol/server-everything/dist/index.js');

test('a script’s driver starts with its first call, obeys the system’s access, and ends with the script', async () => {
  // An object, so that the test can change the state between calls.
  const access = { state: 'denied' };
  const start = vi.fn<() => Promise<any>>(async () => ({
    command: [process.execPath, EVERYTHING],
    environment: {},
  }));
  const computer = new ScriptComputer({ start, accessibility: () => access.state });
  // Ends the child process even when an expectation fails.
  onTestFinished(() => computer.close());
  const echo = () => computer.call('echo', { message: 'hello' }, NEVER);
  await expect(echo()).rejects.toThrow('Accessibility is off');
  access.state = 'granted';
  // Two calls at once must share one start, which the next line checks.
  expect(await Promise.all([echo(), echo()])).toEqual(['Echo: hello', 'Echo: hello']);
  expect(start).toHaveBeenCalledOnce();
  await computer.close();
  await expect(echo()).rejects.toThrow('The script has ended.');
});
