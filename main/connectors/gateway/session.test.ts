/*
 * Tests sessions, discovery, sign-in retries and the reuse of capabilities against a gateway
 * played by an injected fetch. The fake answers the opening handshake itself, logs each request,
 * and leaves the remaining numbered requests to the test's own function. Most session tests then
 * compare three things: the outcome, what was sent and in which order, and the code an agent would
 * get. The last tests use the classes directly, with a hand-set clock or a mocked issuer.
 */
import { describe, expect, test, vi } from 'vitest';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import { McpCapabilityReuse } from './capability.ts';
import { ConnectorGateway } from './client.ts';
import { ConnectorDiscoveryFailure, connectorExecutionFailure } from './failures.ts';
import {
  discoverConnectorTools,
  executeConnectorTool,
  executeWithConnectorAuthentication,
  probeConnector,
} from './operations.ts';

/**
 * One logged request, with the fields of its JSON body beside the HTTP verb. A notification has no
 * id, and the closing DELETE has neither id nor method.
 */
interface Sent {
  readonly verb: string;
  readonly headers: Record<string, string>;
  readonly id?: number;
  readonly method?: string;
  readonly params?: any;
}

/**
 * Echoes the id of the request, since a reply with another id is not accepted as its result.
 */
const result = ({ id }: Sent, value: unknown) => Response.json({ jsonrpc: '2.0', id, result: value });
const refusal = (status: number, code: string) => Response.json({ error: { code } }, { status });

/**
 * Chunks are encoded one at a time as the reader asks for them, so even an endless generator can
 * serve as a body. The chunk borders reach the parser as written.
 */
function events(chunks: Iterable<string>): Response {
  const bytes = (function* () {
    for (const chunk of chunks) yield Buffer.from(chunk);
  })();
  return new Response(ReadableStream.from(bytes) as ReadableStream, {
    headers: { 'content-type': 'text/event-stream' },
  });
}

function* endless(chunk: string) {
  for (;;) yield chunk;
}

/** A gateway that opens a session in due form, and leaves the rest to `answer`. */
function gateway(answer: (request: Sent) => Response, protocolVersion = '2025-06-18') {
  const sent: Sent[] = [];
  const recorded: DiagnosticRequest[] = [];
  const input = {
    baseUrl: 'https://cloud.test/gateway/',
    route: 'notes:1',
    token: 'first',
    renewToken: vi.fn(async () => 'second'),
    // Recorded events are kept, so that a test can also check what they must not contain.
    onDiagnostic: (event: DiagnosticRequest) => void recorded.push(event),
    async fetch(url: string, { method: verb = '', headers, body, redirect }: RequestInit) {
      // The colon in notes:1 must arrive as %3A, the base's trailing slash must not be doubled,
      // and redirects must be refused.
      expect([url, redirect]).toEqual(['https://cloud.test/gateway/mcp/notes%3A1', 'error']);
      const request: Sent = { verb, headers, ...JSON.parse((body ?? '{}') as string) };
      sent.push(request);
      // Covers the initialized notification and the closing DELETE, neither of which has an id.
      if (request.id === undefined) return new Response(null, { status: 202 });
      if (request.method !== 'initialize') return answer(request);
      return Response.json(
        { id: request.id, result: { protocolVersion } },
        { headers: { 'mcp-session-id': 's1' } },
      );
    },
  };
  // The extra fields come last, so a test can add or replace any part of the input, such as the
  // timeout.
  const call = (more = {}) => executeConnectorTool({ ...input, toolName: 'send', arguments: {}, ...more });
  return { input, call, sent, recorded, calls: () => sent.filter(({ method }) => method === 'tools/call') };
}

describe('a session', () => {
  test('keeps to the agreed version and session, renews a refused capability, and closes', async () => {
    // Refuses the first token only, so the call can succeed only after a renewal.
    const { call, sent, recorded } = gateway((request) =>
      request.headers['authorization'] === 'Bearer first'
        ? refusal(401, 'invalid_capability')
        : result(request, { content: [] }),
    );
    expect(await call({ projectId: 'p1' })).toEqual({ content: [] });
    // The first request offers 2025-11-25 and has no session id, and all later ones use the
    // version and id from the reply. The refused call is repeated under the same id 3, and the
    // DELETE already carries the renewed token.
    expect(
      sent.map(({ verb, id, method, headers }) => [
        method ?? verb,
        id,
        headers['authorization'],
        headers['mcp-protocol-version'],
        headers['mcp-session-id'],
      ]),
    ).toEqual([
      ['initialize', 1, 'Bearer first', '2025-11-25', undefined],
      ['notifications/initialized', undefined, 'Bearer first', '2025-06-18', 's1'],
      ['tools/call', 3, 'Bearer first', '2025-06-18', 's1'],
      ['tools/call', 3, 'Bearer second', '2025-06-18', 's1'],
      ['DELETE', undefined, 'Bearer second', '2025-06-18', 's1'],
    ]);
    expect(sent[2]?.headers['x-ostrel-project-id']).toBe('p1');
    expect(recorded).toMatchObject([{ level: 'warning', attributes: { recovery: 'capability-renewal' } }]);
    // Neither token may turn up anywhere in the diagnostics.
    expect(JSON.stringify(recorded)).not.toMatch(/first|second/);
  });

  test('finds its reply in an event stream, with a long id exact', async () => {
    // The pieces hold an event with empty data, a notification, and a server request that also has
    // id 3. The real reply follows, spread over two data lines, with chunk borders inside a field
    // name and inside a line ending.
    const { call } = gateway(() =>
      events([
        'id: 0\r\ndata:\r\n\r\ndata: {"method":"notifications/progress"}\n\ndata: {"id":3,"method":"ping"}\n\nda',
        'ta:   {"id":3,\r\ndata: "result":{"structuredContent":{"id":1234567890123456789,"n":1.5}}}\r',
        '\n\r\n',
      ]),
    );
    // The long id is beyond what a JavaScript number can hold exactly, so it comes back as a
    // string, while 1.5 stays a number.
    expect(await call()).toEqual({ structuredContent: { id: '1234567890123456789', n: 1.5 } });
  });

  // Sent with HTTP status 200 and a numeric code, so only the start of the message can name a
  // gateway code.
  const rpcError = (message: string) => () => Response.json({ id: 3, error: { code: -32000, message } });
  // A line that begins with a colon is a comment in an event stream. It adds a little over 2^20
  // bytes each time but never completes an event, so only the byte limit can end the stream.
  const megabyte = `: ${'x'.repeat(2 ** 20)}\n`;
  // Each row gives a name, the gateway's answer, the code of the session's failure and the code
  // the agent is told.
  test.each<[string, (request: Sent) => Response, string, string]>([
    ['a 403', () => refusal(403, 'anything'), 'http_error', 'connector_authorization_failed'],
    ['a 429', () => new Response('', { status: 429 }), 'http_error', 'limit_exceeded'],
    [
      'an outage',
      () => refusal(503, 'dependency_unavailable'),
      'dependency_unavailable',
      'connector_execution_failed',
    ],
    [
      'a bad request before its status',
      () => refusal(403, 'invalid_request'),
      'invalid_request',
      'connector_configuration_failed',
    ],
    ['a code in an RPC error', rpcError('tool_unavailable: gone'), 'tool_unavailable', 'resource_not_found'],
    ['another RPC error', rpcError('constructor'), 'rpc_error', 'connector_execution_failed'],
    [
      'a huge refusal',
      () => Response.json({ error: 'rate_limited', pad: 'x'.repeat(16_384) }, { status: 500 }),
      'http_error',
      'connector_execution_failed',
    ],
    [
      'a list as result',
      (request) => result(request, []),
      'invalid_rpc_result',
      'connector_execution_failed',
    ],
    ['no body', () => new Response(null), 'empty_body', 'connector_execution_failed'],
    [
      'an unfinished event',
      () => events(['data: {"id":3,"result":{}}\n']),
      'incomplete_stream',
      'connector_execution_failed',
    ],
    ['an endless stream', () => events(endless(megabyte)), 'body_too_large', 'connector_execution_failed'],
  ])('sends a call once, and closes, after %s', async (_, answer, code, toAgent) => {
    const { call, calls, sent } = gateway(answer);
    const error = await call().catch((failure: unknown) => failure);
    expect(error).toMatchObject({ code, stage: 'tools/call' });
    expect(connectorExecutionFailure(error).code).toBe(toAgent);
    // One tools/call in the log shows that no failure in the table led to a repeat, which could
    // run a tool twice. The last entry shows that the session was closed all the same.
    expect([calls().length, sent.at(-1)?.verb]).toEqual([1, 'DELETE']);
  });

  test('renews a capability only once', async () => {
    const { call, calls } = gateway(() => refusal(401, 'invalid_capability'));
    await expect(call()).rejects.toMatchObject({ code: 'invalid_capability', status: 401 });
    // The first attempt and the one after renewal. The second refusal goes to the caller.
    expect(calls()).toHaveLength(2);
  });

  test('ends a silent stream at its deadline, and still closes', async () => {
    // The body never yields a chunk and never ends, so only the 20 ms deadline can finish the
    // read.
    const { call, sent } = gateway(() => new Response(new ReadableStream()));
    await expect(call({ timeoutMs: 20 })).rejects.toMatchObject({ name: 'TimeoutError' });
    // The closing request must still go out although the deadline of the call has passed.
    expect(sent.at(-1)?.verb).toBe('DELETE');
  });

  test('refuses an unknown version before any tool is called', async () => {
    // The handshake agrees on a version the client does not know. The answer given here would be
    // used only if a tool were called.
    const { call, calls } = gateway(() => Response.error(), '2030-01-01');
    await expect(call()).rejects.toMatchObject({ code: 'unsupported_protocol', stage: 'initialize' });
    expect(calls()).toEqual([]);
  });
});

describe('discovery', () => {
  // Reads the cursor as a page number. The first request has no cursor and counts as page 1.
  const paged = (page: (number: number) => object) =>
    gateway((request) => result(request, page(Number(request.params.cursor ?? 1)))).input;
  // Each page has one tool and points to the next, and the last one returns null, which ends the
  // list. With last = 2 the cursors are "2" and then null.
  const numbered = (last: number) => (page: number) => ({
    tools: [{ name: `tool${page}` }],
    nextCursor: page < last ? String(page + 1) : null,
  });

  // Forty pages are exactly the limit, since the last of them brings no further cursor.
  test('follows 40 pages, and leaves out only the tools with odd names', async () => {
    expect(await discoverConnectorTools(paged(numbered(40)))).toHaveLength(40);
    // The first name starts with an underscore, the second is one character over the limit of 96,
    // and 7 is no object at all. A description that is not a string becomes empty, but its tool
    // stays.
    const tools = [{ name: '_x' }, { name: 'x'.repeat(97) }, 7, { name: 'fine', description: 7 }];
    expect(await discoverConnectorTools(paged(() => ({ tools })))).toEqual([
      { name: 'fine', description: '' },
    ]);
  });

  // With 41 pages, the fortieth still brings a cursor and the limit is hit before page 41 is
  // fetched. The second row repeats cursor "1" on its second page, and the third repeats a tool
  // name there.
  test.each<[string, (page: number) => object]>([
    ['pagination_limit', numbered(41)],
    ['invalid_pagination', () => ({ tools: [], nextCursor: '1' })],
    ['tool_limit', (page) => ({ tools: [{ name: 'same' }], nextCursor: String(page + 1) })],
    ['invalid_tool_list', () => ({})],
  ])('fails with %s, which is no reason to doubt the sign-in', async (code, page) => {
    await expect(discoverConnectorTools(paged(page))).rejects.toMatchObject({ code });
    // The probe asks for one page and does not look at its contents, so it resolves even for the
    // reply without a tool list.
    await probeConnector(paged(page));
  });
});

// Each row gives the failures that successive attempts throw, the number of sign-ins expected, and
// the result or final code.
test.each([
  ['an outage', ['http_error'], 0, 'http_error'],
  ['an expired sign-in', ['upstream_credentials_rejected'], 1, 'done'],
  [
    'a sign-in that did not help',
    ['connection_required', 'reauthentication_required'],
    1,
    'connector_verification_failed',
  ],
] as const)('after %s a call asks for at most one sign-in', async (_, failures, signIns, outcome) => {
  // Copied because each attempt takes one failure off the front. Once none is left, the attempt
  // succeeds.
  const waiting = [...failures];
  const authenticate = vi.fn(async () => undefined);
  const execute = async () => {
    const code = waiting.shift();
    if (code) throw new ConnectorDiscoveryFailure(code, 502);
    return 'done';
  };
  const ended = await executeWithConnectorAuthentication({
    signal: new AbortController().signal,
    execute,
    authenticate,
  }).catch((error: CapabilityFailure) => error.code);
  // A second sign-in failure becomes connector_verification_failed and does not ask again. An
  // outage is passed on without a sign-in.
  expect([ended, authenticate.mock.calls.length]).toEqual([outcome, signIns]);
});

test('an outage while a session opens is told apart from one that may have hit the tool', () => {
  // Fails in the handshake, before any tools/call. The same status during tools/call would give
  // connector_execution_failed.
  const failure = new ConnectorDiscoveryFailure('http_error', 504, 'notifications/initialized');
  expect(connectorExecutionFailure(failure)).toEqual(
    new CapabilityFailure('connector_initialization_failed'),
  );
});

test('a capability is reused until 30 seconds before its end, and only within its activation', async () => {
  let now = 0;
  let issued = 0;
  // Each issue returns the next number as its token, so the token tells which issue it came from.
  const reuse = new McpCapabilityReuse(
    async () => ({ token: String(++issued), expiresAtSeconds: 100 }),
    () => now,
  );
  const { signal } = new AbortController();
  const activation = {};
  await reuse.token(activation, signal);
  // In whole seconds this is 69, and 69 + 30 is still below 100, so token 1 is reused. The new
  // object beside it is another activation and gets token 2.
  now = 69_999;
  expect([await reuse.token(activation, signal), await reuse.token({}, signal)]).toEqual(['1', '2']);
  // Now 70 + 30 equals 100, which no longer counts as enough time, so a third token is issued.
  now = 70_000;
  expect(await reuse.token(activation, signal)).toBe('3');
});

test('a call that outlives its member’s sign-in gets no capability in the next one’s name', async () => {
  // Always rejects, so a probe that gets as far as the issuer can be told by the message
  // "offline".
  const issue = vi.fn(() => Promise.reject(new Error('offline')));
  const gateway = new ConnectorGateway({
    baseUrl: 'https://cloud.test/gateway',
    localData: { access: null },
    isSignedIn: (accountId) => accountId === 'jonas',
    issue,
    record: () => undefined,
  });
  // No local data is open, so both probes skip the reuse store and depend on the sign-in check.
  const probe = (accountId: string) =>
    gateway.probe({ accountId, organizationId: 'northfold' }, { route: 'notes', timeoutMs: 1000 });
  await expect(probe('mara')).rejects.toThrow('Connector scope changed.');
  // The refusal has to come before the issuer is asked, because the issuer is given the
  // organization but not the account.
  expect(issue).not.toHaveBeenCalled();
  // The signed-in account passes the check and reaches the issuer, which shows that the first
  // refusal was due to the account.
  await expect(probe('jonas')).rejects.toThrow('offline');
});
