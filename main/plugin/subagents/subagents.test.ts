import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { EnginePrompt } from '../../contracts/engine/calls.ts';
import type { EngineMessage, EngineSession } from '../../contracts/engine/parts.ts';
import type { CapabilityRequestInput } from '../../governance/bridge.ts';
import { sha256 } from '../../support/digest.ts';
import { raceSignal } from '../../support/wait.ts';
import { createSubagentHooks } from './hooks.ts';
import { SubagentJournal } from './journal.ts';

const directory = '/work';
const MODEL = { providerID: 'provider', modelID: 'model' };
const session = (id: string, parentID?: string) =>
  ({ id, parentID, directory, title: id, time: { created: 1, updated: 1 } }) as EngineSession;

/** An engine and a desktop that outlive plugin instances. A chat answers at once, unless it is held. */
async function world() {
  const state = await mkdtemp(path.join(tmpdir(), 'subagents-'));
  vi.stubEnv('XDG_STATE_HOME', state);
  const sessions = new Map([['parent', session('parent')]]);
  const history: EngineMessage[] = [];
  const held = new Map<string, PromiseWithResolvers<void>>();
  const desktop = { phases: [] as string[], refuse: (_phase: string): Error | undefined => undefined };
  const messagesOf = (id: string) => history.filter(({ info }) => info.sessionID === id);
  const add = (info: object, parts: readonly object[]) =>
    history.at(history.push({ info, parts } as EngineMessage) - 1);
  add({ id: 'first', sessionID: 'parent', role: 'user', model: MODEL }, []);

  async function prompt(sessionID: string, { messageID: id, parts }: EnginePrompt, signal: AbortSignal) {
    if (!history.some(({ info }) => info.id === id))
      add({ id, sessionID, role: 'user', model: MODEL }, parts);
    const work = Promise.resolve(held.get(sessionID)?.promise).then(
      () => ({ finish: 'stop' }),
      () => ({ error: { name: 'MessageAbortedError' } }),
    );
    const end = await raceSignal(work, signal);
    const info = { sessionID, role: 'assistant', parentID: id, time: { completed: 1 }, ...MODEL, ...end };
    return add(info, [{ type: 'text', text: `${sessionID} is done` }]);
  }
  const answer = (data: unknown) => ({ data, response: { status: data ? 200 : 404 } });
  type Call = { path: { id: string }; body: EnginePrompt; signal: AbortSignal };
  const client = {
    app: {
      agents: async () =>
        answer([
          { name: 'general', mode: 'subagent' },
          { name: 'build', mode: 'primary' },
          { name: 'secret', mode: 'subagent', hidden: true },
        ]),
    },
    session: {
      get: async (call: Call) => answer(sessions.get(call.path.id)),
      messages: async (call: Call) => answer(messagesOf(call.path.id)),
      prompt: async (call: Call) => answer(await prompt(call.path.id, call.body, call.signal)),
      abort: async (call: Call) => held.get(call.path.id)?.reject(new Error('stopped')),
      async create() {
        const child = session(`child${sessions.size}`, 'parent');
        sessions.set(child.id, child);
        return answer(child);
      },
    },
  };
  async function request(asked: CapabilityRequestInput) {
    if (asked.action !== 'subagent.work') return;
    const refusal = desktop.refuse(asked.work.phase);
    if (refusal) throw refusal;
    desktop.phases.push(asked.work.phase);
  }
  const instances: ReturnType<typeof createSubagentHooks>[] = [];
  onTestFinished(async () => {
    for (const hooks of instances) await hooks.dispose?.();
    vi.unstubAllEnvs();
    await rm(state, { recursive: true });
  });
  const journal = new SubagentJournal(state, `member:${directory}`);
  return {
    state,
    desktop,
    sessions,
    hold: (id: string) => held.set(id, Promise.withResolvers()).get(id)!,
    release: (id: string) => held.delete(id),
    prompts: (id: string) =>
      messagesOf(id)
        .filter(({ info }) => info.role === 'user' && info.id !== 'first')
        .map(({ parts }) => JSON.stringify(parts)),
    answers: (id: string) => messagesOf(id).filter(({ info }) => info.role === 'assistant').length,
    settled: () => vi.waitFor(async () => expect(await journal.list()).toEqual([]), { timeout: 20_000 }),
    start: () => {
      const hooks = createSubagentHooks({
        client,
        directory,
        request,
        options: { subagentScope: 'member' },
      } as never);
      instances.push(hooks);
      const context = {
        sessionID: 'parent',
        messageID: 'm',
        agent: 'build',
        directory,
        ask: async () => undefined,
        metadata: () => undefined,
      };
      const delegate = (input: object = {}, callID = 'call') =>
        hooks.tool!['subagent']!.execute(
          { agent: 'general', description: 'Count', prompt: 'Count the bags', ...input },
          { ...context, callID, abort: new AbortController().signal },
        );
      return { hooks, delegate };
    },
  };
}

const until = (check: () => void) => vi.waitFor(check, { timeout: 20_000 });

test('a call that is delivered twice runs once, and may not change', async () => {
  const { start, desktop, prompts } = await world();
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
  await expect((await world()).start().delegate({ agent })).rejects.toThrow(`Unavailable subagent: ${agent}`);
});

test('a runtime that stays open for weeks still starts helpers', async () => {
  const { delegate } = (await world()).start();
  const calls = Array.from({ length: 1024 }, (_, call) => delegate({ agent: 'nobody' }, `call ${call}`));
  await Promise.allSettled(calls);
  expect(await delegate()).toMatchObject({ output: expect.stringContaining('is done') });
});

test('results reach the parent one at a time', async () => {
  const { start, hold, prompts, desktop, settled } = await world();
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
    const { start, hold, release, prompts, answers, desktop, settled } = await world();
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
  const { start, hold, release, prompts, answers, desktop, settled } = await world();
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
  const { start, prompts, desktop, settled } = await world();
  desktop.refuse = (phase) =>
    phase === 'delivering' ? new CapabilityFailure('task_execution_inactive') : undefined;
  await start().delegate({ background: true });
  await settled();
  expect(prompts('parent')).toEqual([]);
});

test('a job that the model was told had failed never runs, and the desktop stops waiting for it', async () => {
  const { start, prompts, desktop, settled } = await world();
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
  const { start, hold, sessions, prompts, desktop, settled } = await world();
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
  const { start, state } = await world();
  const { delegate } = start();
  await delegate();
  const [folder, name] = [path.join(state, 'ostrel-subagents'), `${sha256(`member:${directory}`)}.json`];
  await writeFile(path.join(folder, name), '[{"id":');
  await delegate({}, 'next');
  expect((await readdir(folder)).toSorted()).toEqual([name, `${name}.damaged`]);
});
