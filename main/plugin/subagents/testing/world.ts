import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import type { EnginePrompt } from '../../../contracts/engine/calls.ts';
import type { EngineMessage, EngineSession } from '../../../contracts/engine/parts.ts';
import type { CapabilityRequestInput } from '../../../governance/bridge.ts';
import { raceSignal } from '../../../support/wait.ts';
import { createSubagentHooks } from '../hooks.ts';
import { SubagentJournal } from '../journal.ts';

export const directory = '/work';
const MODEL = { providerID: 'provider', modelID: 'model' };
export const session = (id: string, parentID?: string) =>
  ({ id, parentID, directory, title: id, time: { created: 1, updated: 1 } }) as EngineSession;

/** An engine and a desktop that outlive plugin instances. A chat answers at once, unless it is held. */
export async function subagentWorld() {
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
    settled: (timeout = 20_000) =>
      vi.waitFor(async () => expect(await journal.list()).toEqual([]), { timeout, interval: 5 }),
    /** `reach` stands between the plugin and all that is not its own. */
    start: (reach = <World extends object>(world: World) => world) => {
      const hooks = createSubagentHooks({
        client: reach(client),
        directory,
        request: reach({ request }).request,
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
