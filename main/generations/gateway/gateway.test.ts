/*
 * Checks the address rules and the issuing of capabilities through the public entry point. The
 * address tests call the reader directly, while the others send real requests to a scripted local
 * server and look at the pair or the error that comes back. Development mode is what allows that
 * server's plain HTTP address.
 */
import { expect, test } from 'vitest';
import { json, scriptedServer, type Answer } from '../../cloud/testing/scripted-server.ts';
import { cloudUnreachable } from '../errors.ts';
import { DesktopGatewayCapabilityClient, readDesktopGatewayConfiguration } from '../gateway.ts';

/**
 * In production the development override is set on purpose: the expected endpoint below shows that
 * it is ignored. In development it is empty, so the endpoint comes from the backend URL.
 */
const configure = (
  gateway: string,
  mode: 'development' | 'production',
  supabaseUrl = 'https://cloud.example/',
) =>
  readDesktopGatewayConfiguration({
    environment: {
      OSTREL_INFERENCE_GATEWAY_URL: gateway,
      OSTREL_DEV_GATEWAY_CAPABILITY_URL: mode === 'production' ? 'http://localhost/issue' : '',
    },
    mode,
    supabaseUrl,
  });

test('bearers go only to a plain HTTPS origin, or in development to this computer', () => {
  expect(configure('https://models.example/', 'production')).toEqual({
    capabilityEndpoint: 'https://cloud.example/functions/v1/gateway-capability',
    llmBaseUrl: 'https://models.example',
    mcpBaseUrl: 'https://cloud.example/functions/v1/mcp-gateway',
  });
  expect(configure('http://localhost:1', 'development').llmBaseUrl).toBe('http://localhost:1');
  const refusal = expect.objectContaining({ code: 'gateway_configuration_invalid' });
  expect(() => configure('http://localhost:1', 'production')).toThrow(refusal);
  // Each address breaks one rule even in development: empty, plain HTTP to another host, a path,
  // credentials, a query, a trailing space.
  for (const url of [
    '',
    'http://a.example',
    'https://a.example/llm/v1',
    'https://u:p@a.example',
    'https://a.example?q',
    'https://a.example ',
  ]) {
    expect(() => configure(url, 'development')).toThrow(refusal);
  }
});

/**
 * The expiry lies so far ahead that the clock plays no part, and 32 characters is the shortest
 * token the schema accepts.
 */
const issued = {
  audience: 'ostrel:gateway:llm',
  expiresAtSeconds: 2 ** 40,
  token: 't'.repeat(32),
  tokenType: 'Bearer',
};

async function issue(answer: Answer) {
  // A valid reply is scripted behind the one under test, so that a redirect which was followed
  // could end in a capability and fail the test.
  const server = await scriptedServer(answer, json(issued));
  const client = new DesktopGatewayCapabilityClient({
    configuration: configure(server.url, 'development', server.url),
    getAccessToken: async () => 'access',
    fetch,
  });
  return client.issuePair('organization', new AbortController().signal, { includeMcp: false });
}

test('a capability is taken as issued', async () => {
  expect(await issue(json(issued))).toEqual({
    llm: { token: issued.token, expiresAtSeconds: 2 ** 40 },
    mcp: null,
  });
});

test('on a computer whose clock is an hour ahead, a new capability has not expired', async () => {
  const realTime = Date.now() - 3_600_000;
  // With real time 12:00 and local time 13:00, the capability runs out at 12:15. The client adds
  // the hour and returns 13:15, about 900 seconds from local now; uncorrected, it would look 45
  // minutes old. The limit of 800 leaves room for a slow run.
  const fresh = { ...issued, expiresAtSeconds: Math.floor(realTime / 1000) + 900 };
  const { llm } = await issue(json(fresh, 200, { date: new Date(realTime).toUTCString() }));
  expect(llm.expiresAtSeconds - Date.now() / 1000).toBeGreaterThan(800);
});

// The overlong reply is the valid one padded with spaces to 8193 bytes, one over the limit. It is
// still correct JSON, so its length alone causes the refusal.
test.each<[string, Answer, string]>([
  [
    'is for the other gateway',
    json({ ...issued, audience: 'ostrel:gateway:mcp' }),
    'gateway_response_invalid',
  ],
  ['has expired', json({ ...issued, expiresAtSeconds: 1 }), 'gateway_response_invalid'],
  ['could split a header', json({ ...issued, token: `${issued.token}\r\n` }), 'gateway_response_invalid'],
  [
    'is too long',
    (response) => void response.end(JSON.stringify(issued).padEnd(8193)),
    'gateway_response_invalid',
  ],
  ['lies elsewhere', json({}, 307, { location: '/elsewhere' }), 'capability_rejected'],
])('a capability that %s is refused', async (_case, answer, code) => {
  await expect(issue(answer)).rejects.toMatchObject({ code });
});

test('an outage of the issuer is told from its refusal', async () => {
  // The catch turns the rejection into the boolean. If a capability were issued after all, the
  // pair would come through instead and the comparison would fail.
  const unreachable = (status: number) => issue(json({}, status)).catch(cloudUnreachable);
  expect([await unreachable(503), await unreachable(403)]).toEqual([true, false]);
});
