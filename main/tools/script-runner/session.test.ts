/*
 * Runs whole scripts through a Session and checks the one message that comes back. `run` sends a
 * `run` message, takes the first text the session sends and fails if that is a call instead of the
 * result. The table checks that the line the session puts before the code does not show in
 * reported positions, and the last test checks the size limits on calls and error messages.
 */
import { expect, test } from 'vitest';
import type { RunnerMessage } from '../../scripts/protocol.ts';
import { Session } from './session.ts';
import { MAX_STRING_LENGTH } from './values/limits.ts';

/** The result of a script that gets no call through to the host. */
async function run(code: string, { input = '' } = {}) {
  const text = await new Promise<string>((send) => {
    new Session(send).receive({
      type: 'run',
      code,
      tools: ['send'],
      globals: [],
      input,
      limits: { timeoutMs: 180_000 },
    });
  });
  const message = JSON.parse(text) as RunnerMessage;
  if (message.type !== 'done') throw new Error('The host was called.');
  return message.result;
}

test.each([
  ['', { value: null }],
  [
    ')',
    {
      error: { kind: 'ParseError', message: expect.stringMatching(/\(1:0\)\. If this is TypeScript syntax/) },
    },
  ],
  [
    'import fs from "fs"',
    { error: { kind: 'ParseError', message: expect.stringMatching(/^Imports aren't available/) } },
  ],
  [
    '1 + a',
    {
      error: {
        message: "ReferenceError: Unknown identifier 'a'. (line 1, col 5)",
        location: { line: 1, column: 5 },
      },
    },
  ],
  ['\n  a', { error: { location: { line: 2, column: 3 } } }],
  [
    'throw new Error("Slot (1:45) is taken (1:45)")',
    { error: { message: 'Error: Slot (1:45) is taken (1:45)' } },
  ],
  ['(async () => a)(); 1', { warnings: [expect.stringMatching(/\(line 1, col 14\)$/)] }],
])('positions are those of the script: %j', async (code, expected) => {
  // The line separator in the input would count as a line break if it reached the parser
  // unescaped, and the expected line numbers would be off by one.
  expect(await run(code, { input: 'one\u2028line' })).toMatchObject(expected);
});

test('neither an input nor an error floods the host', async () => {
  const result = await run(`
    const text = 'x'.repeat(2 ** 24);
    await tools.send([text, text, text, text]).catch(({ message }) => console.log(message));
    throw [text];`);
  expect(result.logs).toEqual(['The input is too large for a call.']);
  // If the script succeeded, the left side would be `true`, which is not the expected length, so
  // the test fails in that case too.
  expect(result.ok || result.error.message.length).toBe(MAX_STRING_LENGTH);
});
