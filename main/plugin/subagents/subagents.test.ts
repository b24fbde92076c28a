import { readdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { sha256 } from '../../support/digest.ts';
import { directory, session, subagentWorld } from './testing/world.ts';

const until = (check: () => void) => vi.waitFor(check, { timeout: 20_000 });

test('a call that is delivered twice runs once, and may not change', async () => {
  const { start, desktop, prompts } = await subagentWorld();
  const { delegate } = start();
  const [first, second] = await Promise.all([delegate(), delegate()]);
  expect(second).toBe(first);
  expect(first).toMatchObject({ output: '{"status":"completed","output":"child1 is done"}' });
  await expect(delegate({ prompt: 'Other' })).rejects.toThrow('changed during redelivery');
  expect([desktop.phases, prompts('child1').length, prompts('parent')]).toEqual([
    ['pending', 'delivered'],
    1,
    [],
  ]);
});

test.each(['build', 'secret', 'nobody'])('the agent "%s" cannot be started', async (agent) => {
  await expect((await subagentWorld()).start().delegate({ agent })).rejects.toThrow(
    `Unavailable subagent: ${agent}`,
  );
});

test('a runtime that stays open for weeks still starts helpers', async () => {
  const { delegate } = (await subagentWorld()).start();
  const calls = Array.from({ length: 1024 }, (_, call) => delegate({ agent: 'nobody' }, `call ${call}`));
  await Promise.allSettled(calls);
  expect(await delegate()).toMatchObject({ output: expect.stringContaining('is done') });
});

test('results reach the parent one at a time', async () => {
  const { start, hold, prompts, desktop, settled } = await subagentWorld();
  const parent = hold('parent');
  const { delegate } = start();
  await delegate({ background: true }, 'one');
  await delegate({ background: true }, 'two');
  await until(() => expect([prompts('child2').length, prompts('parent').length]).toEqual([1, 1]));
  parent.resolve();
  await settled();
  expect(desktop.phases.filter((phase) => phase !== 'pending')).toEqual([
    'delivering',
    'delivered',
    'delivering',
    'delivered',
  ]);
});

test.each(['while the parent answers', 'before the desktop is told'])(
  'a restart %s repeats neither work nor answer',
  async (moment) => {
    const { start, hold, release, prompts, answers, desktop, settled } = await subagentWorld();
    if (moment === 'while the parent answers') hold('parent');
    else desktop.refuse = (phase) => (phase === 'delivered' ? new Error('lost') : undefined);
    const { hooks, delegate } = start();
    await delegate({ background: true });
    await until(() => expect(prompts('parent')).toHaveLength(1));
    await hooks.dispose?.();

    release('parent');
    desktop.refuse = () => undefined;
    start();
    await settled();
    expect(prompts('parent')).toEqual([expect.stringContaining('child1 is done')]);
    expect([answers('child1'), answers('parent'), desktop.phases.at(-1)]).toEqual([1, 1, 'delivered']);
  },
);

test('a restart does not begin an answer again that the member stopped', async () => {
  const { start, hold, release, prompts, answers, desktop, settled } = await subagentWorld();
  const parent = hold('parent');
  const { hooks, delegate } = start();
  await delegate({ background: true });
  await until(() => expect(prompts('parent')).toHaveLength(1));
  parent.reject(new Error('stopped'));
  await until(() => expect(answers('parent')).toBe(1));
  desktop.refuse = () => new CapabilityFailure('task_execution_inactive');
  await hooks.dispose?.();
  release('parent');
  start();
  await settled();
  expect(answers('parent')).toBe(1);
});

test('a result that the desktop does not want any more is dropped', async () => {
  const { start, prompts, desktop, settled } = await subagentWorld();
  desktop.refuse = (phase) =>
    phase === 'delivering' ? new CapabilityFailure('task_execution_inactive') : undefined;
  await start().delegate({ background: true });
  await settled();
  expect(prompts('parent')).toEqual([]);
});

test('a job that the model was told had failed never runs, and the desktop stops waiting for it', async () => {
  const { start, prompts, desktop, settled } = await subagentWorld();
  desktop.refuse = () => new CapabilityFailure('unavailable');
  const { hooks, delegate } = start();
  await expect(delegate()).rejects.toThrow(CapabilityFailure);

  desktop.refuse = () => undefined;
  await hooks.event?.({
    event: { type: 'session.status', properties: { sessionID: 'parent', status: { type: 'idle' } } },
  });
  await settled();
  expect([prompts('child1'), desktop.phases.at(-1)]).toEqual([[], 'delivered']);
  expect(prompts('parent')).toEqual([expect.stringContaining('was not started')]);
});

test.each([
  ['child1', [expect.stringContaining('archived or deleted')], 'delivered'],
  ['parent', [], 'cancelled'],
])('when %s is deleted, the work stops and the parent hears of it if it can', async (id, notices, phase) => {
  const { start, hold, sessions, prompts, desktop, settled } = await subagentWorld();
  hold('child1');
  const { hooks, delegate } = start();
  await delegate({ background: true });
  await until(() => expect(prompts('child1')).toHaveLength(1));
  sessions.delete(id);
  await hooks.event?.({ event: { type: 'session.deleted', properties: { info: session(id) } } });
  await settled();
  expect([prompts('parent'), desktop.phases.at(-1)]).toEqual([notices, phase]);
});

test('a damaged journal is set aside', async () => {
  const { start, state } = await subagentWorld();
  const { delegate } = start();
  await delegate();
  const [folder, name] = [path.join(state, 'ostrel-subagents'), `${sha256(`member:${directory}`)}.json`];
  await writeFile(path.join(folder, name), '[{"id":');
  await delegate({}, 'next');
  expect((await readdir(folder)).toSorted()).toEqual([name, `${name}.damaged`]);
});
