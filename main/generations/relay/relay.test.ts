/*
 * Runs a relay over loopback HTTP against a scripted gateway and checks both ends: what the engine
 * gets back and what the gateway was sent. The gateway keeps the headers and bodies that reached
 * it, so a test can tell whether a call was repeated, changed or held back. Its tokens carry a
 * number, such as llm-1 and then llm-2, which makes a renewal visible. Deferred promises and
 * polling hold requests open at a known point, and a clock that tests advance brings on expiry
 * without waiting.
 */
import { once } from 'node:events';
import { request, type IncomingMessage, type ServerResponse } from 'node:http';
import { expect, test } from 'vitest';
import { MODEL, quotaSnapshot, SMALL_MODEL } from '../../chat/testing/policy.ts';
import { json, type Answer } from '../../cloud/testing/scripted-server.ts';
import { modelHttpFailure } from '../../contracts/harness/model-failure-classification.ts';
import { QUOTA_STREAM_CONTENT_TYPE } from '../../contracts/usage/quota-stream.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { CHAT, generationWorld, runningWorld, TASK } from '../testing/world.ts';

const COMPLETIONS = '/llm/v1/chat/completions';
const JSON_TYPE = { 'content-type': 'application/json' };

/**
 * Puts the same code in the body and in a header, with the headers that mark the gateway itself as
 * the origin of the failure.
 */
const refusal = (status: number, code: string, extra: object = {}) =>
  json({ error: { code }, ...extra }, status, {
    ...JSON_TYPE,
    'x-ostrel-gateway-error-code': code,
    'x-ostrel-failure-origin': 'gateway',
    'x-ostrel-gateway-request-id': uuid(70),
  });

const events = (...texts: string[]) =>
  texts.map((content) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`).join('');
const eventStream =
  (text: string): Answer =>
  (response) =>
    void response.writeHead(200, { 'content-type': 'text/event-stream' }).end(text);

/**
 * One frame of the quota stream: a kind byte, the payload's length as a big-endian 32-bit number,
 * then the payload. frame(0, 'Hi') gives the bytes 0, 0 0 0 2 and the two letters. The length
 * counts bytes, not characters, or text outside ASCII would shift the next frame.
 */
function frame(kind: number, text: string): Buffer {
  const header = Buffer.from([kind, 0, 0, 0, 0]);
  header.writeUInt32BE(Buffer.byteLength(text), 1);
  return Buffer.concat([header, Buffer.from(text)]);
}

/** What the member is told of a refused model call. */
const shown = (reply: Response) => modelHttpFailure(reply.status, Object.fromEntries(reply.headers))?.code;

test('only the engine, with the right bearer on a listed route, gets through', async () => {
  const { first, gateway } = await runningWorld();
  const own = `Bearer ${first.llmCapability}`;
  const status = async (path: string, headers: Record<string, string | string[]>, method = 'POST') => {
    // Node's plain client sends the path as written and lets the test set Host and Origin. A fetch
    // would resolve the ../ segments before they left.
    const sent = request(new URL(first.llmBaseUrl), { path, method, headers }).end();
    const [reply] = (await once(sent, 'response')) as [IncomingMessage];
    return reply.resume().statusCode;
  };
  // Rows differ in what is wrong: no bearer, the bearer of another route, a repeated one, a page's
  // origin, another host name, or a target that is not listed exactly.
  const refused: [string, Record<string, string | string[]>][] = [
    [COMPLETIONS, {}],
    [COMPLETIONS, { authorization: `Bearer ${first.mcpCapability}` }],
    [COMPLETIONS, { Authorization: [own, own] }],
    [COMPLETIONS, { authorization: own, origin: 'https://page.example' }],
    [COMPLETIONS, { authorization: own, host: 'localhost' }],
    [`${COMPLETIONS}?debug=1`, { authorization: own }],
    [`/llm/v1/models/${MODEL}:generateContent?key=1`, { authorization: own }],
    ['/mcp/mail/../../admin', { authorization: `Bearer ${first.mcpCapability}` }],
    ['/capabilities', { authorization: own }],
    ['/media', { authorization: 'Bearer undefined' }],
  ];
  // The path is compared along with the status so that a failure names its row.
  for (const [path, headers] of refused) expect([path, await status(path, headers)]).toEqual([path, 401]);
  // The bearer is right here, so the check gets as far as the method.
  expect(await status(COMPLETIONS, { authorization: own }, 'GET')).toBe(405);
  // One byte more than 32 MiB. The connection may break while the client is still sending, in
  // which case the post rejects, and that counts as the same refusal.
  expect(
    (
      await first
        .post(COMPLETIONS, first.llmCapability, ' '.repeat(32 * 1024 * 1024 + 1))
        .catch(() => ({ status: 413 }))
    ).status,
  ).toBe(413);
  // Checked before the valid call below, which does reach the gateway.
  expect(gateway.calls).toEqual([]);
  // The one query string that the route pattern accepts.
  expect(await status(`/llm/v1/models/${MODEL}:streamGenerateContent?alt=sse`, { authorization: own })).toBe(
    200,
  );
});

test('a model call streams through with listed headers only, and its quota frames stay behind', async () => {
  const opened = Promise.withResolvers<ServerResponse>();
  const world = await runningWorld((response) => {
    // The outer type announces the framing. The provider's own type travels in a second header,
    // and that is the one the engine must see.
    response.writeHead(200, {
      'content-type': QUOTA_STREAM_CONTENT_TYPE,
      'x-ostrel-provider-content-type': 'text/event-stream',
      'set-cookie': 'secret',
    });
    // Both frames arrive in a single write, so the relay has to split them by their lengths: kind
    // 1 holds a quota snapshot, kind 0 holds bytes for the engine.
    response.write(Buffer.concat([frame(1, JSON.stringify(quotaSnapshot('1'))), frame(0, events('Hello'))]));
    opened.resolve(response);
  });
  // The engine claims a task of its own, uuid(66). The gateway must get TASK instead, as asserted
  // below.
  const reply = await world.first.model(
    {},
    { cookie: 'secret', 'x-ostrel-chat-session-id': 'ses_chat', 'x-ostrel-task-id': uuid(66) },
  );
  const reader = reply.body!.pipeThrough(new TextDecoderStream()).getReader();
  // Upstream is still open at this point, so the text can arrive only if the relay does not wait
  // for the whole reply.
  expect((await reader.read()).value).toBe(events('Hello'));
  // A last frame with nothing but quota must not show up as data: the next read reports the end.
  (await opened.promise).end(frame(1, JSON.stringify(quotaSnapshot('2'))));
  expect((await reader.read()).done).toBe(true);

  expect([reply.headers.get('content-type'), reply.headers.get('set-cookie')]).toEqual([
    'text/event-stream',
    null,
  ]);
  const { headers } = world.gateway.calls[0]!;
  expect(headers).toMatchObject({ authorization: 'Bearer llm-1', 'x-ostrel-task-id': TASK });
  expect(headers).not.toHaveProperty('cookie');
  // The value 2 comes from the closing frame, so snapshots are taken in up to the end of the
  // stream.
  expect(world.quotas.snapshot?.meters[0]?.usedUsd).toBe('2');
  // Diagnostics may hold neither a token, the gateway's or the local one, nor the text of the
  // reply.
  expect(JSON.stringify(world.events)).not.toMatch(new RegExp(`llm-1|Hello|${world.first.llmCapability}`));
});

test('an engine that stops listening ends the call upstream; a stream that is cut is cut for the engine too', async () => {
  const upstream: ServerResponse[] = [];
  const { first } = await runningWorld((response) => {
    response.writeHead(200).write('begun');
    upstream.push(response);
  });
  const stop = new AbortController();
  // The call resolves once the headers are in, so the abort hits a reply that is already
  // streaming.
  await first.model({}, {}, stop.signal);
  stop.abort();
  // Times out unless the relay closes its own connection to the gateway.
  await once(upstream[0]!, 'close');
  const cut = await first.model();
  upstream[1]!.destroy();
  // The cut must surface as a broken body. A normal end would make half a reply look complete.
  await expect(cut.text()).rejects.toThrow('terminated');
});

// Columns: the case, the gateway's answer, the status the engine gets, the failure code read from
// the reply's headers, and the tokens of the gateway calls in order.
test.each<[string, Answer, number, string | undefined, string[]]>([
  [
    'a refused capability is replaced once',
    refusal(401, 'invalid_capability'),
    401,
    undefined,
    ['llm-1', 'llm-2'],
  ],
  ['another 401 is not replayed', json({}, 401, JSON_TYPE), 401, undefined, ['llm-1']],
  ['a rate limit passes', refusal(429, 'admission_denied'), 429, 'gateway_rate_limited', ['llm-1']],
  [
    'a redirect is not followed',
    json({}, 302, { location: '/elsewhere' }),
    503,
    'model_unavailable',
    ['llm-1'],
  ],
  [
    'a broken connection is named',
    (response) => void response.destroy(),
    503,
    'gateway_connection_failed',
    ['llm-1'],
  ],
  [
    'a quota refusal counts without its snapshot',
    refusal(403, 'quota_exceeded'),
    403,
    'quota_exceeded',
    ['llm-1'],
  ],
])('%s', async (_case, answer, status, code, tokens) => {
  const { first, gateway } = await runningWorld(answer);
  const reply = await first.model();
  expect([reply.status, shown(reply)]).toEqual([status, code]);
  // The list shows at once how often the call was sent and with which capability: two entries mean
  // one renewal, and a repeated llm-1 would mean a pointless replay.
  expect(gateway.calls.map(({ headers }) => headers.authorization?.slice('Bearer '.length))).toEqual(tokens);
});

test.each<[string, (world: Awaited<ReturnType<typeof generationWorld>>) => unknown]>([
  [
    'new capability',
    ({ issuer, time }) => {
      // Issuing starts to fail, then an hour passes, so that the capability obtained while the
      // world was ready can no longer serve.
      issuer.before = () => Promise.reject(new TypeError('fetch failed'));
      return time.advance(3_600_000);
    },
  ],
  ['valid session', ({ session }) => session.change({ validation: 'unavailable' })],
])('a model call that gets no %s for want of a connection says so', async (_case, disconnect) => {
  const world = await generationWorld();
  await world.ready();
  const relay = world.relay();
  await disconnect(world);
  expect(shown(await relay.model())).toBe('gateway_connection_failed');
  // Without a usable capability or session, nothing may be sent upstream.
  expect(world.gateway.calls).toEqual([]);
});

test.each([
  [-32_603, 2],
  [-32_000, 1],
])('a connector call refused with code %i is sent %i times', async (code, sent) => {
  // Both rows carry the same status and message, so the JSON-RPC code alone decides whether the
  // call is sent again.
  const error = { jsonrpc: '2.0', id: null, error: { code, message: 'invalid_capability: expired' } };
  const { first, gateway } = await runningWorld(json(error, 401, JSON_TYPE));
  // The engine gets the gateway's error unchanged, also after the second attempt.
  expect(await (await first.mcp({ id: 1, method: 'initialize' })).json()).toEqual(error);
  expect(gateway.calls).toHaveLength(sent);
});

test('a used-up allowance is refused here from then on, until the week is over', async () => {
  // This refusal brings a snapshot, which is what lets the relay answer the next call by itself.
  // The refusal without one, in the table above, has no such effect to rely on.
  const used = refusal(403, 'quota_exceeded', { quotaSnapshot: quotaSnapshot('5') });
  const { first, gateway, time } = await runningWorld(used, json({}));
  expect([shown(await first.model()), shown(await first.model())]).toEqual([
    'quota_exceeded',
    'quota_exceeded',
  ]);
  // Two refusals for the engine, yet one gateway call: the second was decided locally.
  expect(gateway.calls).toHaveLength(1);
  await time.advance(12 * 3_600_000);
  expect((await first.model()).status).toBe(200);
});

test('calls share one renewal shortly before the capability expires, and one for connectors follows it', async () => {
  const world = await generationWorld();
  const { issuer, time, gateway } = world;
  // With a life of 100 seconds, the call at 69 seconds still uses llm-1, and those at 70 seconds
  // wait for llm-2. Renewal thus begins 30 seconds before expiry.
  issuer.lifeSeconds = 100;
  await world.ready();
  const relay = world.relay();
  await time.advance(69_000);
  await relay.model();
  await time.advance(1000);
  // Started together, these must share one renewal; separate ones would show as different token
  // numbers.
  await Promise.all([relay.model(), relay.model(), relay.model()]);
  await relay.mcp({ id: 1, method: 'ping' });
  const tokens = gateway.calls.map(({ headers }) => headers.authorization?.slice('Bearer '.length));
  expect(tokens).toEqual(['llm-1', 'llm-2', 'llm-2', 'llm-2', 'mcp-3']);
});

test('the 33rd request at once is turned away, however many connectors listen', async () => {
  const waiting: ServerResponse[] = [];
  const { first } = await runningWorld((response) => void waiting.push(response));
  const streams = Array.from({ length: 40 }, () => first.listen());
  await expect.poll(() => waiting.length).toBe(40);
  const calls = Array.from({ length: 32 }, () => first.model());
  // 40 listening streams and 32 model calls make 72 open requests at the gateway. The streams take
  // none of the 32 places, so only the next model call is refused.
  await expect.poll(() => waiting.length).toBe(72);
  expect((await first.model()).status).toBe(503);
  for (const response of waiting) response.end();
  // Reading each body to its end makes sure that the places are free again before the last
  // request.
  await Promise.all([...calls, ...streams].map(async (call) => (await call).text()));
  expect(await first.ask('context')).toHaveProperty('skillNames');
});

test('approvals that wait for the member keep no other chat from working', async () => {
  const { first, provide } = await runningWorld();
  const decision = Promise.withResolvers<unknown>();
  let waiting = 0;
  provide({
    approval() {
      waiting += 1;
      return decision.promise;
    },
  });
  // A hundred is well above the limit of 32, so the model call below would get 503 if waiting
  // approvals were counted.
  const approvals = Array.from({ length: 100 }, (_, call) =>
    first.ask('approval.wait', { callId: `call_${call}`, tool: 'bash' }),
  );
  await expect.poll(() => waiting).toBe(100);
  expect((await first.model()).status).toBe(200);
  decision.resolve({ allowed: true });
  await Promise.all(approvals);
});

test.each([
  ['advisor.ask', { type: 'general', message: 'Well?' }],
  ['decision.ask', { questions: { fits: { type: 'boolean', question: 'Does it fit?' } } }],
])('%s is answered at once, however long the model thinks', async (action, fields) => {
  const { first, provide } = await runningWorld();
  // Left unresolved until the reply's headers have arrived. If the relay held them back for the
  // answer, the post would never resolve and the test would time out.
  const thought = Promise.withResolvers<object>();
  const ask = () => thought.promise;
  provide({ advisor: { modelId: () => undefined, ask }, decider: { available: () => true, ask } });
  // The HTTP client gives up when it waits five minutes for the headers.
  const reply = await first.post('/capabilities', first.capabilityManagement?.token, {
    action,
    sessionId: CHAT,
    ...fields,
  });
  thought.resolve({ advice: 'Yes.' });
  expect(await reply.json()).toEqual({ advice: 'Yes.' });
});

test('a request that is too large loses its oldest image, and later ones for that model do so unasked', async () => {
  const { first, gateway } = await runningWorld(json({}, 413), json({}));
  // A data URL of one repeated letter, so that the letter after "data:" identifies the image in a
  // sent body.
  const image = (name: string) => ({
    role: 'user',
    content: [{ type: 'image_url', image_url: { url: `data:${name.repeat(1000)}` } }],
  });
  // The assistant's message after the first image matters: the text that replaces the image refers
  // to that answer.
  const messages = [image('a'), { role: 'assistant', content: 'Seen' }, image('b'), image('c')];
  expect((await first.model({ messages })).status).toBe(200);
  await first.model({ messages });
  await first.model({ messages, model: SMALL_MODEL });
  // One entry per gateway call: the full request, its retry without a, the second request already
  // without a, and the other model's request, which keeps all three images.
  expect(gateway.calls.map(({ body }) => body.match(/(?<=data:)\w/g)?.join(''))).toEqual([
    'abc',
    'bc',
    'bc',
    'abc',
  ]);
  expect(gateway.calls[1]?.body).toContain('You saw it when you answered earlier');
});

test('a request that is too large by its text is left for the engine to compact', async () => {
  const { first, gateway } = await runningWorld(json({}, 413));
  // There is no image to take out, so the 413 goes back to the engine and no second call is made.
  expect((await first.model({ messages: [{ role: 'user', content: 'Long' }] })).status).toBe(413);
  expect(gateway.calls).toHaveLength(1);
});

const toolCall = `data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [{}] } }] })}\n\n`;

// Columns: the case, the member's message, the first reply, the answer to the retry, what the
// engine receives, and a pattern for the retry's body. No pattern means that no retry may be sent.
// In the first row "One " has already passed, so only the Chinese part is replaced and the retry
// continues from there; in the second nothing has passed, and the reply starts over.
test.each<[string, string, string, Answer, string, RegExp | undefined]>([
  [
    'is continued',
    'Hi',
    events('One ', '二'),
    eventStream(events('two')),
    events('One ', 'two'),
    /"One ".*Continue it/,
  ],
  [
    'is written again',
    'Hi',
    events('一'),
    eventStream(events('one')),
    events('one'),
    /"Hi\\n\\n<system-reminder>/,
  ],
  [
    'goes on when the retry fails',
    'Hi',
    events('一', '二'),
    json({}, 429),
    events('一', '二'),
    /Write it again/,
  ],
  ['stays after a tool call', 'Hi', toolCall + events('一'), json({}), toolCall + events('一'), undefined],
  ['stays for a member who writes it', '你好', events('一'), json({}), events('一'), undefined],
])('a reply that turns to Chinese %s', async (_case, content, reply, retry, received, reminder) => {
  const { first, gateway } = await runningWorld(eventStream(reply), retry);
  const answer = await first.model({ stream: true, messages: [{ role: 'user', content }] });
  expect(await answer.text()).toBe(received);
  // The first body is the engine's own request, so only what the relay sent after it is compared.
  expect(gateway.calls.slice(1).map(({ body }) => body)).toEqual(
    reminder ? [expect.stringMatching(reminder)] : [],
  );
});

test('the gateway is told what to expect from the prompt cache, and the outcome is recorded', async () => {
  const usage = { prompt_tokens: 1000, prompt_tokens_details: { cached_tokens: 900 } };
  const {
    first,
    gateway,
    events: recorded,
  } = await runningWorld(eventStream(`data: ${JSON.stringify({ usage })}`));
  // The second prompt extends the first under the same lineage.
  for (const messages of [['a'], ['a', 'b']]) {
    // The usage comes in the stream, so the first reply is read to its end before the second call
    // is made.
    await (await first.model({ messages }, { 'x-ostrel-prompt-lineage': 'f'.repeat(32) })).text();
  }
  // The first call has nothing to go by. The second expects the 1000 prompt tokens that the first
  // one reported.
  expect(gateway.calls.map(({ headers }) => headers['x-ostrel-cache-expected-tokens'])).toEqual([
    undefined,
    '1000',
  ]);
  const observed = recorded.filter(({ code }) => code === 'cache.observed');
  // 900 cached tokens against the expected 1000 still count as a hit.
  expect(observed.map(({ attributes }) => attributes?.['cacheVerdict'])).toEqual(['no_baseline', 'hit']);
});
