/*
 * Checks `FetchCloudTransport` over real HTTP against small scripted servers, which answer as a
 * test prescribes and record the calls they receive. One half of the tests reads those recorded
 * calls to see which path, headers and body went out, or that nothing did. The other half looks at
 * the error a caller gets, above all at `code`, `retryable` and `requestNotSent`, since callers
 * decide from these fields whether to try again. Time is real except in the tests of silence,
 * where a manual scheduler expires the limits.
 */
import { expect, test } from 'vitest';
import { limitSilence } from '../support/silence-limit.ts';
import { ManualScheduler } from '../support/testing/scheduler.ts';
import { CloudSupabaseError, isCloudTransportUnavailable } from './errors.ts';
import { closedPort, json, scriptedServer, tokenWith, type Answer } from './testing/scripted-server.ts';
import { FetchCloudTransport, type AccessTokenSource } from './transport.ts';

const KEY = 'publishable-key';

/**
 * Without a token source nobody is signed in, and the publishable key serves as the bearer token.
 */
function transportTo(supabaseUrl: string, getAccessToken: AccessTokenSource = async () => null) {
  return new FetchCloudTransport({ supabaseUrl, publishableKey: KEY, getAccessToken, memberSurface: true });
}

/**
 * Turns the expected rejection into a value to inspect. Work that succeeds still fails the test:
 * `then` does not pass an error thrown in its first handler to its second.
 */
async function failure(work: Promise<unknown>): Promise<unknown> {
  return work.then(
    () => expect.fail('It should have failed.'),
    (error: unknown) => error,
  );
}

/**
 * Writes each part by itself, so a test can cut the body at any byte. Without parts the reply is a
 * 200 with an empty body.
 */
const pieces =
  (...parts: (string | Buffer)[]): Answer =>
  (response) => {
    for (const part of parts) response.write(part);
    response.end();
  };

test('a table read carries its whole question in the query, quoted where a value could end its term', async () => {
  const server = await scriptedServer(json([{ id: '1', title: 'One', more: true }]));
  const rows = await transportTo(server.url, async () => 'member-token').select({
    table: 'tasks',
    columns: ['id', 'title'],
    limit: 50,
    filters: [{ column: 'state', operator: 'in', value: ['a"b', 'c'] }],
    anyOf: [
      { column: 'title', operator: 'ilike', value: String.raw`%a\_b%` },
      { column: 'archived_at', operator: 'is', value: null },
    ],
    organizationScope: { column: 'organization_id', organizationId: 'ORG', includeGlobal: true },
    cursor: { column: 'due', idColumn: 'id', value: 'x,id.gt.0)', id: 'ID', ascending: false, nulls: 'last' },
    order: [
      { column: 'due', ascending: false, nulls: 'last' },
      { column: 'id', ascending: false },
    ],
  });
  expect(rows).toEqual([{ id: '1', title: 'One', more: true }]);
  const [call] = server.calls;
  const query = new URLSearchParams(call?.path.replace('/rest/v1/tasks?', ''));
  // The cursor's value holds a comma and a parenthesis; unquoted, it would end its own term and
  // add `id.gt.0` as another. Since the order descends with nulls last, the next page has three
  // sources: a smaller `due`, the same `due` with a smaller `id`, and the rows without a `due`.
  // The alternatives, the organization scope and the cursor share one `and`, so a row must satisfy
  // all three.
  expect([...query]).toEqual([
    ['select', 'id,title'],
    ['limit', '50'],
    ['state', String.raw`in.("a\"b","c")`],
    [
      'and',
      String.raw`(or(title.ilike.%a\_b%,archived_at.is.null),or(organization_id.eq.ORG,organization_id.is.null),` +
        'or(due.lt."x,id.gt.0)",and(due.eq."x,id.gt.0)",id.lt.ID),due.is.null))',
    ],
    ['order', 'due.desc.nullslast,id.desc'],
  ]);
  expect(call?.headers).toMatchObject({
    apikey: KEY,
    authorization: 'Bearer member-token',
    'x-ostrel-surface': 'desktop',
  });
});

test('a cursor among rows without a value continues by the identifier alone', async () => {
  const server = await scriptedServer(json([]));
  await transportTo(server.url).select({
    table: 'tasks',
    columns: ['id'],
    limit: 1,
    organizationScope: { column: 'organization_id', organizationId: 'ORG', includeGlobal: false },
    cursor: { column: 'due', idColumn: 'id', value: null, id: 'ID', ascending: true },
  });
  const [call] = server.calls;
  // An ascending order gives `id.gt`, and no comparison on `due` appears, because null neither
  // equals nor exceeds anything in SQL. Without global rows the scope needs no `or` and stands as
  // a plain filter of its own.
  expect(decodeURIComponent(call?.path ?? '')).toContain(
    '&organization_id=eq.ORG&and=(and(due.is.null,id.gt.ID))',
  );
  expect(call?.headers.authorization).toBe(`Bearer ${KEY}`);
});

// The bytes 0xC3 and 0xA9 form one `é` in UTF-8, so decoding each piece by itself would yield two
// broken characters. The byte-order mark has to go before parsing, as `JSON.parse` does not accept
// it.
test.each([
  ['an empty reply', pieces(), null],
  ['no content', (response) => void response.writeHead(204).end(), null],
  [
    'a byte-order mark and a character over two pieces',
    pieces('\ufeff"', Buffer.from([0xc3]), Buffer.from([0xa9]), '"'),
    'é',
  ],
] as [string, Answer, unknown][])('a procedure answers %s', async (_, answer, expected) => {
  const server = await scriptedServer(answer);
  // `JSON.stringify` drops `a`, which is undefined, but keeps `c`: a procedure sees null only
  // where the caller wrote it.
  expect(await transportTo(server.url).rpc('do_it', { b: 1, a: undefined, c: null })).toBe(expected);
  expect(server.calls[0]).toMatchObject({
    method: 'POST',
    path: '/rest/v1/rpc/do_it',
    body: '{"b":1,"c":null}',
  });
});

// The length in the first case is one byte more than 64 MiB. Only headers are sent there, so the
// refusal has to come from the declared length and not from counting bytes.
test.each([
  [
    'a body over the bound',
    (response) => response.writeHead(200, { 'content-length': 67_108_865 }).flushHeaders(),
    'exceeded its byte limit',
  ],
  ['invalid UTF-8', pieces(Buffer.from([0x22, 0x80, 0x22])), 'malformed response bytes'],
  [
    'a cut body',
    (response) => {
      // Ten bytes are promised and four sent. The connection is destroyed only in the callback of
      // the write, after those four were handed over.
      response.writeHead(200, { 'content-length': 10 });
      response.write('"cut', () => response.destroy());
    },
    'malformed response bytes',
  ],
  ['no JSON', pieces('<html>'), 'malformed JSON'],
] as [string, Answer, string][])('%s is refused whole', async (_, answer, message) => {
  const server = await scriptedServer(answer);
  const error = await failure(transportTo(server.url).rpc('do_it', {}));
  // The status stays 200, as the backend gave it, while the code is `unavailable`: a reply that
  // cannot be read counts as an outage, yet the request did go out.
  expect(error).toMatchObject({ code: 'unavailable', status: 200, retryable: true, requestNotSent: false });
  expect(String(error)).toContain(message);
});

// A request body of 2 MiB stretches the allowed silence from 30 to 75 seconds, as uploading it may
// take a while. The third case sends the same body but is back at 30 seconds, since an answer that
// has begun shows that the upload is over.
test.each([
  ['before its answer', {}, () => undefined, 30_000],
  ['under a large file', { file: 'x'.repeat(2 ** 21) }, () => undefined, 75_000],
  ['within its answer', { file: 'x'.repeat(2 ** 21) }, (response) => void response.write('"half'), 30_000],
] as [string, Record<string, string>, Answer, number][])(
  'a backend that falls silent %s is out of reach after a while',
  async (_, input, answer, limit) => {
    const server = await scriptedServer(answer);
    const time = new ManualScheduler();
    const transport = new FetchCloudTransport({
      supabaseUrl: server.url,
      publishableKey: KEY,
      getAccessToken: async () => null,
      fetch: limitSilence(fetch, time),
    });
    const failed = failure(transport.rpc('do_it', input));
    await time.expire(limit);
    expect(isCloudTransportUnavailable(await failed)).toBe(true);
    // No timer may outlive the failed call.
    expect(time.delays).toEqual([]);
  },
);

// The first reply is no array at all. In the second, one row has the requested `id` and the other
// lacks it, and the good row is not returned alone.
test('a read that is no list of whole rows is refused', async () => {
  const server = await scriptedServer(json({ id: 1 }), json([{ id: 1 }, { title: 'x' }]));
  for (let attempt = 0; attempt < 2; attempt += 1) {
    const read = transportTo(server.url).select({ table: 'tasks', columns: ['id'], limit: 2 });
    expect(await failure(read)).toMatchObject({ message: 'Supabase read returned an invalid row set.' });
  }
});

test('a refusal keeps what the backend said about it', async () => {
  const body = { code: 'PT403', message: 'project_role_required', details: { role: 'viewer' } };
  const server = await scriptedServer(json(body, 429, { 'retry-after': '3', 'sb-request-id': 'req-1' }));
  // The code in the body outranks the status: `PT403` gives `permission_denied` although the
  // status is 429. The `retry-after` header counts seconds, so 3 becomes 3000 milliseconds.
  expect(await failure(transportTo(server.url).rpc('do_it', {}))).toMatchObject({
    code: 'permission_denied',
    message: 'project_role_required',
    details: { role: 'viewer' },
    retryAfterMilliseconds: 3000,
    correlationId: 'req-1',
    cause: { name: 'PostgrestError', code: 'PT403' },
  });
});

// A 307 asks the client to repeat method and body at the new address, so following it would hand
// the password to the second server.
test('no password or verifier follows a redirect', async () => {
  const elsewhere = await scriptedServer(json({}));
  const server = await scriptedServer(
    (response) => void response.writeHead(307, { location: elsewhere.url }).end(),
  );
  const error = await failure(
    transportTo(server.url).auth({ operation: 'sign_in', body: { email: 'a@b.c', password: 'hunter22' } }),
  );
  expect(error).toMatchObject({ code: 'unavailable', requestNotSent: false });
  expect(elsewhere.calls).toEqual([]);
});

// At a closed port only the authentication request is reported as not sent; the procedure call
// stays at the cautious answer. Where the server cuts the connection after taking the request, the
// work may have been done, so neither may claim otherwise.
test('only a request that cannot have left counts as not sent', async () => {
  const refused = transportTo(await closedPort());
  expect(await failure(refused.auth({ operation: 'refresh' }))).toMatchObject({ requestNotSent: true });
  expect(await failure(refused.rpc('do_it', {}))).toMatchObject({
    code: 'unavailable',
    requestNotSent: false,
  });
  const cut = await scriptedServer((response) => void response.destroy());
  expect(await failure(transportTo(cut.url).auth({ operation: 'refresh' }))).toMatchObject({
    code: 'unavailable',
    requestNotSent: false,
  });
});

test('a cancelled call ends as the caller cancelled it, a passed deadline as unavailable', async () => {
  const server = await scriptedServer(() => undefined);
  const cancelled = new AbortController();
  const call = failure(transportTo(server.url).rpc('do_it', {}, cancelled.signal));
  cancelled.abort();
  // `toBe` demands the very reason of the signal, not an error wrapped around it.
  expect(await call).toBe(cancelled.signal.reason);
  const late = new AbortController();
  const lateCall = failure(transportTo(server.url).rpc('do_it', {}, late.signal));
  // Waiting for `setImmediate` lets the call get past its token checks and into the exchange. An
  // abort right here would be thrown by those checks as it is, without becoming `unavailable`.
  setImmediate(() => late.abort(new DOMException('Too late', 'TimeoutError')));
  expect(await lateCall).toMatchObject({ code: 'unavailable', cause: late.signal.reason });
});

// An empty token is not the same as null: it does not fall back to the publishable key but is
// refused like a privileged one.
test('privileged and empty credentials are never sent', async () => {
  const server = await scriptedServer(json({}));
  const credentials = [
    '',
    ' ',
    'sb_secret_abc',
    tokenWith({ role: 'service_role' }),
    tokenWith({ role: 'supabase_admin' }),
  ];
  for (const credential of credentials) {
    const error = await failure(transportTo(server.url, async () => credential).rpc('do_it', {}));
    expect(error).toBeInstanceOf(CloudSupabaseError);
    expect(error).toMatchObject({ code: 'invalid_argument' });
  }
  expect(server.calls).toEqual([]);
});

test.each([
  ['http://backend.example', false],
  ['https://user@backend.example', false],
  ['https://backend.example/path', false],
  ['https://backend.example/', true],
  ['http://localhost:54321', true],
])('the backend address %s passes: %s', (address, passes) => {
  // Building the transport is enough to judge the address, so no request goes to these hosts.
  const build = () => transportTo(address);
  if (passes) expect(build).not.toThrow();
  else expect(build).toThrow(CloudSupabaseError);
});

test('an e-mail link target is checked and sent with the requests that may set one', async () => {
  const server = await scriptedServer(json({}));
  const transport = transportTo(server.url);
  const redirectTo = 'https://app.example/auth/callback?a=1';
  await transport.auth({ operation: 'recover', redirectTo });
  expect(server.calls[0]?.path).toBe(`/auth/v1/recover?redirect_to=${encodeURIComponent(redirectTo)}`);
  expect(
    await failure(transport.auth({ operation: 'recover', redirectTo: `${redirectTo}#x` })),
  ).toMatchObject({
    code: 'invalid_argument',
  });
  expect(await failure(transport.auth({ operation: 'sign_in', redirectTo }))).toMatchObject({
    code: 'invalid_argument',
  });
  // Only the first request arrived; the fragment and the unsuitable operation were both refused
  // before sending.
  expect(server.calls).toHaveLength(1);
});
