/*
 * Tests the repositories for credentials, OAuth and tool permissions against transports that
 * answer from prepared replies. Two sides are covered: input that must be refused before a command
 * leaves, seen in the list of recorded commands, and replies that must be refused because they do
 * not fit the request. Most tests start from one valid fixture and spread a small change over it,
 * so that the change alone decides the outcome. The last test instead follows one tool review from
 * reading to saving.
 */
import { expect, test } from 'vitest';
import { uuid } from '../support/testing/uuid.ts';
import { McpOAuthRepository } from './mcp-oauth.ts';
import { PolicyGroupMcpRepository } from './policy-group-tools.ts';
import { ResourceControlRepository } from './resource-control.ts';
import { ORGANIZATION, OWNER } from './testing/rows.ts';
import { TableTransport } from './testing/transports.ts';

/**
 * The offset is deliberate: midnight at +02:00 is 22:00 UTC on the day before, which a test below
 * expects after conversion.
 */
const TIME = '2030-01-01T00:00:00+02:00';
const HASH = 'a'.repeat(64);

/** Answers edge calls from a list and keeps their commands. */
function edge(...replies: unknown[]) {
  const commands: any[] = [];
  // The command is recorded before the reply is taken, so it counts even when the reply is later
  // refused. Once the list runs out the answer is undefined. Both edge methods share this one
  // queue.
  const answer = async (command: object) => {
    commands.push(command);
    return replies.shift();
  };
  return {
    commands,
    transport: Object.assign(new TableTransport(), { resourceControl: answer, mcpOAuthStart: answer }),
  };
}

const account = {
  organizationId: ORGANIZATION,
  serverId: uuid(1),
  owner: { mode: 'user_connection', userId: OWNER },
  authenticationStrategy: 'basic',
  externalAccountLabel: null,
  scopes: ['mail.read'],
  idempotencyKey: uuid(9),
  secret: { kind: 'basic', username: 'ada', password: 'pass' },
} as const;
/**
 * The organization, server, owner and strategy repeat those of the account above; a reply that
 * differs in one of them no longer answers that request.
 */
const connected = {
  id: uuid(2),
  organizationId: ORGANIZATION,
  serverId: uuid(1),
  ownerMode: 'user_connection',
  ownerUserId: OWNER,
  authenticationStrategy: 'basic',
  status: 'ready',
  credentialPresent: true,
  lastCheckedAt: TIME,
  revision: 1,
  replayed: false,
};

test('a member connects a connector with a login of their own, and the answer holds no secret', async () => {
  // The replies are used in order, one for each connect call: a fitting one, one for another
  // server, and one that carries an extra secret field.
  const { commands, transport } = edge(
    connected,
    { ...connected, serverId: uuid(3) },
    { ...connected, secret: 'pass' },
  );
  const connect = () =>
    new ResourceControlRepository(transport).createIntegrationConnectionWithSecret(account);
  expect(await connect()).toMatchObject({ id: uuid(2), lastCheckedAt: '2029-12-31T22:00:00.000Z' });
  // The request does carry the secret and the owner's id; it is the answer that must not hold a
  // secret.
  expect(commands[0]).toMatchObject({
    operation: 'createIntegrationConnectionWithSecret',
    ownerUserId: OWNER,
    secret: account.secret,
  });
  await expect(connect()).rejects.toThrow('The credential service returned invalid metadata.');
  // The refusal has the same wording as for the wrong server, so it does not reveal that a secret
  // came back.
  await expect(connect()).rejects.toThrow('The credential service returned invalid metadata.');
});

// The sign '€' takes three bytes in UTF-8, so 5462 of them make 16,386 bytes while the string's
// length is 5462. A limit counted in characters would measure this password at a third of its
// size.
test.each([
  ['of another kind', { secret: { kind: 'api_key', value: 'x' } }],
  ['with a line break', { secret: { ...account.secret, password: 'a\nb' } }],
  ['that is too long in bytes', { secret: { ...account.secret, password: '€'.repeat(5462) } }],
  ['with a repeated scope', { scopes: ['a', 'a'] }],
])('a login %s never leaves, and the refusal does not repeat it', async (_, changes) => {
  const { commands, transport } = edge();
  const connect = new ResourceControlRepository(transport).createIntegrationConnectionWithSecret({
    ...account,
    ...changes,
  } as never);
  // The rejection is caught as a value so that its properties can be examined, not just its
  // message.
  const refusal = await connect.catch((error: unknown) => error);
  expect(refusal).toMatchObject({ message: 'The credential request is invalid.' });
  // An attached cause could repeat the rejected login, so there must be none.
  expect(refusal).not.toHaveProperty('cause');
  expect(commands).toEqual([]);
});

// The third case repeats one header name in different letter case, which HTTP treats as the same
// name. The last hides a line break in a value, which would begin a second header if it were
// written out as it stands.
test.each([
  [[{ name: 'Host', value: 'a' }]],
  [[{ name: 'X-Forwarded-For', value: 'a' }]],
  [
    [
      { name: 'X-Api', value: 'a' },
      { name: 'x-api', value: 'b' },
    ],
  ],
  [[{ name: 'X-Api', value: 'a\r\nHost: b' }]],
])('provider headers %j are refused', async (customHeaders) => {
  const { commands, transport } = edge();
  const put = (headers: { name: string; value: string }[]) =>
    new ResourceControlRepository(transport).putCustomModelProviderCredential({
      organizationId: ORGANIZATION,
      idempotencyKey: uuid(9),
      providerId: uuid(1),
      validationModelId: uuid(2),
      expectedRevision: 0,
      apiKey: null,
      customHeaders: headers,
    });
  await expect(put(customHeaders)).rejects.toThrow('The credential request is invalid.');
  expect(commands).toEqual([]);
  // This counterpart shows that the refusals above come from the headers and not from the rest of
  // the request. An Authorization header gets past the check and one command is recorded. No reply
  // was prepared, so the outcome of the call itself is ignored.
  await put([{ name: 'Authorization', value: '' }]).catch(() => undefined);
  expect(commands).toHaveLength(1);
});

/**
 * toolCount must agree with the tools listed; a case below sets it to 1 while the list stays
 * empty.
 */
const verification = {
  schemaVersion: 1,
  status: 'verified',
  protocolVersion: '2025-11-25',
  protocolVerified: true,
  transport: 'streamable_http',
  authenticationRequirement: 'none',
  oauthContractVerified: false,
  serverName: null,
  serverVersion: null,
  toolCount: 0,
  tools: [],
  warnings: [],
};

test('a discovered server is the one that was asked for', async () => {
  const found = {
    endpoint: 'https://tools.example/mcp',
    protocolVersion: '2025-11-25',
    authentication: 'none',
    serverName: null,
    oauthResource: null,
    verification,
  };
  // Each call gets a transport of its own with a single reply, so the cases cannot use up each
  // other's answers.
  const discover = (endpoint: string, changes: object = {}) =>
    new ResourceControlRepository(edge({ ...found, ...changes }).transport).discoverRemoteMcp({
      organizationId: ORGANIZATION,
      endpoint,
    });
  // A server that wants OAuth may come back without a verification; the same gap is refused below
  // for one that needs no authentication.
  const oauth = { authentication: 'oauth', verification: null };
  // Asking for the bare origin may find an endpoint at a path below it, here /mcp.
  expect(await discover('https://tools.example')).toEqual(found);
  expect(await discover(found.endpoint, { ...oauth, oauthResource: 'https://tools.example' })).toBeTruthy();
  // In order: another path than the one asked for, no verification without OAuth, a resource on
  // another origin, a resource and endpoint that are not URLs, and a tool count that does not
  // match the list.
  for (const [endpoint, changes] of [
    ['https://tools.example/other', {}],
    ['https://tools.example', { verification: null }],
    ['https://tools.example', { ...oauth, oauthResource: 'https://evil.example' }],
    ['https://tools.example', { ...oauth, oauthResource: 'tools', endpoint: 'tools' }],
    ['https://tools.example', { verification: { ...verification, toolCount: 1 } }],
  ] as const) {
    await expect(discover(endpoint, changes)).rejects.toMatchObject({ code: 'unavailable' });
  }
  // The code tells the two sides apart: invalid_argument blames the address that was passed in,
  // unavailable the reply.
  await expect(discover('http://tools.example')).rejects.toMatchObject({ code: 'invalid_argument' });
});

const registration = {
  organizationId: ORGANIZATION,
  serverId: uuid(1),
  idempotencyKey: uuid(9),
  oauthClientId: null,
  expectedRevision: 0,
  registrationMode: 'pre_registered',
  clientId: 'desktop',
  clientName: 'Desktop',
  tokenEndpointAuthMethod: 'client_secret_post',
  clientSecret: 'secret',
} as const;
/**
 * The three fields are cleared together, for clients whose credentials do not come from the
 * caller.
 */
const unset = { clientId: null, tokenEndpointAuthMethod: null, clientSecret: null };

// The last column tells whether the request may leave. 'dynamic' is refused with the client fields
// of the fixture and accepted once they are cleared. The platform application passes in the same
// way, but not with a tenant named.
test.each([
  ['a new client with a revision', { expectedRevision: 1 }, false],
  ['a secret without a use', { tokenEndpointAuthMethod: 'none' }, false],
  ['a method without its secret', { clientSecret: null }, false],
  ['a client that the cloud registers itself', { registrationMode: 'dynamic' }, false],
  ['a dynamic client left to the cloud', { registrationMode: 'dynamic', ...unset }, true],
  ['the platform application', { microsoftPlatformApp: true, ...unset }, true],
  [
    'the platform application of one tenant',
    { microsoftPlatformApp: true, ...unset, tenantId: uuid(2) },
    false,
  ],
])('registering %s is decided before anything is sent', async (_, changes, isSent) => {
  // No reply is prepared, so even an accepted registration fails, with unavailable. That code and
  // the single recorded command show that the input check was passed.
  const { commands, transport } = edge();
  const register = new McpOAuthRepository(transport).registerClient({ ...registration, ...changes } as never);
  await expect(register).rejects.toMatchObject({ code: isSent ? 'unavailable' : 'invalid_argument' });
  expect(commands).toHaveLength(isSent ? 1 : 0);
});

test('a member is sent only to a safe page, for the connection that they renew', async () => {
  // The connection id and revision match the reconnect request below, which is what makes this
  // reply acceptable.
  const handoff = {
    sessionId: uuid(3),
    connectionId: uuid(2),
    connectionRevision: 1,
    authorizationUrl: 'https://login.example/authorize?state=1',
    expiresAt: TIME,
  };
  const start = (changes: object) =>
    new McpOAuthRepository(edge({ ...handoff, ...changes }).transport).startAuthorization({
      organizationId: ORGANIZATION,
      serverId: uuid(1),
      idempotencyKey: uuid(9),
      oauthClientId: uuid(4),
      owner: { mode: 'user_connection', userId: OWNER },
      externalAccountLabel: null,
      requestedScopes: [],
      reconnect: { connectionId: uuid(2), expectedRevision: 1 },
    });
  expect(await start({})).toMatchObject({ authorizationUrl: handoff.authorizationUrl });
  // One reply names another connection. The others keep the right one but send the member to plain
  // HTTP, to an address with a user name in it, or to a local file.
  for (const wrong of [
    { connectionId: uuid(5) },
    { authorizationUrl: 'http://login.example/' },
    { authorizationUrl: 'https://ada@login.example/' },
    { authorizationUrl: 'file:///etc/passwd' },
  ]) {
    await expect(start(wrong)).rejects.toThrow('The MCP OAuth service returned invalid metadata.');
  }
});

test('a preview is bound to the server that was asked about', async () => {
  // The resource is the root of the origin while the question below names /mcp under it; the two
  // count as bound to each other.
  const preview = {
    status: 'issuer_selection_required',
    resource: 'https://tools.example/',
    resourceMetadataUrl: 'https://tools.example/.well-known',
    authorizationServers: ['https://login.example'],
    scopes: [],
    callbackUrl: 'https://cloud.example/callback',
    clientMetadataUrl: 'https://cloud.example/client',
  };
  const ask = (changes: object) =>
    new McpOAuthRepository(edge({ ...preview, ...changes }).transport).previewDiscovery({
      organizationId: ORGANIZATION,
      resource: 'https://tools.example/mcp',
      issuer: null,
      protocolVersion: '2025-11-25',
      requiredGrant: 'authorization_code',
    });
  expect(await ask({})).toEqual(preview);
  // Only the resource changes here, to another host, and that alone is enough to refuse the
  // preview.
  await expect(ask({ resource: 'https://evil.example/' })).rejects.toThrow('Invalid OAuth resource binding');
});

test('an inbox is signed in to at its provider and nowhere else', async () => {
  const reuse = (authorizationUrl: string) =>
    new ResourceControlRepository(edge({ authorizationUrl }).transport).sharedInbox({
      operation: 'list',
      organizationId: ORGANIZATION,
    });
  expect(await reuse('https://accounts.google.com/o/oauth2')).toBeTruthy();
  // This host begins with the provider's name but belongs to evil.example, so comparing the start
  // of the address would let it through.
  await expect(reuse('https://accounts.google.com.evil.example/')).rejects.toMatchObject({
    name: 'ZodError',
  });
  // The right host is still refused without HTTPS.
  await expect(reuse('http://accounts.google.com/')).rejects.toMatchObject({ name: 'ZodError' });
});

/**
 * Only name and drift vary; the fingerprint and the decision stay the same, so a difference in the
 * outcome below comes from the drift.
 */
const tool = (name: string, drift: string) => ({
  name,
  title: '',
  description: '',
  fingerprint: HASH,
  catalogueState: 'verified',
  risk: 'low',
  requiresApproval: false,
  decision: 'allow',
  drift,
});

test('a new tool never inherits what was decided about an old one of its name', async () => {
  const manifest = { id: uuid(3), revision: 2, hash: HASH };
  const removed = (name: string) => ({ name, fingerprint: HASH, decision: 'allow' });
  // Four tools cover the cases: a is unchanged, b has changed and also stands among the removed, c
  // is new, and d is removed with no current tool of its name.
  const review = {
    assignmentId: uuid(1),
    organizationId: ORGANIZATION,
    policyGroupId: uuid(2),
    policyGroup: { id: uuid(2), name: 'Everyone' },
    revision: 1,
    mode: 'reviewed',
    server: { id: uuid(4), routeId: 'mail', name: 'Mail', status: 'active' },
    requiresReview: true,
    definitionUpdatesPreservePermissions: true,
    reviewedTools: [],
    removedTools: [removed('b'), removed('d')],
    reviewedManifest: manifest,
    currentManifest: {
      ...manifest,
      tools: [tool('a', 'unchanged'), tool('b', 'changed'), tool('c', 'added')],
    },
  };
  // The first reply serves getEditorState and the second the save that succeeds, so that save is
  // found at calls[1].
  const transport = new TableTransport(review, { assignmentId: uuid(1), revision: 2, mode: 'reviewed' });
  const repository = new PolicyGroupMcpRepository(transport);
  const state = await repository.getEditorState(uuid(1));
  // A state that is not ready gives null here, and the expectation below then fails on undefined.
  const { restriction } = state.status === 'ready' ? state.data.assignment : { restriction: null };
  // The decision on a carries over, and so does d's, as no current tool has taken its name. b is
  // left out although it was allowed before, because the tool now under that name is a different
  // one; c has no earlier decision to keep.
  expect(restriction?.decisions.map(({ name }) => name)).toEqual(['a', 'd']);

  const save = (...names: string[]) =>
    repository.saveToolAssignment({
      assignmentId: uuid(1),
      expectedAssignmentRevision: 1,
      idempotencyKey: uuid(9),
      restriction: {
        mode: 'reviewed',
        manifestBinding: manifest,
        decisions: names.map((name) => ({ name, decision: 'allow' })),
      },
    });
  await save('b', ' a');
  // Names are trimmed and sorted before they are sent, so 'b' and ' a' arrive as 'a' and 'b'.
  expect(transport.calls[1]?.input.p_allowed_tool_names).toEqual(['a', 'b']);
  // Uniqueness is judged after trimming: 'a' and 'a ' are the same name.
  await expect(save('a', 'a ')).rejects.toThrow('unique, non-empty names');
});
