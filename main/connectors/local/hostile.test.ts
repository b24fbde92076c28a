// What the engine makes of servers that misbehave, over real sockets.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import type { ApiToolDefinition } from '../../contracts/connectors/definition-shape.ts';
import { anySignal } from '../../support/wait.ts';
import { odataQueryTools } from '../api/odata/query-tools.ts';
import { practiceRoutes } from './network/routes.ts';
import { apiBinding, Computer, mcpBinding, serve } from './testing/computer.ts';

const ORIGIN = 'http://erp.ostrel.test';
/**
 * The quote and the backslash matter: inside a JSON text both are escaped, so the raw token does
 * not occur there letter for letter. The case with the token in JSON text ends in
 * `credential_in_response` because the escaped spelling is looked for as well.
 */
const TOKEN = 'to"ken\\of-the-member';
const MEBIBYTE = 1024 * 1024;

/**
 * Declared as not read-only, so a call that breaks off half way may have taken effect. The cases
 * that cut or spoil its answer therefore expect exactly one request.
 */
const WRITE: ApiToolDefinition = {
  name: 'write',
  description: 'Writes.',
  parameters: {},
  operation: { kind: 'http_json', origin: ORIGIN, method: 'POST', path: '/write' },
  readOnly: false,
  risk: 'low',
};
const entitySets = [{ name: 'Items' }];
const TOOLS = odataQueryTools({ serviceRoot: ORIGIN, format: 'value', entitySets, functionImports: [] }, [
  'Items',
]);
const api = () => apiBinding([...TOOLS, WRITE], { kind: 'bearer' });

/**
 * Each entry is a function that builds a binding, the tool's name and its arguments. Building
 * happens inside the test, so no case shares a binding with another.
 */
const CALLS = {
  query: [api, 'query_records', { dataSet: 'Items', top: 50 }],
  export: [api, 'export_records', { dataSet: 'Items' }],
  download: [api, 'download_file', { dataSet: 'Items', filter: 'x', field: 'a', fileName: 'a.bin' }],
  write: [api, 'write', {}],
  mcp: [() => mcpBinding({ url: `${ORIGIN}/mcp` }, ['act'], 'static_bearer'), 'act', {}],
  legacy: [
    () => mcpBinding({ url: `${ORIGIN}/sse`, transport: 'legacy_sse' }, ['act'], 'static_bearer'),
    'act',
    {},
  ],
} as const;

/**
 * `count` is the number of the request, starting at 1, and whatever a behaviour returns is
 * dropped.
 */
type Behaviour = (response: ServerResponse, count: number, request: IncomingMessage) => unknown;

const send = (response: ServerResponse, value: unknown, status = 200) =>
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value));

/**
 * Sends the headers once and then the same chunk for as long as the client listens. Such a call
 * ends only when the client gives up, so a case that uses it shows that some limit exists.
 */
function endless(response: ServerResponse, type: string, chunk: string): void {
  response.writeHead(200, { 'content-type': type });
  // The next write waits for the callback of the one before, so chunks do not pile up in memory
  // when the client reads slowly. An error, as after a disconnect, ends the loop; `setImmediate`
  // lets other work run between two writes.
  const pump = () => response.write(chunk, (error) => error ?? setImmediate(pump));
  pump();
}

/**
 * The link carries the request's number, so it differs on each page: the first answer points to
 * `Items?page=1`, the second to `Items?page=2`. A check for repeated links cannot stop this, which
 * leaves the limits on pages, rows and bytes to do it.
 */
const pages =
  (row: object): Behaviour =>
  (response, count) =>
    send(response, { value: [row], '@odata.nextLink': `Items?page=${count}` });
/**
 * The link is the same in every answer. With `Items?page=1` the first page leads to a second,
 * whose link has then been followed already, so the export stops at 2 rows after 2 requests.
 */
const linkTo =
  (link: string): Behaviour =>
  (response) =>
    send(response, { value: [{}], '@odata.nextLink': link });

/** Behaves until the tool is called. */
const atToolCall =
  (behaviour: (response: ServerResponse, message: any) => unknown): Behaviour =>
  async (response, _count, request) => {
    // Reading the body as JSON means that this suits only requests that carry one. The server
    // names no session id, so the client has no session to end and sends no DELETE without a body.
    const message: any = await json(request);
    if (message.method === 'notifications/initialized') return response.writeHead(202).end();
    // The client's replies to server requests have no `method` and end up here too, so a behaviour
    // that sends requests must tell them apart from the tool call.
    if (message.method !== 'initialize') return behaviour(response, message);
    // The ids are fixed because the client numbers its requests from 1: `initialize` is 1 and the
    // tool call is 2. The notification between them has no id but is a request over HTTP, so a
    // plain tool call is the third one that the server counts.
    return send(response, {
      jsonrpc: '2.0',
      id: 1,
      result: { protocolVersion: '2025-03-26', capabilities: {} },
    });
  };
const event = (message: object) => `data: ${JSON.stringify({ jsonrpc: '2.0', ...message })}\n\n`;
const result = (text: string) =>
  atToolCall((response) =>
    send(response, { jsonrpc: '2.0', id: 2, result: { content: [{ type: 'text', text }] } }),
  );
/**
 * Answers the tool call with pings and each reply to a ping with the status `answer`. With 202,
 * three requests lead up to the tool call and 64 replies follow, which makes 67; the ping after
 * that ends the call before a reply is sent. With 401 the first reply already fails, which makes
 * 4.
 */
const pings = (answer: number) =>
  atToolCall((response, { method }) =>
    method
      ? endless(response, 'text/event-stream', event({ id: 0, method: 'ping' }))
      : response.writeHead(answer).end(),
  );

const FAILED = 'connector_execution_failed';

/** The case, the call, the server, how the call ends, the reason reported, and how many requests the server saw. */
const CASES: [string, keyof typeof CALLS, Behaviour, string | RegExp, string | null, number][] = [
  [
    'a redirect to loopback',
    'query',
    (r) => r.writeHead(302, { location: 'http://127.0.0.1/' }).end(),
    /"status":302/,
    'provider_request_failed',
    1,
  ],
  [
    'a redirect to link-local',
    'mcp',
    (r) => r.writeHead(307, { location: 'http://169.254.169.254/' }).end(),
    FAILED,
    'provider_request_failed',
    1,
  ],
  ['a next link to link-local', 'query', linkTo('http://169.254.169.254/x'), FAILED, 'destination_denied', 1],
  [
    'a next link with a login',
    'export',
    linkTo('http://a:b@erp.ostrel.test/x'),
    FAILED,
    'destination_denied',
    1,
  ],
  [
    'a message address elsewhere',
    'legacy',
    (r) => endless(r, 'text/event-stream', 'event: endpoint\ndata: //localhost/\n\n'),
    FAILED,
    'destination_denied',
    1,
  ],
  [
    'no message address',
    'legacy',
    (r) => endless(r, 'text/event-stream', 'data: {}\n\n'),
    FAILED,
    'unexpected_response',
    1,
  ],
  ['endless pages', 'query', pages({}), /"hasMore":true/, null, 5],
  ['endless pages', 'export', pages({ a: 1 }), /"rows":200,"complete":false/, null, 200],
  ['endless pages', 'download', pages({ a: 'AAAA' }), /continues beyond/, 'provider_request_failed', 50],
  [
    'a link to the same page',
    'export',
    linkTo('Items?page=1'),
    /"rows":2,"complete":false.*Narrow the filter/,
    null,
    2,
  ],
  [
    'endless heavy pages',
    'export',
    pages({ a: 'A'.repeat(9 * MEBIBYTE) }),
    /larger than 25 MB.*Narrow/,
    'provider_request_failed',
    8,
  ],
  [
    'endless heavy pages',
    'download',
    pages({ a: 'A'.repeat(9 * MEBIBYTE) }),
    /larger than 25 MB/,
    'provider_request_failed',
    4,
  ],
  [
    'a body without end',
    'query',
    (r) => endless(r, 'application/json', ' '.repeat(65_536)),
    FAILED,
    'response_too_large',
    1,
  ],
  [
    'a body without end',
    'mcp',
    (r) => endless(r, 'application/json', ' '.repeat(65_536)),
    FAILED,
    'response_too_large',
    1,
  ],
  [
    'events without end',
    'mcp',
    atToolCall((r) => endless(r, 'text/event-stream', event({ method: 'log' }).repeat(500))),
    FAILED,
    'response_too_large',
    3,
  ],
  [
    'empty events without end',
    'mcp',
    (r) => endless(r, 'text/event-stream', 'data:\n\n'.repeat(9000)),
    FAILED,
    'response_too_large',
    1,
  ],
  ['pings without end', 'mcp', pings(202), FAILED, 'unexpected_response', 67],
  [
    'the token in a row',
    'export',
    (r) => send(r, { value: [{ [`a ${TOKEN}`]: 1 }] }),
    FAILED,
    'credential_in_response',
    1,
  ],
  [
    'the token in a refusal',
    'query',
    (r) => send(r, { message: TOKEN }, 400),
    /"status":400,"retryable"/,
    'provider_request_failed',
    1,
  ],
  ['the token in a result', 'mcp', result(`Yours is ${TOKEN}.`), FAILED, 'credential_in_response', 3],
  [
    'the token in JSON text',
    'mcp',
    result(JSON.stringify({ token: TOKEN })),
    FAILED,
    'credential_in_response',
    3,
  ],
  ['no text at all', 'query', (r) => r.end(Buffer.from([0x22, 0xff, 0x22])), FAILED, 'invalid_json', 1],
  [
    'a status that does not exist',
    'query',
    (r) => r.writeHead(999).end(),
    'connector_unavailable',
    'transport_failed',
    1,
  ],
  [
    'another protocol',
    'query',
    (r) => r.writeHead(101, { connection: 'upgrade', upgrade: 'x' }).end(),
    'connector_unavailable',
    'transport_failed',
    1,
  ],
  // These may have run: none is sent again, and none ends in a failure that invites a second try.
  ['a cut connection', 'write', (r) => r.destroy(), FAILED, 'transport_failed', 1],
  ['a cut answer', 'write', (r) => r.write('{', () => r.destroy()), FAILED, 'transport_failed', 1],
  ['a success that is no JSON', 'write', (r) => r.end('Done.'), FAILED, 'invalid_json', 1],
  [
    'a gateway that gave up',
    'write',
    (r) => r.writeHead(504).end(),
    /"retryable":false.*may have run/,
    'provider_request_failed',
    1,
  ],
  ['a cut connection', 'mcp', atToolCall((r) => r.destroy()), FAILED, 'transport_failed', 3],
  ['a login refused while the tool runs', 'mcp', pings(401), FAILED, 'provider_request_failed', 4],
];

// Runs one row against a server of its own. Both `using` values are disposed of when the test
// ends, the computer before the server.
test.for(CASES)('%s (%s)', async ([, call, behaviour, expected, reason, requests]) => {
  let count = 0;
  // The count goes up before the behaviour runs, so requests that are never answered are counted
  // too.
  using server = await serve((request, response) => void behaviour(response, ++count, request));
  using computer = new Computer(practiceRoutes(server.port));
  const [bind, name, values] = CALLS[call];
  const binding = bind();
  await computer.engine.saveCredentials(computer.scope, binding.server.id, { kind: 'token', token: TOKEN });
  // Folds both endings into one string: an answer becomes its JSON text, a failure its `code`. A
  // row can thus describe either with one string or pattern.
  const ending = await computer.ask(binding, name, values).then(JSON.stringify, ({ code }) => code);
  expect(ending).toMatch(expected);
  // Comparing the whole list also shows that a call reports one event, however many requests it
  // took. A call that succeeds reports `null` as its reason.
  expect(computer.events.map(({ reasonCode }) => reasonCode)).toEqual([reason]);
  expect(count).toBe(requests);
});

// Each row lists the addresses that the name resolves to, separated by spaces. One address that is
// refused spoils the whole list, as in the rows that hold two.
test.for([
  ['127.0.0.1', 'destination_denied'],
  ['::ffff:169.254.169.254', 'destination_denied'],
  ['10.0.0.8 ::1', 'destination_denied'],
  ['10.0.0.8 8.8.8.8', 'destination_denied'],
  ['', 'destination_unresolved'],
] as const)('a name that resolves to "%s" is not connected to', async ([addresses, reason]) => {
  let count = 0;
  using server = await serve((_request, response) => send(response, ++count));
  using computer = new Computer({
    // Splitting an empty string gives one empty part; the filter removes it, so that row means a
    // name without addresses.
    resolve: async () => addresses.split(' ').filter(Boolean),
    // The route leads to the test server whatever the name resolved to. If the check on addresses
    // let a call through, the server would count it, so a count of 0 shows that the refusal came
    // before any connection.
    route: () => ({ addresses: ['127.0.0.1'], port: server.port }),
  });
  await expect(computer.ask(apiBinding([WRITE]), 'write')).rejects.toThrow();
  expect([count, computer.events[0]?.reasonCode]).toEqual([0, reason]);
});

test('a silent server meets the deadline or the caller’s abort, and only an unopened connection invites a retry', async () => {
  const [deadline, caller] = [new AbortController(), new AbortController()];
  const endings = [caller, deadline];
  // The server never answers. The first request aborts the caller's controller and the second the
  // deadline's, so each abort happens once the request has surely arrived. This is not a `using`
  // value because the test closes the server half way.
  const server = await serve(() => endings.shift()?.abort(new Error('Enough.')));
  const deadlines: number[] = [];
  using computer = new Computer(practiceRoutes(server.port), {
    // `push` returns the new length, so only the second call gets the controlled deadline. The
    // real durations are recorded but never waited for.
    deadline: (milliseconds, signals = []) =>
      anySignal(...signals, deadlines.push(milliseconds) === 2 ? deadline.signal : undefined),
  });
  const binding = apiBinding([...TOOLS, WRITE]);
  const { signal } = caller;
  await expect(computer.ask(binding, 'count_records', { dataSet: 'Items' }, { signal })).rejects.toThrow(
    'Enough.',
  );
  await expect(computer.ask(binding, 'write')).rejects.toThrow('not certain whether it took effect');
  // From here on nothing listens on the port, so the write cannot have been sent. That is why this
  // one ends in `connector_unavailable` and the write before it in a warning that it may have
  // taken effect.
  server[Symbol.dispose]();
  await expect(computer.ask(binding, 'write')).rejects.toMatchObject({ code: 'connector_unavailable' });
  expect(deadlines).toEqual([300_000, 30_000, 30_000]);
  expect(computer.events.map(({ terminalStatus }) => terminalStatus)).toEqual([
    'cancelled',
    'timeout',
    'failed',
  ]);
  // Three calls leave two statuses, so not every ending counts as news about the server.
  expect(computer.statuses).toEqual(['unreachable', 'unreachable']);
});

test('a password of two letters is not found in every answer', async () => {
  using server = await serve((request, response) => void result('some text')(response, 0, request));
  using computer = new Computer(practiceRoutes(server.port));
  const binding = CALLS.mcp[0]();
  // The letters `ex` occur in `text`, which is in this result as a key, as a type and in the
  // sentence itself. A search for so short a secret would refuse nearly every answer.
  await computer.engine.saveCredentials(computer.scope, binding.server.id, { kind: 'token', token: 'ex' });
  expect(await computer.execute(binding, 'act')).toEqual({ content: [{ type: 'text', text: 'some text' }] });
});

test('a check does not send a refused login on until it is saved anew or half an hour has passed', async () => {
  let now = 0;
  const sent: string[] = [];
  using server = await serve(({ headers }, response) => {
    sent.push(headers.authorization!.replace('Bearer ', ''));
    send(response, {}, sent.at(-1) === 'old' ? 401 : 200);
  });
  // The clock is a variable, so half an hour passes by an assignment.
  using computer = new Computer(practiceRoutes(server.port), { now: () => now });
  const binding = api();
  const type = (token: string) =>
    computer.engine.saveCredentials(computer.scope, binding.server.id, { kind: 'token', token });
  // Returns how many of the calls reached the server. Failures are swallowed, since a call that is
  // held back and one that is refused both reject.
  const run = async (times: number, isUnattended = true) => {
    sent.length = 0;
    for (let call = 0; call < times; call += 1)
      await computer.execute(binding, 'write', {}, { isUnattended }).catch(() => undefined);
    return sent.length;
  };
  await type('old');
  // Three refusals in a row are enough: the last two of the five calls end without a request.
  expect(await run(5)).toBe(3);
  // In a chat the member is asked after each.
  expect(await run(2, false)).toBe(2);
  now += 30 * 60_000;
  // After the pause one call tries the old login again. Its refusal closes the way at once,
  // without three new attempts.
  expect(await run(5)).toBe(1);
  await type('new');
  expect(await run(5)).toBe(5);
});

test.each([
  ['a script', true, 3],
  ['a chat', false, 1],
])('of many calls that %s makes at once, few send an expired password', async (_, isUnattended, expected) => {
  let sent = 0;
  let answer = 401;
  using server = await serve((_request, response) => {
    sent += 1;
    // The delay keeps the first answers back until the other calls have started. Without it an
    // early refusal could stop later calls, and the test would not show how calls at the same time
    // are held.
    setTimeout(() => send(response, {}, answer), 20);
  });
  using computer = new Computer(practiceRoutes(server.port));
  const binding = api();
  // Returns two numbers, the requests that the server saw and the calls that succeeded.
  // `allSettled` waits for all ten, so a late request is not missed.
  const burst = async () => {
    sent = 0;
    const calls = Array.from({ length: 10 }, () => computer.execute(binding, 'write', {}, { isUnattended }));
    const ends = await Promise.allSettled(calls);
    return [sent, ends.filter(({ status }) => status === 'fulfilled').length];
  };
  const save = () =>
    computer.engine.saveCredentials(computer.scope, binding.server.id, { kind: 'token', token: 'typed' });
  await save();
  expect(await burst()).toEqual([expected, 0]);
  // The same token is saved a second time. Saving alone lifts the block, and with the server now
  // content all ten calls go out and succeed.
  await save();
  answer = 200;
  expect(await burst()).toEqual([10, 10]);
});
