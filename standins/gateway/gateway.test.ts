/*
 * Exercises the model gateway over HTTP, against a backend that is started afresh for each test.
 * The providers' own client libraries check the wire formats, and plain requests check refusals,
 * capabilities, policy and quota. Tests script the model's answers and change the backend's state
 * through `gateway.control`, then call the gateway with the shared `token`. The helpers read that
 * token at the moment of the call, so a test can spoil it first.
 */
import Anthropic from '@anthropic-ai/sdk';
import OpenAI from 'openai';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { unframeQuotaStream } from '../../main/contracts/usage/quota-stream.ts';
import type { UsageQuotaSnapshot } from '../../main/contracts/usage/quota.ts';
import { Desktop } from '../backend/testing/desktop.ts';
import { GATEWAY_MODELS } from './models.ts';
import { type GatewayMember, startGateway } from './testing/member.ts';

/**
 * Relies on the order of `GATEWAY_MODELS`: custom, openai, anthropic, google. Reordering that list
 * would send these tests to the wrong routes.
 */
const [chatModel, responsesModel, messagesModel, generateModel] = GATEWAY_MODELS;
const HELLO = [{ role: 'user' as const, content: 'Hello' }];

let gateway: GatewayMember;
/**
 * Some tests overwrite this on purpose; `beforeEach` issues a new one, so the change does not leak
 * into the next test.
 */
let token: string;

/**
 * Sends a valid streamed chat request unless told otherwise. Fields in `body` and `headers`
 * replace the defaults, so a test names just what it changes.
 */
function post(body: object = {}, headers: Record<string, string> = {}, route = 'v1/chat/completions') {
  return fetch(`${gateway.backend.origin}/llm/${route}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, ...headers },
    body: JSON.stringify({ model: chatModel.id, stream: true, messages: HELLO, ...body }),
  });
}

/**
 * Joins the status and the gateway's error code into one string, such as `403 quota_exceeded`, so
 * a single expectation covers both. The body stays unread for the test to use.
 */
const refusalOf = ({ status, headers }: Response) =>
  `${status} ${headers.get('x-ostrel-gateway-error-code')}`;

beforeEach(async () => {
  gateway = await startGateway();
  token = await gateway.capability();
});
afterEach(() => gateway.backend.close());

describe("the providers' own clients", () => {
  // The umlaut takes two bytes in UTF-8, so text that is decoded wrongly on the way would fail the
  // comparison.
  const input = { city: 'Köln' };
  // The clients hand over arguments as JSON text, which is compared as a string. Even a difference
  // in spacing would count.
  const tool = { name: 'weather', arguments: JSON.stringify(input) };
  // Without retries, a failed call shows up at once and does not use up a second scripted answer.
  const openai = () =>
    new OpenAI({ baseURL: `${gateway.backend.origin}/llm/v1`, apiKey: token, maxRetries: 0 });

  beforeEach(() => {
    // The two strings are neighbouring fragments of one text, which the clients must show as `Let
    // me look.`. They are kept apart to prove that streaming delivers pieces.
    const answer = {
      steps: [{ reasoning: 'Hm.' }, 'Let me ', 'look.', { call: 'weather', input }],
      usage: { input: 9, output: 4 },
    };
    // Each test below calls twice, streamed and then whole, so two answers are set. The second is
    // marked for `text`, as in the generate-content test, which also asks for a whole reply.
    return gateway.control.answer(answer, { ...answer, for: 'text' });
  });

  it('read chat completions, streamed and whole', async () => {
    const request = { model: chatModel.id, messages: HELLO };
    const { completions } = openai().chat;
    // Both answers go through the same expectation, so the assembled stream and the whole reply
    // cannot drift apart in these fields.
    for (const answer of [
      await completions.stream(request).finalChatCompletion(),
      await completions.create(request),
    ]) {
      expect(answer).toMatchObject({
        choices: [
          {
            finish_reason: 'tool_calls',
            message: { content: 'Let me look.', tool_calls: [{ function: tool }] },
          },
        ],
        usage: { prompt_tokens: 9, completion_tokens: 4 },
      });
    }
  });

  it('read responses, streamed and whole', async () => {
    const request = { model: responsesModel.id, input: 'Hello' };
    const snapshots: string[] = [];
    const stream = openai()
      .responses.stream(request)
      .on('response.output_text.delta', ({ snapshot }) => snapshots.push(snapshot));
    for (const answer of [await stream.finalResponse(), await openai().responses.create(request)]) {
      expect(answer).toMatchObject({
        status: 'completed',
        output: [
          { summary: [{ text: 'Hm.' }] },
          { content: [{ text: 'Let me look.' }] },
          { type: 'function_call', ...tool },
        ],
        usage: { input_tokens: 9, output_tokens: 4 },
      });
    }
    // Two growing snapshots show that the text came as two deltas. One snapshot would mean that
    // the pieces had been merged before sending.
    expect(snapshots).toEqual(['Let me ', 'Let me look.']);
  });

  it('read messages, streamed and whole', async () => {
    // This client adds `/v1/messages` itself, so the base address ends before `v1`, unlike the one
    // above. `authToken` is sent as a bearer header, which is where the gateway looks; a null
    // `apiKey` keeps a key from the environment out of it.
    const { messages } = new Anthropic({
      baseURL: `${gateway.backend.origin}/llm`,
      apiKey: null,
      authToken: token,
      maxRetries: 0,
    });
    const request = { model: messagesModel.id, max_tokens: 100, messages: HELLO };
    for (const answer of [await messages.stream(request).finalMessage(), await messages.create(request)]) {
      expect(answer).toMatchObject({
        stop_reason: 'tool_use',
        content: [
          { thinking: 'Hm.' },
          { text: 'Let me look.' },
          { type: 'tool_use', name: 'weather', input },
        ],
        usage: { input_tokens: 9, output_tokens: 4 },
      });
    }
  });
});

it('answers a whole generate-content request, also after a call that failed', async () => {
  await gateway.control.answer({ for: 'text', steps: ['Hi.'] });
  // `post` still adds its default chat model, messages and `stream: true` to this body. The model
  // named in the path has to win, since the chat model is not served on this route and would be
  // refused.
  const response = await post(
    {
      contents: [
        { role: 'user', parts: [{ text: 'Hello' }] },
        { role: 'model', parts: [{ functionCall: { name: 'read', args: {} } }] },
        { role: 'user', parts: [{ functionResponse: { name: 'read', response: { error: 'Not found' } } }] },
      ],
    },
    {},
    `v1beta/models/${generateModel.id}:generateContent`,
  );
  expect(await response.json()).toMatchObject({
    candidates: [{ content: { parts: [{ text: 'Hi.' }] }, finishReason: 'STOP' }],
  });
});

describe('capabilities', () => {
  // A function, because `gateway` is not yet set when the table of cases is built.
  const member = () => ({ organizationId: gateway.organizationId, userId: gateway.userId });

  // Each case pairs the end of a test name with the step that makes the token invalid. The steps
  // run inside the test, after `beforeEach` has issued a good token. The clock moves by 900,000
  // milliseconds, which is 15 minutes.
  it.each<[string, () => Promise<unknown>]>([
    ['of the other kind', async () => (token = await gateway.capability('mcp'))],
    ["that is the member's session token", async () => (token = gateway.desktop.token ?? '')],
    ['with a changed signature', async () => (token += 'x')],
    ['that has expired', () => gateway.control.change({ change: 'shift_clock', milliseconds: 900_000 })],
    ['that was revoked', () => gateway.control.change({ change: 'revoke_capabilities', ...member() })],
    [
      'of a suspended member',
      () => gateway.control.change({ change: 'suspend_member', ...member(), suspended: true }),
    ],
  ])('refuses one %s', async (_, spoil) => {
    await spoil();
    const response = await post();
    expect(refusalOf(response)).toBe('401 invalid_capability');
    expect(await response.json()).toMatchObject({ error: { code: 'invalid_capability' } });
    // An empty list proves that the refusal came before the model was asked.
    expect(await gateway.control.modelRequests()).toEqual([]);
  });

  // The two kinds of token must not stand in for each other: a session gets 403 for an
  // organization with a random ID, and a capability used as a session gets 401.
  it('issues none for another organization, and takes none for a session', async () => {
    const issue = (desktop: Desktop, organizationId: string) =>
      desktop.call('POST', '/functions/v1/gateway-capability', { kind: 'llm', organizationId });
    expect((await issue(gateway.desktop, crypto.randomUUID())).status).toBe(403);
    expect((await issue(new Desktop(gateway.backend, token), gateway.organizationId)).status).toBe(401);
  });
});

it('refuses a model on the wrong route or outside the policy', async () => {
  // This model exists and is granted, but it answers on the messages route, not on the chat route
  // that `post` uses by default.
  expect(refusalOf(await post({ model: messagesModel.id }))).toBe('403 model_access_denied');
  await gateway.control.change({
    change: 'publish_policy',
    organizationId: gateway.organizationId,
    grants: { modelIds: [] },
  });
  // The default model passed in other tests, so what refuses it here is the newly published empty
  // list. The same token is used, which shows that the policy is read on each call.
  expect(refusalOf(await post())).toBe('403 model_access_denied');
});

const CALL = { role: 'assistant', tool_calls: [{ id: 'a', function: { name: 'read', arguments: '{}' } }] };
// In the first case a user message arrives while call `a` is still open. In the second no call `a`
// was made. In the third the conversation ends with the assistant.
it.each([
  ['a call without its result', [...HELLO, CALL, ...HELLO]],
  ['a result without its call', [...HELLO, { role: 'tool', tool_call_id: 'a', content: '' }]],
  ['nothing to answer', [...HELLO, { role: 'assistant', content: 'Hi' }]],
])('refuses a conversation with %s', async (_, messages) => {
  expect(refusalOf(await post({ messages }))).toBe('400 invalid_request');
});

// The same bytes are sent twice and only the declared type differs. The accepted GIF shows that
// the refusal of the PNG is due to the mismatch, not to the picture itself.
it('refuses a picture whose content is not of the type that it is sent as', async () => {
  const send = (type: string) =>
    post({
      messages: [
        {
          role: 'user',
          content: [{ type: 'image_url', image_url: { url: `data:image/${type};base64,${btoa('GIF89a')}` } }],
        },
      ],
    });
  expect((await send('gif')).status).toBe(200);
  expect(refusalOf(await send('png'))).toBe('400 provider_request_rejected');
});

it('counts usage against the allowance until the week ends', async () => {
  const { organizationId, userId, control, desktop } = gateway;
  await control.change({ change: 'set_allowance', organizationId, userId, allowanceUsd: '1' });
  // At 1 dollar per million input tokens and 5 per million output tokens, a call costs 0.50 + 0.10
  // = 0.60 dollars. The first leaves the member below the allowance of 1 dollar, so the second may
  // still run and brings the total to 1.20.
  await control.answer({ steps: ['Costly.'], usage: { input: 500_000, output: 20_000 }, times: 2 });
  const used: string[] = [];
  // Keeps the first three characters of each amount, enough to tell 0.0, 0.6 and 1.2 apart
  // whatever number of decimals follows.
  const note = ({ meters }: UsageQuotaSnapshot) =>
    void used.push(...meters.map(({ usedUsd }) => usedUsd.slice(0, 3)));

  for (let call = 0; call < 2; call += 1) {
    const { body, headers } = await post({}, { 'x-ostrel-quota-stream': '1' });
    const pieces = unframeQuotaStream(
      body as ReadableStream,
      note,
      headers.get('x-ostrel-provider-content-type'),
    );
    // The stream has to be read to its end: the snapshots reach `note` while it is being
    // unwrapped, and the closing one comes after the answer.
    expect(await new Response(ReadableStream.from(pieces)).text()).toMatch(/Costly\..+\[DONE\]\n\n$/s);
  }
  const refused = await post();
  expect(refusalOf(refused)).toBe('403 quota_exceeded');
  note(((await refused.json()) as { quotaSnapshot: UsageQuotaSnapshot }).quotaSnapshot);
  const read = { target_organization_id: organizationId, target_user_id: userId };
  note(await desktop.rpc('read_usage_quota_snapshot', read));
  // Seven days bring the next allowance period, in which usage starts from zero again. The member
  // signs in anew, so the last reading does not depend on a session from before the jump.
  await control.change({ change: 'shift_clock', milliseconds: 7 * 86_400_000 });
  note(await (await Desktop.signedIn(gateway.backend, 'mara')).rpc('read_usage_quota_snapshot', read));
  // Two readings for each of the two calls, before and after, then one from the refusal, one from
  // the database function, and one in the new week.
  expect(used).toEqual(['0.0', '0.6', '0.6', '1.2', '1.2', '1.2', '0.0']);
});
