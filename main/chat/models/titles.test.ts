/*
 * Runs the title generator against a scripted gateway that returns a fixed chat completion. The
 * first test covers which answers become titles; the second checks from the recorded calls which
 * model was asked and how much text was sent.
 */
import { expect, test } from 'vitest';
import { json, scriptedServer } from '../../cloud/testing/scripted-server.ts';
import { scope } from '../testing/device.ts';
import { MODEL, SMALL_MODEL, TestPolicy } from '../testing/policy.ts';
import { createTaskTitleGenerator } from './titles.ts';

async function suggest(
  content: string,
  { finish = 'stop', modelIds = [MODEL, SMALL_MODEL], switches = false } = {},
) {
  const policy = Object.assign(new TestPolicy(), { modelIds });
  const { url, calls } = await scriptedServer(
    json({ choices: [{ message: { content }, finish_reason: finish }] }),
  );
  const generate = createTaskTitleGenerator({
    // With switches set, the scope stays current until the gateway has recorded a call, so it
    // changes while the answer is under way.
    isCurrent: () => !switches || calls.length === 0,
    catalog: () => policy.resolve(),
    capability: async () => 'token',
    gatewayUrl: url,
  });
  return {
    title: await generate(scope, 'x'.repeat(20_000), new AbortController().signal),
    sent: JSON.stringify(calls),
  };
}

test.each<[string, string | null, Parameters<typeof suggest>[1]?]>([
  [' “Order the sample bags” ', 'Order the sample bags'],
  ['One two three four five six seven', null],
  ['Order\nbags', null],
  ['Generating title...', null],
  ['Order the', null, { finish: 'length' }],
  ['Order the bags', null, { switches: true }],
])('the answer %j gives the title %j', async (answer, title, options) => {
  expect((await suggest(answer, options)).title).toBe(title);
});

test('the small model is asked with the start of the text, and the default one in its absence', async () => {
  const { sent } = await suggest('Title');
  // The run of at least 100 skips any stray x in the instructions; 16,000 of the 20,000 characters
  // must remain.
  expect([sent.includes(SMALL_MODEL), /x{100,}/.exec(sent)?.[0].length]).toEqual([true, 16_000]);
  expect((await suggest('Title', { modelIds: [MODEL] })).sent).toContain(MODEL);
});
