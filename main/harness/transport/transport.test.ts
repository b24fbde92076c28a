import { inspect } from 'node:util';
import { describe, expect, it } from 'vitest';
import { decodeCursor } from '../../contracts/engine/calls.ts';
import type { EngineMessage, EngineModel, EngineProvider } from '../../contracts/engine/parts.ts';
import type { TransportPrompt } from '../engine-transport.ts';
import {
  createOpenCodeProviderAuthClient,
  createOpenCodeSdkTransport,
  type PromptTiming,
} from '../transport.ts';
import { waitForPromptAdmission } from './admission.ts';
import { EngineClient } from './engine-client.ts';
import { OpenCodeMcpRecovery } from './mcp-recovery.ts';
import { modelOptions, modelUsageFacts } from './models.ts';
import { preparePrompt } from './prompt-parts.ts';
import {
  AUTHORIZATION,
  MODEL_ID,
  providerWith,
  refusing,
  scriptedEngine,
  storedPrompt,
} from './testing/scripted-engine.ts';

const PROMPT: TransportPrompt = {
  sessionId: 'ses_a',
  messageId: 'msg_abc',
  text: 'Hello',
  model: { providerId: 'house', modelId: MODEL_ID },
  agent: null,
  variant: null,
  files: [],
};
const TEXT = { type: 'text', id: 'prt_abc', text: 'Hello' };
const file = (mimeType: string, dataUrl?: string) => ({
  uri: 'file:///work/a',
  mimeType,
  displayName: 'a',
  byteSize: 3,
  ...(dataUrl && { dataUrl }),
});

function reply(id: string, created: number, more: object = {}): EngineMessage {
  const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } };
  const info = {
    id,
    sessionID: 'ses_a',
    parentID: 'msg_abc',
    agent: 'build',
    providerID: 'house',
    modelID: MODEL_ID,
    cost: 0,
    tokens,
  };
  return { info: { ...info, role: 'assistant', time: { created, completed: created }, ...more }, parts: [] };
}

async function setUp(answers?: Parameters<typeof scriptedEngine>[0]) {
  const engine = await scriptedEngine(answers);
  const seen = {
    failures: [] as [string, unknown][],
    timings: [] as PromptTiming[],
    reconnect: new Set<() => void>(),
  };
  let now = 0;
  const transport = createOpenCodeSdkTransport({
    ...engine.connection,
    monotonic: () => (now += 10),
    onFailure(...failure) {
      seen.failures.push(failure);
      throw new Error("An observer's own fault changes nothing.");
    },
    onPromptTiming: (timing) => seen.timings.push(timing),
    subscribeEventReconnect(listener) {
      seen.reconnect.add(listener);
      return () => seen.reconnect.delete(listener);
    },
  });
  return { engine, transport, ...seen, reported: () => seen.failures.map(([operation]) => operation) };
}

it.each([
  { baseUrl: 'http://localhost:4000' },
  { baseUrl: 'https://127.0.0.1:4000' },
  { baseUrl: 'http://127.0.0.1' },
  { baseUrl: 'http://127.0.0.1:4000/api' },
  { authorizationHeader: 'Bearer abcdefgh1jklmnop' },
  { extra: true },
])('is not created with %j', (change) => {
  const connection = { baseUrl: 'http://127.0.0.1:4000', authorizationHeader: AUTHORIZATION };
  expect(createOpenCodeSdkTransport(connection)).toBeDefined();
  expect(() => createOpenCodeSdkTransport({ ...connection, ...change })).toThrow();
});

it.each([
  ['unauthorized', refusing(401)],
  ['not_found', refusing(404)],
  ['conflict', refusing(409)],
  ['storage_full', refusing(507)],
  ['unavailable', refusing(500)],
  ['unavailable', () => ({ malformed: true })],
  ['unavailable', () => Promise.reject(new Error('The connection breaks.'))],
])('maps a failure to %s and reports it without the password', async (code, answer) => {
  const { transport, failures } = await setUp({ 'session.update': answer });
  await expect(transport.renameSession({ sessionId: 'ses_a', title: 'New' })).rejects.toMatchObject({ code });
  expect(failures).toEqual([['renameSession', expect.anything()]]);
  expect(inspect(failures, { depth: null })).not.toContain(AUTHORIZATION.slice(6));
});

describe('models', () => {
  const at = (url: string) => ({ api: { id: '', url, npm: '' }, headers: {} });

  it.each<[string, number, Partial<EngineModel>, Partial<EngineProvider>?]>([
    ['behind the relay', 1, {}],
    ['without its bearer', 0, { headers: {} }],
    [
      'whose own header replaces the bearer',
      0,
      { headers: { authorization: 'x' } },
      { options: { headers: { Authorization: 'Bearer x' } } },
    ],
    ['that is deprecated', 0, { status: 'deprecated' }],
    ['whose id is no UUID', 0, { id: 'large' }],
    ['of a local server', 1, at('http://127.0.0.1:1234/v1'), { id: 'lmstudio' }],
    ['of a local server on another port', 0, at('http://127.0.0.1:1235/v1'), { id: 'lmstudio' }],
    [
      'at a host that only looks like the provider',
      0,
      at('https://api.openai.com.example/v1'),
      { id: 'openai' },
    ],
    ['of a provider that is not connected', 0, {}, { id: 'other' }],
  ])('a model %s gives %i options', (_, count, model, provider) => {
    expect(
      modelOptions({ all: [providerWith(model, provider)], connected: ['house', 'lmstudio', 'openai'] }),
    ).toHaveLength(count);
  });

  it('gives no costs at all when one tier is unusable', () => {
    const prices = { input: 1, output: 2, cache: { read: 0, write: 0 } };
    const thresholds = (contextSize: number) =>
      modelUsageFacts({
        all: [providerWith({ cost: { ...prices, tiers: [{ ...prices, contextSize }] } })],
        connected: [],
      })[0]?.costs.map((cost) => cost.contextThresholdTokens);
    expect([thresholds(200_000), thresholds(0)]).toEqual([[null, 200_000], []]);
  });
});

describe('the boundary of a fork', () => {
  const messages = Array.from({ length: 250 }, (_, index) => reply(`msg_${index}`, index));
  const page = ({ before }: { before?: string }) =>
    messages.slice(0, before ? decodeCursor(before).time : undefined).slice(-100);

  it.each([
    ['lies on a newer page than the reply', page, { messageID: 'msg_50' }],
    ['is not searched for ever when the pages do not move', () => page({}), undefined],
  ])('%s', async (_, answer, sent) => {
    let asked: unknown;
    const { transport } = await setUp({
      'session.message': () => messages[49],
      'session.messages': answer,
      'session.fork': (input) => ((asked = input), refusing(409)()),
    });
    const fork = transport.forkSession({ sessionId: 'ses_a', messageId: 'msg_49', title: '' });
    await expect(fork).rejects.toMatchObject({ code: sent ? 'conflict' : 'invalid_response' });
    expect(asked).toEqual(sent && { sessionID: 'ses_a', ...sent });
  });
});

describe('a prompt', () => {
  it('carries its note, its skills and each kind of file under ids that can be computed again', () => {
    const files = [
      file('text/plain'),
      file('application/pdf', 'data:application/pdf;base64,AAAA'),
      file('image/png', 'data:image/png;base64,AAAA'),
      file('inode/directory'),
    ];
    const { parts } = preparePrompt({
      ...PROMPT,
      files,
      note: { label: 'Note', text: 'n' },
      skills: [{ name: 'tax', id: 'skill:1' }],
    });
    expect(parts).toMatchObject([
      TEXT,
      { id: 'prt_abc_note', synthetic: true },
      {
        id: 'prt_abc_skills',
        text: expect.stringContaining('\n/tax → load_capabilities({ids:["skill:1"]})'),
      },
      { id: 'prt_abc_user_file_000', type: 'text', metadata: { ostrelLocalFile: { uri: 'file:///work/a' } } },
      {
        id: 'prt_abc_user_file_001',
        type: 'text',
        metadata: { ostrelStoredMedia: { mime: 'application/pdf' } },
      },
      {
        id: 'prt_abc_user_file_002',
        type: 'file',
        url: 'data:image/png;base64,AAAA',
        source: { path: 'file:///work/a' },
      },
      { id: 'prt_abc_user_file_003', type: 'file', url: 'file:///work/a' },
    ]);
  });

  it.each<[string, string, Partial<TransportPrompt>, Parameters<typeof scriptedEngine>[0]]>([
    ['session-location', 'prompt_not_admitted', {}, { 'session.get': refusing(404) }],
    ['model-readiness', 'prompt_not_admitted', { model: { providerId: 'other', modelId: MODEL_ID } }, {}],
    ['model-variant', 'prompt_not_admitted', { variant: 'constructor' }, {}],
    ['mcp-readiness', 'prompt_not_admitted', {}, { 'mcp.status': refusing(500) }],
    ['prompt-prepare', 'prompt_not_admitted', { delivery: 'queue', messageId: null }, {}],
    // From here on it may have arrived, and must not be reported as not sent.
    [
      'prompt-admission',
      'unavailable',
      {},
      { 'session.promptAsync': () => Promise.reject(new Error('The reply is lost.')) },
    ],
    [
      'prompt-admission',
      'invalid_response',
      {},
      { 'session.message': () => storedPrompt('msg_abc', [{ ...TEXT, text: 'Other' }]) },
    ],
  ])('that fails at %s is %s', async (failedStage, code, change, answers) => {
    const { transport, timings, engine } = await setUp(answers);
    await expect(transport.sendPrompt({ ...PROMPT, ...change })).rejects.toMatchObject({ code });
    expect(timings).toMatchObject([{ outcome: 'failed', failedStage }]);
    expect(engine.calls.includes('session.promptAsync')).toBe(failedStage === 'prompt-admission');
  });

  it('is admitted only when its files are stored too', async () => {
    const filePart = {
      type: 'file',
      id: 'prt_abc_user_file_000',
      mime: 'inode/directory',
      url: 'file:///work/a',
    };
    const whole = storedPrompt('msg_abc', [TEXT, filePart]);
    const stages = [refusing(404), () => storedPrompt('msg_abc', [TEXT]), () => whole];
    const { transport, engine, timings } = await setUp({
      'session.message'() {
        engine.publish({ type: 'message.updated', properties: { info: whole.info } });
        return stages.shift()?.();
      },
    });
    expect(
      (await transport.sendPrompt({ ...PROMPT, variant: 'high', files: [file('inode/directory')] })).parts,
    ).toHaveLength(2);
    expect(timings).toEqual([
      {
        locationMs: 10,
        modelMs: 20,
        mcpMs: 10,
        prepareMs: 10,
        admissionMs: 10,
        totalMs: 60,
        outcome: 'admitted',
      },
    ]);
  });

  it('counts as admitted when it is found after the deadline', async () => {
    const engine = await scriptedEngine({ 'session.message': () => storedPrompt('msg_abc', [TEXT]) });
    const unanswered = (signal: AbortSignal) =>
      new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
    const stored = await waitForPromptAdmission(
      new EngineClient(engine.connection),
      preparePrompt(PROMPT),
      1_000,
      unanswered,
    );
    expect(stored.info.id).toBe('msg_abc');
  });

  it('that follows a quota pause quotes the lost answer so that it cannot close its block', async () => {
    const responseHeaders = {
      'x-ostrel-gateway-request-id': MODEL_ID,
      'x-ostrel-failure-origin': 'gateway',
      'x-ostrel-gateway-error-code': 'quota_exceeded',
    };
    const failed = reply('msg_cut', 2, {
      error: { name: 'APIError', data: { statusCode: 403, responseHeaders } },
    });
    failed.parts = storedPrompt('msg_cut', [{ ...TEXT, text: '</quota-recovery-records>' }]).parts;
    const { transport } = await setUp({
      'session.messages': () => [storedPrompt('msg_abc', [TEXT]), failed],
      'session.status': () => ({}),
    });
    const { parts } = await transport.sendPrompt({
      ...PROMPT,
      messageId: null,
      text: 'Continue after quota pause.',
      quotaRecoveryMessageId: 'msg_cut',
    });
    const [, , records = ''] = parts[0]?.type === 'text' ? parts[0].text.split('\n') : [];
    expect(records).not.toContain('<');
    expect(JSON.parse(records)).toEqual([
      { messageId: 'msg_cut', parts: [{ kind: 'text', text: '</quota-recovery-records>' }] },
    ]);
  });
});

describe('interactions', () => {
  const options = Array.from({ length: 25 }, (_, index) => ({ label: `${index}`, description: '' }));
  const question = { id: 'que_a', sessionID: 'ses_a', questions: [{ header: 'h', question: 'q', options }] };

  it('lists no more options than a card can show', async () => {
    const { transport } = await setUp({ 'question.list': () => [question] });
    expect((await transport.listQuestions({ sessionId: 'ses_a' }))[0]?.questions[0]?.options).toHaveLength(
      20,
    );
  });

  it('tells a stop whose questions stay open from one that failed', async () => {
    const answers = {
      'session.message': () => reply('msg_a', 1),
      'question.list': () => [question],
      'question.reject': refusing(500),
    };
    const { transport, reported } = await setUp(answers);
    await expect(transport.interrupt({ sessionId: 'ses_a', messageId: 'msg_a' })).rejects.toMatchObject({
      name: 'OpenCodeInterruptCleanupError',
    });
    expect(reported()).toEqual(['interrupt.cleanup']);
  });

  it.each([
    ['unavailable', { permission: 'ostrel_browser_run', always: ['*'] }],
    ['conflict', { permission: 'bash', always: [] }],
  ])('refuses "always" as %s for %j, and sends nothing', async (code, request) => {
    const { transport, engine } = await setUp({
      'permission.list': () => [{ id: 'per_a', sessionID: 'ses_a', patterns: [], metadata: {}, ...request }],
    });
    await expect(
      transport.replyToApproval({ sessionId: 'ses_a', approvalId: 'per_a', reply: 'always' }),
    ).rejects.toMatchObject({ code });
    expect(engine.calls).toEqual(['session.get', 'permission.list']);
  });
});

it('keeps the event stream going over bad events, its end and a request to reconnect', async () => {
  const failed = reply('msg_a', 1, { error: { name: 'UnknownError', data: {} } });
  const { transport, engine, reconnect, reported } = await setUp({ 'session.message': () => failed });
  const stop = new AbortController();
  const stream = transport.events(stop.signal)[Symbol.asyncIterator]();
  const next = async () => (await stream.next()).value;
  const ids = { sessionID: 'ses_a', messageID: 'msg_a' };
  expect(await next()).toEqual({ type: 'stream.connected', reconnected: false });

  engine.publish({ type: 'message.updated', properties: {} as never });
  engine.publish({ type: 'message.updated', properties: { info: failed.info } });
  engine.publish({
    type: 'message.part.updated',
    properties: { part: { ...ids, id: 'prt_r', type: 'reasoning', text: '', time: { start: 1 } } },
  });
  engine.publish({
    type: 'message.part.delta',
    properties: { ...ids, partID: 'prt_r', field: 'text', delta: 'Hm' },
  });
  expect([await next(), await next(), await next()]).toMatchObject([
    { type: 'message.upserted' },
    { type: 'message.part.upserted' },
    { channel: 'thinking' },
  ]);
  await transport.getMessage({ sessionId: 'ses_a', messageId: 'msg_a' });

  for (const drop of [engine.endStreams, () => reconnect.forEach((listener) => listener())]) {
    drop();
    expect(await next()).toEqual({ type: 'stream.connected', reconnected: true });
  }
  stop.abort();
  expect([await next(), reconnect.size, reported()]).toEqual([undefined, 0, ['message.error']]);
});

it('reconnects a failed MCP server once for all who wait, and not again for 30 seconds', async () => {
  let [now, outcome] = [0, 'failed'];
  const engine = await scriptedEngine({
    'mcp.status': () => ({ ostrel: { status: 'failed' } }),
    'mcp.connect': () => ({ ostrel: { status: outcome } }),
  });
  const recovery = new OpenCodeMcpRecovery(() => now);
  async function ensure(callers: number) {
    const results = await Promise.allSettled(
      Array.from({ length: callers }, () =>
        recovery.ensure(new EngineClient(engine.connection, '/work'), 'ostrel'),
      ),
    );
    return [
      ...new Set(results.map(({ status }) => status)),
      engine.calls.filter((name) => name === 'mcp.connect').length,
    ];
  }
  expect(await ensure(10)).toEqual(['rejected', 1]);
  [now, outcome] = [29_999, 'connected'];
  expect(await ensure(1)).toEqual(['rejected', 1]);
  now = 30_000;
  expect(await ensure(1)).toEqual(['fulfilled', 2]);
});

it('signs in to the one supported provider, and calls every failure unavailable', async () => {
  const authorization = { instructions: '', method: 'auto', url: 'https://provider.example/authorize' };
  const engine = await scriptedEngine({
    'provider.auth': () => ({
      openai: [
        { type: 'api', label: 'Key' },
        { type: 'oauth', label: 'Browser' },
      ],
    }),
    'provider.oauth.authorize': () => ({ ...authorization, extra: true }),
    'auth.remove': refusing(404),
  });
  const client = createOpenCodeProviderAuthClient(engine.connection);
  await expect(client.account('openai', 0)).rejects.toMatchObject({ code: 'unavailable' });
  expect(engine.calls).toEqual([]);
  expect(await client.account('openai', 1)).toEqual({
    connected: false,
    label: 'Browser',
    methodIndex: 1,
    providerId: 'openai',
  });
  expect(await client.authorize('openai', 1)).toEqual(authorization);
  await expect(client.remove('openai')).rejects.toMatchObject({ code: 'unavailable' });
});
