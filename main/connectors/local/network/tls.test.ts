/*
 * Runs HTTPS servers with self-made certificates on loopback and reaches them through the practice
 * routes. The sessions get their list of trusted certificates from the test in place of the
 * system's. The first test varies the trusted certificate and the host to see when a request gets
 * through; the second sends a login through a whole computer and has the server echo it.
 */
import { createServer } from 'node:https';
import { expect, test } from 'vitest';
import { ServiceLogin } from '../../../../standins/services/login.ts';
import { createLoopbackCertificate } from '../../../../standins/update-feed/certificate.ts';
import { apiBinding, Computer, serving } from '../testing/computer.ts';
import { practiceRoutes } from './routes.ts';
import { LocalConnectorSessions } from './sessions.ts';

test('a request goes only to a server whose certificate is trusted and names it', async () => {
  const certificate = createLoopbackCertificate();
  let requests = 0;
  using server = await serving(
    createServer(certificate, (_request, response) => response.end(String(++requests))),
  );
  const send = async (host: string, trusted: string) => {
    const sessions = new LocalConnectorSessions(practiceRoutes(server.port), () => [trusted]);
    const request = { url: new URL(`https://${host}/`), method: 'GET', headers: {} };
    try {
      return await (await sessions.open('a').send(request, null, new AbortController().signal)).text();
    } finally {
      sessions.forget('');
    }
  };
  // The practice route turns the address into 127.0.0.1, which the certificate names; a host name stays as it is.
  await expect(send('10.0.0.8', createLoopbackCertificate().cert)).rejects.toThrow('certificate_untrusted');
  await expect(send('erp.ostrel.test', certificate.cert)).rejects.toThrow('certificate_untrusted');
  // The counter rises with every request handled, so "1" also proves that the two refused attempts
  // never reached the handler.
  expect(await send('10.0.0.8', certificate.cert)).toBe('1');
});

test('a user name and password go out over HTTPS, and must not come back in any form', async () => {
  const certificate = createLoopbackCertificate();
  // The colon is also what separates name and password in basic authentication, and "ä" is not
  // ASCII, so both splitting and encoding are put to the test.
  const login = new ServiceLogin('pä:ssword');
  using server = await serving(
    createServer(certificate, (request, response) => {
      if (!login.admit(request, response)) return;
      // The echoed headers include the authorization header, so this answer carries the password
      // in its encoded form.
      response.end(JSON.stringify(request.url === '/echo' ? request.headers : 'Hello'));
    }),
  );
  const routes = practiceRoutes(server.port);
  // Declared after the server, so it is disposed of before it.
  using computer = new Computer(routes, {
    sessions: new LocalConnectorSessions(routes, () => [certificate.cert]),
  });
  const tools = ['greet', 'echo'].map((name) => ({
    name,
    description: name,
    parameters: {},
    operation: { kind: 'http_json', origin: 'https://10.0.0.8', method: 'GET', path: `/${name}` } as const,
    readOnly: true,
    risk: 'low' as const,
  }));
  const binding = apiBinding(tools, { kind: 'basic' });
  const credential = { kind: 'basic', username: 'bo', password: 'pä:ssword' } as const;
  await computer.engine.saveCredentials(computer.scope, binding.server.id, credential);
  expect(await computer.ask(binding, 'greet')).toBe('Hello');
  await expect(computer.ask(binding, 'echo')).rejects.toMatchObject({ code: 'connector_execution_failed' });
  // The caller sees only a general failure; the event holds the precise reason.
  expect(computer.events.at(-1)?.reasonCode).toBe('credential_in_response');
});
