/*
 * Runs whole connector calls against small services made of functions, and checks the requests,
 * items, tokens and errors that come out. One helper fills in a minimal execution and another a
 * paged response shape, so each test states only what differs. The cases cover where requests may
 * go, paging by links and by key order, refusal messages and echoed logins; the last one checks
 * the CSV table on its own.
 */
import { expect, test } from 'vitest';
import type { ApiKeyOrder, ApiPagination } from '../../contracts/connectors/definition-shape.ts';
import { executeHttpJsonOperation, type HttpJsonExecution } from './call/execute.ts';
import type { ItemPage } from './call/paging.ts';
import { rowsToCsv } from './csv.ts';
import type { ConnectorRequest } from './send.ts';

const origin = 'https://erp.example';
const operation = {
  kind: 'http_json' as const,
  origin,
  method: 'GET' as const,
  path: '/{set}',
  query: [{ argument: 'filter', name: '$filter' }],
};

/**
 * Arguments are merged with the default set, while the other overrides replace the defaults whole.
 * An answer that is not a Response is sent as JSON.
 */
function call(answer: (request: ConnectorRequest) => unknown, more: Partial<HttpJsonExecution> = {}) {
  return executeHttpJsonOperation({
    operation,
    allowedOrigins: [origin],
    authentication: { kind: 'none' },
    signal: new AbortController().signal,
    async send(request, signal) {
      const value = answer(request);
      // Checked after the service has answered, so a service that aborts the paging makes its own
      // request fail as if it were abandoned midway.
      signal.throwIfAborted();
      return value instanceof Response ? value : Response.json(value);
    },
    ...more,
    arguments: { set: 'Items', ...more.arguments },
  }) as Promise<ItemPage>;
}

function paged(maxItems: number, more: Partial<ApiPagination> = {}) {
  const pagination = {
    kind: 'next_link' as const,
    nextLinkPointer: '/next',
    maxPages: 9,
    pageTokenArgument: 'page',
  };
  return { select: '/value', maxItems, pagination: { ...pagination, ...more } };
}

test('arguments cannot change where a request goes', async () => {
  const sent: string[] = [];
  // The push returns a number, which serves as the JSON answer; the first call has no response
  // shape and accepts it.
  const record = ({ url }: ConnectorRequest) => sent.push(url.href);
  await call(record, { arguments: { set: 'a b?c#d', filter: "x eq 'a&b=c'" } });
  // A token that carries a declared query name, which must not get past the operation's own
  // filter.
  const page = Buffer.from('$filter=true').toString('base64url');
  for (const values of [
    { set: '..' },
    { set: 'a/b' },
    { set: 'a\\b' },
    { set: '\ud800' },
    { filter: {} },
    { page },
  ]) {
    await expect(call(record, { arguments: values, response: paged(5) })).rejects.toThrow(
      'invalid_arguments',
    );
  }
  const authentication = { kind: 'bearer', token: 'a\r\nx: y' } as const;
  await expect(call(record, { authentication })).rejects.toThrow('credential_unavailable');
  // Only the first call was sent: the refused ones failed before reaching the service.
  expect(sent).toEqual([`${origin}/a%20b%3Fc%23d?%24filter=x+eq+%27a%26b%3Dc%27`]);
});

/** Ten numbers, three to a page. */
function byThrees({ url }: ConnectorRequest) {
  // The first request has no "from", and Number(null) is 0.
  const start = Number(url.searchParams.get('from'));
  const value = [start, start + 1, start + 2].filter((number) => number < 10);
  return { value, next: start + 3 < 10 ? `Items?from=${start + 3}` : null };
}

test.for([3, 4, 6, 7, 10])(
  'tokens of calls limited to %i items neither lose nor repeat one',
  async (limit) => {
    const items: unknown[] = [];
    let page: string | undefined;
    // With a limit of 4 the calls return 3, 3 and 4 items: twice the page that passes the limit is
    // put back, and the last page fits exactly. With 7 they return 6 and 4.
    do {
      const answer = await call(byThrees, { response: paged(limit), arguments: { page } });
      expect(answer.items.length).toBeLessThanOrEqual(limit);
      // The loop ends when there is no token, so more items without a token would go unnoticed but
      // for this check.
      expect(answer.hasMore).toBe(answer.nextPageToken !== undefined);
      items.push(...answer.items);
      page = answer.nextPageToken;
    } while (page);
    expect(items).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9]);
  },
);

test('a stop keeps what was read, with a token unless the service may have moved on', async () => {
  const stopAt = (request: number, answer: (request: ConnectorRequest) => unknown) => {
    const stop = new AbortController();
    let count = 0;
    // The chosen request aborts the paging instead of answering.
    const counting = (sent: ConnectorRequest) => (++count === request ? stop.abort() : answer(sent));
    return call(counting, { response: paged(50), stopPaging: stop.signal });
  };
  const { nextPageToken: page, ...first } = await stopAt(2, byThrees);
  expect(first).toEqual({ items: [0, 1, 2], hasMore: true });
  expect((await call(byThrees, { response: paged(3), arguments: { page } })).items).toEqual([3, 4, 5]);

  let served = 0;
  // The links differ in "$filter", so none counts as already fetched. That name is declared and
  // stays out of the token, which is therefore the same each time and marks the reading as open.
  const open = () => ({ value: [served++], next: `Items?cursor=same&$filter=${served}` });
  // The abandoned third request may have used up a record, so no token is offered.
  expect(await stopAt(3, open)).toEqual({ items: [0, 1], hasMore: true });
  expect((await call(open, { response: paged(2) })).nextPageTokenNote).toMatch(/Use it once/);
});

test('key order delivers each row once where the service takes several keys for equal', async () => {
  // Five of these names count as "b", more than a page of two holds. The reader has to double its
  // page size to get past rows already delivered: with a limit of 3 the calls give a, b, B, then
  // the other three forms of b, then o'neil and z.
  const names = ['a', 'b', 'B', 'b ', 'ḃ', 'B ', "o'neil", 'z'];
  const fold = (name: string) => name.normalize('NFD').replaceAll(/\p{M}/gu, '').toLowerCase().trim();
  const service = ({ url: { searchParams: query } }: ConnectorRequest) => {
    // The first request has the caller's filter bare, so it is bracketed here to fit the pattern.
    // Later ones must bring the brackets themselves, or "and" would bind to "y" alone.
    const from = /^\(x or y\)(?: and Name ge '(.*)')?$/.exec(
      query.get('$filter')!.replace(/^x or y$/, '($&)'),
    )!;
    const rest = names.filter((name) => fold(name) >= fold(from[1]?.replaceAll("''", "'") ?? ''));
    return { value: rest.slice(0, Number(query.get('$top'))).map((Name) => ({ Name })) };
  };
  const keyOrder: ApiKeyOrder = {
    entitySetArgument: 'set',
    filterArgument: 'filter',
    literals: 'value',
    pageSize: 2,
    keys: { Items: { field: 'Name', type: 'Edm.String' } },
  };
  const read = (page?: string) =>
    call(service, { response: paged(3, { keyOrder }), arguments: { page, filter: 'x or y' } });
  const first = await read();
  const second = await read(first.nextPageToken);
  const third = await read(second.nextPageToken);
  expect([...first.items, ...second.items, ...third.items]).toEqual(names.map((Name) => ({ Name })));
  expect(third.hasMore).toBe(false);
  // Using a token a second time gives the same page, unlike a reading the service keeps open.
  expect(await read(first.nextPageToken)).toEqual(second);

  // A token's key goes into the filter, so it must be of the key's type.
  keyOrder.keys['Items'] = { field: 'Name', type: 'Edm.Int64' };
  // The token is well formed except for its value, which is no integer.
  const forged = Buffer.from(JSON.stringify({ v: '1 or true', s: ['a'.repeat(16)] })).toString('base64url');
  await expect(read(`k.${forged}`)).rejects.toThrow('invalid_arguments');
});

// In the fourth case the secret straddles the cut at 500 characters, which would leave "secre"
// standing, so the whole message is withheld. The fifth body is larger than what is read of a
// refusal. The third shows that entities are decoded just once.
test.for([
  [
    '{"error":{"message":"Bad","innererror":{"message":"Bad","internalexception":{"message":"x\\ny"}}}}',
    'Bad [Inner error: x y]',
  ],
  ['{"odata.error":{"message":{"value":"Old"}}}', 'Old'],
  ['<m:error><m:message xml:lang="en">a &amp;lt; b</m:message></m:error>', 'a &lt; b'],
  [`{"message":"${'x'.repeat(495)}secret-token"}`, null],
  [`{"message":"${'x'.repeat(20_000)}"}`, null],
] as const)('the reason of refusal %#', async ([body, serviceMessage]) => {
  const authentication = { kind: 'bearer', token: 'secret-token' } as const;
  await expect(call(() => new Response(body, { status: 400 }), { authentication })).rejects.toMatchObject({
    status: 400,
    serviceMessage,
  });
});

// The login is found behind escapes and as a number written another way. In the last case its
// parts are split between a name and a value, which does not count.
test.for([
  ['my-token', '{"a":["yours is my-token!"]}', true],
  ['my-token', '{"a":"my\\u002dtoken"}', true],
  ['my/token', '{"a":"my\\/token"}', true],
  ['my"token', '{"a":"my\\"token"}', true],
  ['1000000', '{"a":1e6}', true],
  ['my-token', '{"my-":"token","a":"\\"\\\\/"}', false],
] as const)(
  'an answer that says the login is refused however it is written: %#',
  async ([token, body, says]) => {
    const answer = call(() => new Response(body), { authentication: { kind: 'bearer', token } });
    await (says
      ? expect(answer).rejects.toThrow('credential_in_response')
      : expect(answer).resolves.toBeTruthy());
  },
);

test('a table has the columns that hold something, and no cell that a spreadsheet would run', () => {
  const deferred = { __deferred: { uri: 'x' } };
  // The link column holds nothing but stubs and is dropped, while c stays although it is null
  // throughout. The second row has no "constructor" of its own, so that cell must be empty rather
  // than show the inherited function.
  const rows: unknown[] = [
    { __metadata: {}, link: deferred, a: '-1+WEBSERVICE("x")', b: '-1.5e3', c: null, constructor: 'own' },
    { link: deferred, a: '@x', b: ' y', c: null, '=d': [1, 2] },
  ];
  expect(rowsToCsv(rows, 1000)?.text.split('\r\n')).toEqual([
    "a,b,c,constructor,'=d",
    `"'-1+WEBSERVICE(""x"")",-1.5e3,,own,`,
    `'@x," y",,,"[1,2]"`,
    '',
  ]);
});
