/*
 * Checks the transport that sends each chat either to the engine or to a plan's agent. The engine
 * here is a partial object whose sessions live in a map of titles, while the plan side is a
 * scripted one with real routing on top. The cases cover which side a chat belongs to, how its
 * title is written, and how forks, rewinds, deletions and events keep both sides in step.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { OpenCodeTransport, TransportSession } from '../harness/engine-transport.ts';
import { createPlanRoutingTransport } from './routing.ts';
import type { PlanTransportOptions } from './transport/options.ts';
import { CHAT, ScriptedPlan } from './transport/testing/scripted-plan.ts';

const DEFAULT_TITLE = 'New session - 2026-01-01T00:00:00.000Z';
const ENGINE_MODEL = { providerId: 'gateway', modelId: 'model' };

function setUp(options: Partial<PlanTransportOptions> = {}, more: Partial<OpenCodeTransport> = {}) {
  const plan = new ScriptedPlan('claude-code', options);
  const titles = new Map([[CHAT, DEFAULT_TITLE]]);
  // The title is looked up at each call, so a session read later shows a rename made meanwhile.
  // The engine knows of no rewind, hence the null.
  const session = (id: string) =>
    ({ id, title: titles.get(id), revertedMessageId: null }) as TransportSession;
  const engine: Partial<OpenCodeTransport> = {
    readSession: async (id) => session(id),
    // As any store of UTF-8 does.
    renameSession: async ({ sessionId, title }) => (
      titles.set(sessionId, title.toWellFormed()),
      session(sessionId)
    ),
    // The fork is entered in the map, so a test can see whether it was removed again.
    forkSession: async ({ title }) => (titles.set('ses_fork', title), session('ses_fork')),
    deleteSession: async ({ sessionId }) => void titles.delete(sessionId),
    listMessages: async () => [],
    ...more,
  };
  const routing = createPlanRoutingTransport(engine as Required<OpenCodeTransport>, plan.transport);
  return { plan, titles, routing, session, engine };
}

test('a chat stays on the side where it began', async () => {
  let isAvailable = true;
  // The other session already has a message in the engine, which is what ties it to that side.
  const listMessages = async ({ sessionId }: { sessionId: string }) =>
    sessionId === CHAT ? [] : [{} as never];
  const { plan, routing } = setUp({ planAvailable: () => isAvailable }, { listMessages });
  const send = (fields: object) => routing.sendPrompt(plan.prompt('two', fields));
  await expect(send({ sessionId: 'ses_engine' })).rejects.toMatchObject({ code: 'engine_locked' });
  await routing.sendPrompt(plan.prompt('one'));
  await expect(send({ model: ENGINE_MODEL })).rejects.toMatchObject({ code: 'engine_locked' });
  isAvailable = false;
  // The same request as before now gets a different error: a missing plan is reported ahead of the
  // lock.
  await expect(send({ model: ENGINE_MODEL })).rejects.toMatchObject({ code: 'plan_unavailable' });
  expect(plan.notices).toEqual([{ providerId: 'claude-plan', sessionId: CHAT, recheck: false }]);
});

// Each row gives the message, the title set at once, a rename by the member, and the title at the
// end. The emoji takes units 60 and 61, so a cut after 60 would split it; the expected title stops
// at 59. A message whose first line is empty keeps the default title, even once the model has
// answered.
test.for([
  [' Plan the week \r\nin detail', 'Plan the week', null, 'From the model'],
  [`${'a'.repeat(59)}😀 and more`, 'a'.repeat(59), null, 'From the model'],
  ['Plan the week', 'Plan the week', 'Mine', 'Mine'],
  ['\nNo first line', DEFAULT_TITLE, null, DEFAULT_TITLE],
] as const)('titles a chat that begins %j', async ([text, placeholder, renamed, final]) => {
  const { plan, titles, routing } = setUp();
  const written = Promise.withResolvers<string>();
  // The model's title is held back, so that the placeholder can be seen and a rename can come in
  // between.
  plan.runner.title = () => written.promise;
  await routing.sendPrompt(plan.prompt(text));
  // The title is written after sendPrompt has returned; one turn of the event loop lets that
  // pending work finish.
  await setImmediate();
  expect(titles.get(CHAT)).toBe(placeholder);
  if (renamed) titles.set(CHAT, renamed);
  written.resolve('From the model');
  await setImmediate();
  expect(titles.get(CHAT)).toBe(final);
});

test('a title that was written while the engine was started anew replaces its placeholder', async () => {
  const { plan, titles, routing, engine } = setUp();
  const written = Promise.withResolvers<string>();
  plan.runner.title = () => written.promise;
  await routing.sendPrompt(plan.prompt('Plan the week'));
  await setImmediate();
  // The copy is made before the original loses readSession, so only the new routing still has an
  // engine that answers. The title must go through that one, although the turn began under the
  // first.
  createPlanRoutingTransport({ ...engine } as Required<OpenCodeTransport>, plan.transport);
  engine.readSession = () => Promise.reject(new Error('The engine has ended.'));
  written.resolve('From the model');
  await setImmediate();
  expect(titles.get(CHAT)).toBe('From the model');
});

test('a fork that fails leaves no session behind', async () => {
  const { plan, titles, routing } = setUp();
  await plan.send('one');
  const forked = routing.forkSession({ sessionId: CHAT, messageId: 'unknown', title: 'Copy' });
  await expect(forked).rejects.toMatchObject({ code: 'not_found' });
  // The engine had already made ses_fork when the unknown message was found, so its absence shows
  // that it was deleted again.
  expect([...titles.keys()]).toEqual([CHAT]);
});

test("the engine's word on a rewound chat keeps the rewind point, and its failure comes after the events", async () => {
  const breaks = Promise.withResolvers<void>();
  const { plan, routing, session } = setUp(
    {},
    {
      async *events() {
        // The engine reports no rewind for this session, so the point that the test expects can
        // only come from the plan's record.
        yield { type: 'session.upserted', session: session(CHAT) };
        await breaks.promise;
        throw new Error('The stream broke.');
      },
    },
  );
  await plan.send('one');
  await routing.revertSession({ sessionId: CHAT, messageId: 'one', partId: null });
  expect(await routing.renameSession({ sessionId: CHAT, title: 'Mine' })).toMatchObject({
    revertedMessageId: 'one',
  });
  const events = routing.events(new AbortController().signal)[Symbol.asyncIterator]();
  expect((await events.next()).value).toMatchObject({ session: { revertedMessageId: 'one' } });
  // The engine's stream is still waiting at this moment, so the next event has to come from the
  // plan side. It must be delivered before the error, even though the stream breaks before it is
  // read.
  await routing.unrevertSession({ sessionId: CHAT });
  breaks.resolve();
  expect((await events.next()).value).toMatchObject({ session: { revertedMessageId: null } });
  await expect(events.next()).rejects.toThrow('The stream broke.');
});

test('a chat whose record cannot be read can still be deleted', async () => {
  const store = {
    // Reading fails for good, so the deletion must reach both the store and the engine without
    // needing the record.
    get: () => Promise.reject(new Error("The plan chat's file is not valid.")),
    save: async () => undefined,
    delete: vi.fn(async () => undefined),
  };
  const { titles, routing } = setUp({ store });
  await routing.deleteSession({ sessionId: CHAT });
  expect([store.delete.mock.calls, titles.size]).toEqual([[[CHAT]], 0]);
});

test('a chat that the engine deletes along with its parent loses its record', async () => {
  const { plan, routing } = setUp(
    {},
    {
      async *events() {
        yield { type: 'session.deleted', sessionId: CHAT };
      },
    },
  );
  // The turn is ended first, so that the chat has a finished record to lose.
  await (await plan.send('one')).end();
  for await (const event of routing.events(new AbortController().signal))
    expect(event.type).toBe('session.deleted');
  // The record is removed in the background after the event was passed on, so the check waits one
  // turn of the event loop.
  await setImmediate();
  expect(plan.records.size).toBe(0);
});
