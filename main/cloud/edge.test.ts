import { expect, test, vi } from 'vitest';
import { uuid } from '../support/testing/uuid.ts';
import {
  AchievementSyncRepository,
  DecisionGatewayClient,
  SearchCapabilityEdgeRepository,
  TemplateAuthoringRepository,
} from './edge.ts';
import type { CloudTransport } from './transport.ts';

const BACKEND = 'https://backend.example';
const GATEWAY = `${BACKEND}/functions/v1/search-gateway`;
/**
 * Its controller is dropped at once, so this signal can never abort.
 */
const never = new AbortController().signal;

const json = (value: unknown, init?: ResponseInit) => new Response(JSON.stringify(value), init);

/**
 * A valid grant for one search; `more` is spread last, so a test can spoil a single field.
 */
const capability = (more: object = {}) => ({
  endpointUrl: `${GATEWAY}/`,
  path: '/search',
  token: 'right-to-search',
  defaultProviderId: 'provider',
  configurationRevision: 3,
  ...more,
});

/**
 * Replies are handed out in order. A call beyond the last gets Response.error(), which has status
 * 0 and so counts as a failure.
 */
function search(...replies: Response[]) {
  const fetcher = vi.fn(async (_url: string, _init: RequestInit) => replies.shift() ?? Response.error());
  const onDiagnostic = vi.fn();
  const repository = new SearchCapabilityEdgeRepository({
    supabaseUrl: BACKEND,
    publishableKey: 'key',
    accessToken: async () => 'member',
    fetcher,
    onDiagnostic,
  });
  // The session id stands both in the context and in the request; `more` changes only the request,
  // which lets a test make the two disagree.
  const ask = (more: object = {}) =>
    repository.search(
      { organizationId: uuid(1), deviceId: 'device', sessionId: 'chat' },
      { query: 'coffee', sessionId: 'chat', ...more },
      never,
    );
  return { ask, fetcher, onDiagnostic };
}

// A search takes two calls: the first, as the member, fetches the right to search, and the second
// uses it at the gateway.
test('the search gateway gets the right to search and never the token of the member', async () => {
  const { ask, fetcher, onDiagnostic } = search(json(capability()), json({ output: 'found' }));
  expect(await ask()).toEqual({ output: 'found' });
  const [issued, searched] = fetcher.mock.calls;
  expect(issued?.[1].headers).toMatchObject({ authorization: 'Bearer member', apikey: 'key' });
  // The endpoint ends in a slash and the path begins with one, yet the joined address must have
  // just one.
  expect(searched?.[0]).toBe(`${GATEWAY}/search`);
  // toEqual allows no further header, so the publishable key would fail here as well.
  expect(searched?.[1].headers).toEqual({
    authorization: 'Bearer right-to-search',
    'content-type': 'application/json',
  });
  expect(onDiagnostic).toHaveBeenLastCalledWith(
    expect.objectContaining({ stage: 'gateway-result', outcome: 'completed', provider: 'provider' }),
  );
});

// Both paths climb out of the gateway's folder to a neighbouring function. URL parsing treats
// %2e%2e like two dots, so a check of the raw text would miss the third row.
test.each([
  ['another host', { endpointUrl: 'https://elsewhere.example/functions/v1/search-gateway' }],
  ['another function by its path', { path: '/../gateway-capability' }],
  ['another function by an encoded path', { path: '/%2e%2e/gateway-capability' }],
])('a right to search that leads to %s is not used', async (_, more) => {
  const { ask, fetcher } = search(json(capability(more)), json({ output: 'stolen' }));
  await expect(ask()).rejects.toThrow('Unexpected search gateway destination');
  // Only the right was fetched; the prepared second reply was never asked for.
  expect(fetcher).toHaveBeenCalledTimes(1);
});

test('a search fails with a code that the agent can act on', async () => {
  // Here the first call is already turned down, so no right to search is ever issued.
  await expect(search(new Response(null, { status: 429 })).ask()).rejects.toMatchObject({
    code: 'rate_limited',
  });
  // The right is issued and the gateway itself fails, with an error body of 20,000 characters that
  // must not get in the way of the code.
  const huge = new Response('x'.repeat(20_000), { status: 503 });
  await expect(search(json(capability()), huge).ask()).rejects.toMatchObject({
    code: 'provider_unavailable',
  });
  const refused = search();
  // Neither a provider chosen by the caller nor a session other than that of the context is
  // accepted, and both are refused before any call.
  await expect(refused.ask({ provider: 'mine' })).rejects.toThrow('Invalid governed web search request');
  await expect(refused.ask({ sessionId: 'other' })).rejects.toThrow('Invalid governed web search request');
  expect(refused.fetcher).not.toHaveBeenCalled();
});

const item = (more: object = {}) => ({
  key: 'first_run' as const,
  ruleVersion: 1 as const,
  version: 1,
  payloadHash: 'a'.repeat(64),
  earnedAt: '2026-05-01T09:00:00Z',
  sourceClass: 'desktop_run' as const,
  catalogueVersion: 1 as const,
  selectionId: null,
  ...more,
});

/**
 * Boils a sync down to one comparable value: the number of acknowledged items if it succeeds,
 * otherwise the status, the seconds to wait and the number of calls made.
 */
async function share(items: object[], reply?: Response) {
  const fetcher = vi.fn(async () => reply ?? Response.error());
  // The clock stands 200 ms before nine, so the item's earnedAt lies slightly in the future and
  // must still be accepted.
  const now = () => Date.parse('2026-05-01T09:00:00Z') - 200;
  const repository = new AchievementSyncRepository({
    supabaseUrl: BACKEND,
    accessToken: async () => 'member',
    fetcher,
    now,
  });
  const request = {
    operation: 'sync',
    protocolVersion: 2,
    organizationId: uuid(1),
    items,
    pull: true,
  } as never;
  return repository.sync(request, never).then(
    (result) => result.acknowledged.length,
    (error) => [error.status, error.retryAfterSeconds, fetcher.mock.calls.length],
  );
}

/**
 * Fits the item above in key, version and payload hash; changing one of them makes it a reply
 * about something else.
 */
const acknowledged = (more: object = {}) =>
  json({
    acknowledged: [{ key: 'first_run', version: 1, payloadHash: 'a'.repeat(64), ...more }],
    unlocks: [],
    hasMore: false,
  });
const refused = (status: number, retryAfter: string) =>
  new Response('x', { status, headers: { 'retry-after': retryAfter } });

// The last number in a failure tells who refused: 0 means the request never left, 1 that the reply
// was not good enough. In the last row 09:01:30 is 90.2 seconds after the fake clock, which is
// rounded up to 91.
test.each([
  ['confirmed', [item()], acknowledged(), 1],
  ['one achievement twice', [item(), item()], undefined, [400, null, 0]],
  ['a selection in the first catalogue', [item({ selectionId: 'b'.repeat(64) })], undefined, [400, null, 0]],
  ['a reply for another version', [item()], acknowledged({ payloadHash: 'c'.repeat(64) }), [503, null, 1]],
  ['a reply that is no JSON', [item()], new Response('<html>'), [503, null, 1]],
  ['too many requests', [item()], refused(429, '120'), [429, 120, 1]],
  ['busy until a moment', [item()], refused(503, 'Fri, 01 May 2026 09:01:30 GMT'), [503, 91, 1]],
])('sharing achievements: %s', async (_, items, reply, expected) => {
  expect(await share(items, reply)).toEqual(expected);
});

test('template commands keep to their version, and canvas positions stay out of the answer', async () => {
  const task = { node_id: uuid(2), title: 'Ask', position: { x: 1, y: 2 }, canvas_position: { x: 1, y: 2 } };
  // The same task appears in a list and on its own, so both places have to be handled. The entry
  // without a node_id keeps its position of 1, which is not a place on a canvas.
  const data = { nodes: [task, { title: 'no task', position: 1 }], node: task };
  const rpc = vi.fn(async (_procedure: string, _input: object) => ({ ok: true, data, receipt: null }));
  const repository = new TemplateAuthoringRepository({ rpc } as unknown as CloudTransport);
  const execute = (input: object, context?: object) =>
    repository.execute({
      organizationId: uuid(1),
      actorUserId: uuid(3),
      operation: 'ostrel_templates_search',
      input,
      context: context as never,
    });
  expect(await execute({})).toMatchObject({
    data: { nodes: [{ node_id: uuid(2), title: 'Ask' }, { position: 1 }], node: { title: 'Ask' } },
  });
  // toMatchObject above overlooks additional fields, so the absence of this one is looked for in
  // the text of the whole answer.
  expect(JSON.stringify(await execute({}))).not.toContain('canvas_position');
  await execute({}, { retrySettingsVisible: true });
  await execute({}, { retrySettingsVisible: true, projectId: uuid(4) });
  // The last character of the procedure name is its version: 2 without a context, 3 once retry
  // settings are visible, 4 when a project is named too.
  expect(rpc.mock.calls.map(([procedure]) => procedure.at(-1))).toEqual(['2', '2', '3', '4']);
  // An unknown key comes back as a failed result instead of an exception, and the count of 4 below
  // shows that it never reached the backend.
  expect(await execute({ unknown: 1 })).toMatchObject({
    ok: false,
    error: { diagnostics: { origin: 'cloud_adapter', received_keys: ['unknown'] } },
  });
  expect(rpc).toHaveBeenCalledTimes(4);
});

/**
 * Two criteria are the fewest that a choice may have; the test below takes one away.
 */
const question = {
  type: 'choice',
  instructions: 'Which team?',
  criteria: { billing: '', support: '' },
} as const;
const decision = { organizationId: uuid(1), state: 'The machine leaks.', questions: { team: question } };

/**
 * An Error is thrown, the way fetch rejects when the network fails, and a Response is returned. It
 * is the same Response at each call and its body can be read only once, so one decider serves one
 * successful call.
 */
function decider(reply: Response | Error) {
  const fetcher = vi.fn(async (_url: string, _init: RequestInit) => {
    if (reply instanceof Error) throw reply;
    return reply;
  });
  const client = new DecisionGatewayClient({
    supabaseUrl: BACKEND,
    accessToken: async () => 'member',
    fetcher,
  });
  return { client, fetcher };
}

test('the decider is asked as the member, and answers in its form or not at all', async () => {
  const answer = { answers: { team: { choice: 'support' } }, model: 'small', usage: { costUsd: null } };
  const { client, fetcher } = decider(json(answer));
  expect(await client.decide(decision)).toEqual(answer);
  // With redirect set to 'error' the fetch fails on a redirect instead of following it to another
  // address.
  expect(fetcher).toHaveBeenCalledWith(
    `${BACKEND}/functions/v1/decision-gateway`,
    expect.objectContaining({ body: JSON.stringify(decision), redirect: 'error' }),
  );
  expect(await decider(json({ ready: true })).client.status(uuid(1))).toBe(true);
  // Status 200 with an empty body is no decision, so it must fail as well.
  await expect(decider(new Response()).client.decide(decision)).rejects.toThrow();
  const odd = { ...decision, questions: { team: { ...question, criteria: { billing: '' } } } };
  await expect(client.decide(odd)).rejects.toThrow('Expected 2 to 255 entries.');
  // Still the one call from the first decision: the question with a single criterion was refused
  // before sending.
  expect(fetcher).toHaveBeenCalledTimes(1);
});

/**
 * Built like a failed fetch in Node, where the TypeError says little and the cause holds the code
 * and the system call.
 */
const connection = (code: string, syscall: string) =>
  new TypeError('fetch failed', { cause: Object.assign(new Error(code), { code, syscall }) });
/**
 * The message has 600 characters, and the test expects it back in full.
 */
const rejection = { code: 'decision_api_request_rejected', message: 'x'.repeat(600), detail: 'too long' };

// A refused connection proves that the request was never sent, so requestNotSent is true. After a
// reset while reading, the backend may have done the work already, so it must be false.
test.each<[string, Response | Error, object]>([
  ['that nobody took', connection('ECONNREFUSED', 'connect'), { code: 'unavailable', requestNotSent: true }],
  ['whose answer was lost', connection('ECONNRESET', 'read'), { code: 'unavailable', requestNotSent: false }],
  ['at a backend without a decider', json({}, { status: 404 }), { code: 'unavailable', providerCode: null }],
  [
    'that the model refused',
    json({ error: rejection }, { status: 422 }),
    {
      code: 'failed_precondition',
      providerCode: rejection.code,
      message: rejection.message,
      details: { detail: 'too long' },
    },
  ],
])('a decision %s fails with what its caller needs to know', async (_, reply, failure) => {
  await expect(decider(reply).client.decide(decision)).rejects.toMatchObject(failure);
});
