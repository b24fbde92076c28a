/*
 * Drives the relay through its public calls and checks what the member, the listeners and a
 * shutdown get to see. `relayOn` builds a relay on a test device with a fake engine runtime and
 * captures the event listener of each harness, so a test can emit events or rotate the engine by
 * hand. Tests that emit events call `connect` first, since without a harness there is no stream to
 * emit on. Sent prompts are held up, failed or made to rotate the engine through the `admit` mock.
 */
import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { HarnessEvent } from '../contracts/harness/events.ts';
import { OpenCodeHarnessError } from '../contracts/harness/failures.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import { QuotaAdmissionError } from '../generations/quotas.ts';
import { OpenCodeHarnessAdapter } from '../harness/adapter.ts';
import { memoryStores } from '../harness/testing/memory-state.ts';
import type { EngineRuntime } from './client/client.ts';
import { ProductWindowHarnessRelay } from './relay.ts';
import { applicationOn, MODEL, SHARED } from './testing/application.ts';
import { ACME, chat, inAcme, TestDevice } from './testing/device.ts';

const WORKSPACES = inAcme({ lifecycle: 'active', query: '', beforeWorkspaceId: null, limit: 10 });
const PROMPT = {
  schemaVersion: 1,
  sessionId: 'a',
  text: 'Hello',
  attachmentHandleIds: [],
  workspaceReferenceIds: [],
  selectedModelId: MODEL,
  selectedAgent: null,
  modelVariant: null,
  skillSelections: [],
  connectorServerIds: [],
};

/** The real relay, harness and local state. No engine listens, so the test itself speaks for each harness's events. */
function relayOn(connection: object = {}) {
  const device = new TestDevice();
  const { application, projects } = applicationOn(device);
  const statuses = new ListenerSet<{ phase: string }>();
  // Gains one listener for each subscription, so its length tells how many harnesses have come up.
  const streams: ((event: HarnessEvent) => void)[] = [];
  // Replaced on the prototype, so that it also reaches adapters built later inside the relay.
  const subscribe = vi.spyOn(OpenCodeHarnessAdapter.prototype, 'subscribe').mockImplementation((listener) => {
    streams.push(listener);
    return () => undefined;
  });
  const runtime = {
    generation: 1,
    snapshot: { phase: 'ready' },
    diagnostics: { sidecarGeneration: 1 },
    subscribeStatus: (listener: (status: { phase: string }) => void) => statuses.add(listener),
    // Reads the generation at the time of the call, so a connection fetched after `rotate` carries
    // the new number. The overrides of a test are spread last and win.
    getMainConnection: () => ({
      ...inAcme<object>({
        generation: runtime.generation,
        endpoint: 'http://127.0.0.1:9',
        oauthProviders: [],
      }),
      authorizationHeader: 'Basic dXNlcjpwYXNzd29yZA==',
      cliVersion: '1.18.23',
      sdkVersion: '1.18.23',
      ...connection,
    }),
  };
  // Lets each prompt through unless a test gives it another behaviour.
  const admit = vi.fn<() => Promise<void>>(async () => undefined);
  const relay = new ProductWindowHarnessRelay({
    runtime: runtime as unknown as EngineRuntime,
    application,
    quotas: { snapshot: undefined, refresh: async () => undefined, assertMessageAllowed: admit },
    storesOf: () => memoryStores(),
    withPlanChats: ({ transport }) => transport,
    openAuthorizationUrl: async () => undefined,
    bringBackEngine: () => undefined,
    record: () => undefined,
  });
  relay.start();
  // The spy sits on a shared prototype and would otherwise reach into the next test.
  onTestFinished(() => {
    relay.dispose();
    subscribe.mockRestore();
  });
  // Each call gets a fresh request id unless a test passes one to provoke a clash.
  const invoke = (operation: string, payload: unknown, signal?: AbortSignal, requestId = randomUUID()) =>
    relay.invoke({ schemaVersion: 1, requestId, operation, payload }, signal);
  // Speaks for the newest harness by default; an earlier stream can be passed to play an engine
  // that is gone.
  const emit = (event: object, stream = streams.at(-1)) =>
    stream?.({ schemaVersion: 1, ...event } as HarnessEvent);
  return {
    device,
    projects,
    relay,
    admit,
    streams,
    invoke,
    emit,
    // A plain listing is enough to bring up a harness, whose listener then lands in `streams`.
    connect: () => invoke('workspaces.list', WORKSPACES),
    enter: (state: string) => {
      // The event calls `id` what the stored chat calls `sessionId`.
      const { sessionId: id, ...session } = chat('a', { state });
      emit({ kind: 'session.upserted', session: { schemaVersion: 1, id, ...session } });
    },
    finish: () => emit({ kind: 'execution.finished', sessionId: 'a', status: 'completed', error: null }),
    rotate: () => {
      statuses.notify({ phase: 'starting' });
      // Raised before `ready` is announced, so whoever reads the connection on that status finds
      // the new generation.
      runtime.generation += 1;
      statuses.notify({ phase: 'ready' });
    },
  };
}

/**
 * Never settles, which keeps a request open for as long as a test needs it.
 */
const never = () => new Promise<void>(() => undefined);

test('the member reads a fixed sentence for each refusal', async () => {
  const { device, projects, admit, invoke } = relayOn();
  const refusal = async (operation: string, payload: unknown) => {
    const response = await invoke(operation, payload);
    return response.ok ? null : `${response.error.code}: ${response.error.message}`;
  };
  const create = (fields: object = {}) =>
    refusal(
      'sessions.create',
      inAcme({ taskId: null, workspaceHandleId: null, parentSessionId: null, title: 'New', ...fields }),
    );
  expect(await refusal('sessions.delete', {})).toBe('invalid-request: The harness request was invalid.');
  expect(await refusal('approvals.list', null)).toBe(
    'invalid-request: The product harness request was invalid.',
  );
  // Only the code is compared here, not the sentence.
  expect(await refusal('providers.connect', { schemaVersion: 1, providerId: 'openai' })).toMatch(
    /^harness-unavailable/,
  );
  expect(await create({ projectId: SHARED })).toMatch(/^project-folder-missing: This project's folder isn't/);
  // A file in the place of the folder makes its creation fail.
  device.write('home', 'A file where the home folder should be.');
  expect(await create()).toMatch(/^not-found: The Private folder couldn't be created/);
  // Ties the chat to the shared project, so that the prompts below depend on the member's access
  // to it.
  await device.bindings.save(chat('a', { projectId: SHARED }));
  admit.mockRejectedValueOnce(new QuotaAdmissionError());
  expect(await refusal('messages.send', PROMPT)).toMatch(/^prompt-not-admitted: The weekly usage limit/);
  // The error holds a local path, and the exact match below shows that none of it reaches the
  // member.
  admit.mockRejectedValueOnce(new Error(`ENOENT ${device.folder}`));
  expect(await refusal('messages.send', PROMPT)).toBe(
    'harness-unavailable: The local AI harness is unavailable.',
  );
  projects.entries.delete(SHARED);
  expect(await refusal('messages.send', PROMPT)).toBe("not-authorized: You're not a member of this project.");
  // Removing one project reads as lost membership, whereas an empty list reads as not loaded yet.
  projects.entries.clear();
  expect(await refusal('messages.send', PROMPT)).toBe(
    'not-ready: Projects are still loading. Try again shortly.',
  );
});

// Each row changes one part of a connection that otherwise works: a host given by name, a missing
// port, another version, and a scheme other than Basic.
test.each([
  { endpoint: 'http://localhost:9' },
  { endpoint: 'http://127.0.0.1' },
  { cliVersion: '1.18.24' },
  { authorizationHeader: 'Bearer 0123456789abcdef' },
])('an engine with %j is never spoken to', async (connection) => {
  expect(await relayOn(connection).connect()).toMatchObject({ error: { code: 'invalid-response' } });
});

// The endpoint is unusable, so the pin can succeed only if it needs no connection.
test('a folder of the chat list can be pinned while no engine runs', async () => {
  const { device, invoke } = relayOn({ endpoint: 'none' });
  const workspaceHandleId = await device.workspace('offers');
  const pin = () =>
    invoke('workspaces.pinned', inAcme({ workspaceHandleId, expectedRevision: 1, pinned: true }));
  expect(await pin()).toMatchObject({ ok: true, value: { pinnedAt: expect.any(String) } });
  // The first pin moved the folder past revision 1, so the same expected revision now conflicts.
  expect(await pin()).toMatchObject({ ok: false, error: { code: 'conflict' } });
});

test('a prompt that meets a change of engine goes once more, to the new one, and any other request is told', async () => {
  const { admit, streams, invoke, connect, rotate } = relayOn();
  // Rotates on every admission, so the second try fails as well and the test can see that there is
  // no third.
  admit.mockImplementation(async () => {
    rotate();
    throw new OpenCodeHarnessError('runtime_rotated');
  });
  // Left unawaited so that it is still open when the engine changes.
  const listing = connect();
  expect(await invoke('messages.send', PROMPT)).toMatchObject({ error: { code: 'prompt-not-admitted' } });
  // Two admissions are the prompt and its one repeat. Three streams are the first harness and one
  // after each of the two rotations.
  expect([admit.mock.calls.length, streams.length]).toEqual([2, 3]);
  expect(await listing).toMatchObject({ error: { code: 'runtime-rotated' } });
});

test('requests are bounded, and one that its caller gave up still counts as work', async () => {
  const { relay, admit, invoke, connect } = relayOn();
  // No prompt gets past admission, so each one sent holds its place.
  admit.mockImplementation(never);
  const caller = new AbortController();
  const id = randomUUID();
  const first = invoke('messages.send', PROMPT, caller.signal, id);
  // The same open prompt counts as work in the plain call but not when `true` is passed.
  expect([relay.hasActiveWork(), relay.hasActiveWork(true)]).toEqual([true, false]);
  // The id is still in use by the first prompt, so a second request under it is turned away.
  await expect(invoke('providers.list', null, undefined, id)).rejects.toMatchObject({ code: 'rate-limited' });
  // With the first prompt this makes 32 open requests, and the listing that follows is one too
  // many. `allSettled` also collects the rejections that `dispose` causes later.
  const others = Promise.allSettled(Array.from({ length: 31 }, () => invoke('messages.send', PROMPT)));
  await expect(connect()).rejects.toMatchObject({ code: 'rate-limited' });
  // The caller gets its own abort reason, and the place it frees lets the next listing through.
  caller.abort(new Error('Gave up'));
  await expect(first).rejects.toThrow('Gave up');
  expect(await connect()).toMatchObject({ ok: true, value: [] });
  relay.dispose();
  expect((await others).at(-1)).toMatchObject({ reason: { code: 'not-ready' } });
});

test('the engine may be replaced under an open question, but not under an approval or before a run’s end', async () => {
  const { relay, connect, enter, finish } = relayOn();
  await connect();
  const idle = vi.fn<() => void>();
  relay.subscribeIdle(idle);
  // Runs one step and returns active work, running work and the number of idle notices so far.
  const after = (step: () => void) => {
    step();
    return [relay.hasActiveWork(), relay.hasRunningWork(), idle.mock.calls.length];
  };
  expect(after(() => enter('running'))).toEqual([true, true, 0]);
  // An approval still counts as active work, though nothing is running.
  expect(after(() => enter('awaiting_approval'))).toEqual([true, false, 0]);
  // An open question counts as neither, so this is where the first idle notice comes.
  expect(after(() => enter('awaiting_question'))).toEqual([false, false, 1]);
  // The repeated state brings no second notice, because the relay was idle already.
  expect(after(() => enter('awaiting_question'))).toEqual([false, false, 1]);
  // The chat's idle state alone does not end the run; it counts as running until
  // `execution.finished` arrives.
  expect(after(() => enter('idle'))).toEqual([true, true, 1]);
  expect(after(finish)).toEqual([false, false, 2]);
});

test('a shutdown waits for a run that works, but for none that waits for the member or whose engine is gone', async () => {
  const { relay, connect, enter, invoke, rotate } = relayOn();
  await connect();
  enter('running');
  // The signal is aborted from the start, so the shutdown can't wait for the run and answers
  // false.
  expect(await relay.beginShutdown(AbortSignal.abort())).toBe(false);
  // Prompts are refused once a shutdown has begun, even though that call returned false.
  expect(await invoke('messages.send', PROMPT)).toMatchObject({
    error: { message: 'The desktop is shutting down.' },
  });
  const { signal } = new AbortController();
  // This state still counts as active work, yet the shutdown does not wait for it.
  enter('awaiting_approval');
  expect(await relay.beginShutdown(signal)).toBe(true);
  enter('running');
  // The run never reported its end, but it belonged to the generation that is now gone.
  rotate();
  expect(await relay.beginShutdown(signal)).toBe(true);
});

test('listeners hear valid events of the running engine, and read a chat again whose event is too large', async () => {
  const { relay, streams, connect, emit, rotate } = relayOn();
  await connect();
  const heard: HarnessEvent[] = [];
  relay.subscribe((event) => heard.push(event));
  rotate();
  // The new harness comes up asynchronously, and emitting before then would reach the old stream.
  await expect.poll(() => streams).toHaveLength(2);
  emit({ kind: 'session.deleted', sessionId: 'of_the_old_engine' }, streams[0]);
  // The space makes the id invalid, so the event is dropped.
  emit({ kind: 'session.deleted', sessionId: 'no id' });
  // A text of 140,000 characters is over the limit for one event, so listeners are told to read
  // the chat again instead.
  emit({
    kind: 'message.part.upserted',
    sessionId: 'a',
    messageId: 'm',
    part: { text: 'x'.repeat(140_000) },
  });
  // Of the three events only the last leaves a trace, and without its text.
  expect(heard).toEqual([{ schemaVersion: 1, kind: 'session.invalidated', sessionId: 'a' }]);
  // The changed id names an organization other than the open one. The timeout keeps the call from
  // waiting longer than a second.
  await expect(
    relay.browserRunContext(ACME.replace('0b', '1b'), 'a', AbortSignal.timeout(1000)),
  ).rejects.toMatchObject({ code: 'not-ready' });
});
