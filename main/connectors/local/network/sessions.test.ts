/*
 * Runs sessions against a real loopback server, reached through practice routes that turn the host
 * name into the server's port. One test holds the name lookup open to forget a session in the
 * middle of a call; the other has the server compress its answer. Each ends by forgetting its
 * session, which closes the connections before the server is disposed of.
 */
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { serve } from '../testing/computer.ts';
import { practiceRoutes } from './routes.ts';
import { LocalConnectorSessions } from './sessions.ts';

test('a call whose login is forgotten sends neither the request that is being looked up nor a next one', async () => {
  const requests: (string | undefined)[] = [];
  using server = await serve(({ headers }, response) => {
    requests.push(headers.authorization);
    response.end('Hello');
  });
  const routes = practiceRoutes(server.port);
  const lookup = Promise.withResolvers<void>();
  // The lookup waits until the test resolves the promise, so forget can be called while send is
  // still waiting for an address.
  const resolve = (hostname: string) => lookup.promise.then(() => routes.resolve(hostname));
  const sessions = new LocalConnectorSessions({ ...routes, resolve });
  const call = (authorization: string) => {
    const session = sessions.open('a');
    const request = { url: new URL('http://erp.ostrel.test/'), method: 'GET', headers: { authorization } };
    return () => session.send(request, null, new AbortController().signal);
  };
  // The session is opened here and kept by the returned function, so a second outdated() uses the
  // forgotten session, while call('new') opens another under the same key.
  const outdated = call('old');
  const underWay = outdated();
  sessions.forget('a');
  lookup.resolve();

  await expect(underWay).rejects.toThrow('connector_session_forgotten');
  await expect(outdated()).rejects.toThrow('connector_session_forgotten');
  expect(await (await call('new')()).text()).toBe('Hello');
  expect(requests).toEqual(['new']);
  sessions.forget('a');
});

test.each([
  ['gzip', gzipSync],
  ['br', brotliCompressSync],
  ['deflate', deflateSync],
])('an answer that comes as %s is unpacked', async (encoding, compress) => {
  using server = await serve((_request, response) => {
    response.setHeader('content-encoding', encoding).end(compress('Forty bags'));
  });
  const sessions = new LocalConnectorSessions(practiceRoutes(server.port));
  const request = { url: new URL('http://erp.ostrel.test/'), method: 'GET', headers: {} };
  const answer = await sessions.open('a').send(request, null, new AbortController().signal);
  // The header must go along with the compression, or a reader would try to unpack plain text.
  expect([await answer.text(), answer.headers.get('content-encoding')]).toEqual(['Forty bags', null]);
  sessions.forget('a');
});
