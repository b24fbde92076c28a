/*
 * Checks sign-in, refresh, sign-up and onboarding against small HTTP servers on this machine, so
 * that requests, bodies and status codes pass through a real network stack; the parsing of
 * verification links needs no server. One helper builds the browser flow around fakes for the
 * browser and the user lookup, the other builds the repository for passwords and sign-ups. Answers
 * are listed in the order in which the requests arrive. Several steps depend on what an earlier
 * step in the same test left behind, so they cannot be swapped.
 */
import { expect, test, vi } from 'vitest';
import {
  AuthRepository,
  BrowserAuthorizedDesktopSignIn,
  invitationOnboardingPort,
  parseSignupCallback,
} from './sign-in.ts';
import { ManualTime, settle } from './testing/manual-time.ts';
import { closedPort, json, scriptedServer, tokenWith, type Answer } from './testing/scripted-server.ts';
import { FetchCloudTransport } from './transport.ts';

const MEMBER = '11111111-1111-4111-8111-111111111111';
const ACME = 'aaaaaaaa-aaaa-4aaa-8aaa-aaaaaaaaaaaa';
const CODE = 'authorization-code-1';
const CALLBACK = 'ostrel://auth/callback';
const user = { id: MEMBER, email: 'ann@acme.example' };
/**
 * The reply names no user, so the member's id is found only in the subject claim of the access
 * token.
 */
const tokens = {
  access_token: tokenWith({ sub: MEMBER }),
  refresh_token: 'refresh-token-2',
  token_type: 'Bearer',
  expires_in: 600,
};

/**
 * Builds a browser sign-in around one scripted server. The authorization URL lands in a list in
 * place of a browser, and the deadline passes only when a test aborts its controller.
 */
async function browserSignIn(...answers: Answer[]) {
  const server = await scriptedServer(...answers);
  const opened: string[] = [];
  const presentation = {
    openAuthorizationUrl: vi.fn(async (url: string) => void opened.push(url)),
    presentFallbackLink: vi.fn(async (_url: string) => true),
  };
  const auth = { getUser: vi.fn(async () => user), signOut: vi.fn(async () => undefined) };
  const deadline = new AbortController();
  // Takes the address as a parameter, so that a test can point a second instance with the same
  // fakes at another server.
  const build = (supabaseUrl: string) =>
    new BrowserAuthorizedDesktopSignIn({
      auth,
      clientId: MEMBER,
      clock: new ManualTime().now,
      createTimeoutSignal: () => deadline.signal,
      presentation,
      publishableKey: 'publishable-key',
      supabaseUrl,
    });
  // Starts a request and leaves it pending, since a callback or the deadline has to end it. A
  // rejection is turned into a value, so that it does not count as unhandled while the test goes
  // on.
  const start = async () => {
    const outcome = signIn.requestSession().catch((error: unknown) => error);
    await settle();
    // The state is read from the URL that was opened last, which is why the pending work must
    // settle first.
    const query = new URL(opened.at(-1) ?? '').searchParams;
    return { outcome, query, state: query.get('state') ?? '' };
  };
  const signIn = build(server.url);
  return { auth, build, deadline, presentation, server, signIn, start };
}

const callback = (state: string, code = CODE) =>
  `${CALLBACK}?code=${code}&organization_id=${ACME}&state=${state}`;

test('only the right callback completes a browser sign-in, once, with the verifier of its challenge', async () => {
  const { server, signIn, start } = await browserSignIn(json(tokens));
  const { outcome, query, state } = await start();
  // A second request is refused while the first is pending, and the first stays usable: its own
  // callback still completes it below.
  await expect(signIn.requestSession()).rejects.toMatchObject({ code: 'request_in_progress' });
  // A wrong state must not end the pending request, or a stray link could cancel a sign-in.
  await expect(signIn.handleCallback(callback('x'.repeat(43)))).rejects.toMatchObject({
    code: 'callback_invalid',
  });
  await signIn.handleCallback(callback(state));
  // The state is spent with its first use, so the same link fails the second time.
  await expect(signIn.handleCallback(callback(state))).rejects.toMatchObject({ code: 'callback_invalid' });
  // The token type comes out in lower case although the server sent it with a capital, and the
  // email address can only stem from the user lookup.
  expect(await outcome).toMatchObject({
    organizationId: ACME,
    session: { accessToken: tokens.access_token, refreshToken: 'refresh-token-2', tokenType: 'bearer', user },
  });
  const form = new URLSearchParams(server.calls[0]?.body);
  expect(Object.fromEntries(form)).toMatchObject({
    code: CODE,
    grant_type: 'authorization_code',
    redirect_uri: CALLBACK,
  });
  // The verifier is taken from the token request and the challenge from the browser's URL. Hashing
  // the first with SHA-256 and encoding it as base64url must give the second, which ties both to
  // the same sign-in.
  const digest = await crypto.subtle.digest(
    'SHA-256',
    new TextEncoder().encode(form.get('code_verifier') ?? ''),
  );
  expect(query.get('code_challenge')).toBe(Buffer.from(digest).toString('base64url'));
  // The code and its verifier are the proof in this exchange; there is no member token yet that
  // could be sent.
  expect(server.calls[0]?.headers.authorization).toBeUndefined();
});

test('a sign-in ends when it is denied, dismissed or too late', async () => {
  const { deadline, presentation, signIn, start } = await browserSignIn(json(tokens));
  const denied = await start();
  await signIn.handleCallback(`${CALLBACK}?error=access_denied&state=${denied.state}`);
  expect(await denied.outcome).toMatchObject({ code: 'authorization_denied' });

  // When the browser cannot be opened and the link is not presented either, the request ends with
  // null and not with an error.
  presentation.openAuthorizationUrl.mockRejectedValueOnce(new Error('no browser'));
  presentation.presentFallbackLink.mockResolvedValueOnce(false);
  expect(await signIn.requestSession()).toBeNull();

  const late = await start();
  // The very reason of the aborted signal comes back, not a wrapper, hence the identity check. The
  // callback that follows finds its state no longer accepted.
  deadline.abort(new DOMException('x', 'TimeoutError'));
  expect(await late.outcome).toBe(deadline.signal.reason);
  await expect(signIn.handleCallback(callback(late.state))).rejects.toMatchObject({
    code: 'callback_invalid',
  });
});

// A life of 604,801 seconds is one second more than seven days, and 65,537 bytes is one more than
// 64 KiB. The large reply announces its size in the header and sends no body. The cut reply ends
// inside a string that holds the word searched for below.
test.each([
  ['a refusal', json({ error: 'invalid_grant' }, 400)],
  ['no refresh token', json({ ...tokens, refresh_token: undefined })],
  ['too long a life', json({ ...tokens, expires_in: 604_801 })],
  ['a cut reply', (response) => void response.end('{"access_token":"secret-a')],
  ['too large a reply', (response) => void response.writeHead(200, { 'content-length': 65_537 }).end()],
] as [string, Answer][])('a code answered with %s gives no session and no secret away', async (_, answer) => {
  const { signIn, start } = await browserSignIn(answer);
  const { outcome, state } = await start();
  await signIn.handleCallback(callback(state));
  const error = await outcome;
  expect(error).toMatchObject({ code: 'token_exchange_failed' });
  // A wrapped error can still reach a log, so the whole chain of causes is checked. A parser's
  // message, for instance, may quote the text it failed on.
  for (let cause = error; cause instanceof Error; cause = cause.cause)
    expect(String(cause)).not.toContain('secret');
});

// The status alone does not decide. A 400 or 401 that names a known refusal means unauthenticated,
// while a 403 with a general message or an HTML page stays a failed exchange. A retry-after of 7
// seconds becomes 7000 milliseconds.
test.each([
  [json({ code: 400, error_code: 'refresh_token_not_found' }, 400), { code: 'unauthenticated' }],
  [json({ error: 'invalid_grant' }, 401), { code: 'unauthenticated' }],
  [json({ error: 'Forbidden', message: 'Blocked' }, 403), { code: 'token_exchange_failed' }],
  [(response) => void response.writeHead(403).end('<html>'), { code: 'token_exchange_failed' }],
  [json({}, 429, { 'retry-after': '7' }), { code: 'rate_limited', retryAfterMilliseconds: 7000 }],
  [json({}, 500), { code: 'token_exchange_failed' }],
  [(response) => void response.destroy(), { code: 'token_exchange_failed' }],
  [
    (response) => void response.writeHead(307, { location: '/elsewhere' }).end(),
    { code: 'token_exchange_failed' },
  ],
] as [Answer, object][])(
  'a refresh that fails says whether its token may be sent again',
  async (answer, expected) => {
    const { server, signIn } = await browserSignIn(answer);
    await expect(signIn.refreshSession('refresh-token-1')).rejects.toMatchObject(expected);
    // A single call shows that the refresh was not repeated and the redirect not followed. A
    // refresh token may work only once, so a second request could find it spent.
    expect(server.calls).toHaveLength(1);
  },
);

test('a refresh that never left can be repeated, and a received pair is kept although the lookup is down', async () => {
  // This reply lacks a new refresh token, so the one that was sent has to be carried over.
  const { auth, build, signIn } = await browserSignIn(json({ ...tokens, refresh_token: undefined }));
  // Nobody listens at this address, so the connection is refused before the request goes out and
  // the token cannot have been spent.
  await expect(build(await closedPort()).refreshSession('refresh-token-1')).rejects.toMatchObject({
    requestNotSent: true,
  });
  // From here on the user lookup fails. The new tokens must come back all the same, with the id
  // from the token's claim, because the old pair may already be useless.
  auth.getUser.mockRejectedValue(new Error('down'));
  expect(await signIn.refreshSession('refresh-token-1')).toMatchObject({
    accessToken: tokens.access_token,
    refreshToken: 'refresh-token-1',
    user: { id: MEMBER },
  });
  await expect(signIn.refreshSession('')).rejects.toMatchObject({ code: 'unauthenticated' });
});

async function authRepository(...answers: Answer[]) {
  const server = await scriptedServer(...answers);
  const transport = new FetchCloudTransport({
    supabaseUrl: server.url,
    publishableKey: 'publishable-key',
    getAccessToken: async () => null,
  });
  // The clock stands at 10,999 milliseconds, which tells seconds rounded down, 10, from seconds
  // rounded up, 11.
  return { auth: new AuthRepository(transport, () => 10_999), server };
}

const passwordTokens = { ...tokens, token_type: 'bearer', user };

// With the clock at second 10, a life of 600 seconds ends at 610, and a reply without any expiry
// is given 3600 seconds and ends at 3610. A stated life wins over expires_at, so 99 counts only
// when expires_in is absent.
test.each([
  [{}, 610],
  [{ expires_in: undefined }, 3610],
  [{ expires_at: 99 }, 610],
  [{ expires_at: 99, expires_in: undefined }, 99],
])('a token reply with %j expires at %d', async (changed, expiresAt) => {
  const { auth, server } = await authRepository(json({ ...passwordTokens, ...changed }));
  expect(await auth.signInWithPassword('a@b.example', 'pw')).toMatchObject({ expiresAt, user });
  expect(server.calls[0]).toMatchObject({ path: '/auth/v1/token?grant_type=password' });
});

test('a sign-up tells a new account from one that exists', async () => {
  // The answers serve the three sign-ups in turn: a user without a list of identities is a new
  // account, an empty list means that the account exists, and an object that is no complete user
  // is refused.
  const { auth, server } = await authRepository(
    json(user),
    json({ ...user, identities: [] }),
    json({ id: 'x' }),
  );
  const input = {
    email: 'a@b.example',
    password: 'pw',
    displayName: 'Ann',
    redirectTo: 'https://app.example/',
  };
  expect(await auth.signUp({ ...input, codeChallenge: 'c' })).toEqual({ session: null, user });
  // The caller passes only the challenge; the repository adds the method to the request.
  expect(JSON.parse(server.calls[0]?.body ?? '')).toMatchObject({
    code_challenge: 'c',
    code_challenge_method: 's256',
  });
  await expect(auth.signUp(input)).rejects.toMatchObject({ providerCode: 'user_already_exists' });
  await expect(auth.signUp(input)).rejects.toThrow('invalid response');
});

test('a spent refresh token means an ended session, another refusal does not', async () => {
  const spent = { error_code: 'refresh_token_already_used' };
  // Both replies carry the same provider code, so the status makes the difference: 400 becomes
  // unauthenticated, 409 a conflict.
  const { auth } = await authRepository(json(spent, 400), json(spent, 409));
  await expect(auth.refreshSession('x')).rejects.toMatchObject({
    code: 'unauthenticated',
    providerCode: spent.error_code,
  });
  await expect(auth.refreshSession('x')).rejects.toMatchObject({ code: 'conflict' });
});

test('the onboarding service is asked without a member token, and its reply is bounded', async () => {
  const reply = { ok: true, step: 'code' };
  const server = await scriptedServer(json(reply), json({}, 503), json({ ...reply, more: 'x'.repeat(4096) }));
  // The base path gets dropped: the request below arrives at the root of the server.
  const port = invitationOnboardingPort({ supabaseUrl: `${server.url}/base`, publishableKey: 'key' });
  const ask = () => port.request({ action: 'begin', email: 'a@b.example' });
  expect(await ask()).toEqual(reply);
  expect(server.calls[0]).toMatchObject({
    path: '/functions/v1/invitation-onboarding',
    headers: { apikey: 'key' },
  });
  expect(server.calls[0]?.headers.authorization).toBeUndefined();
  // An outage is an ordinary answer to the caller, whereas an oversized reply throws. The third
  // reply has 4096 characters of padding besides its other fields, so it exceeds 4096 bytes.
  expect(await ask()).toEqual({ ok: false, error: 'unavailable' });
  await expect(ask()).rejects.toThrow('byte limit');
});

// One more parameter or a fragment is enough to refuse the link, even when its code and state are
// well formed.
test.each([
  ['', true],
  ['&more=1', false],
  ['#x', false],
])('a verification link ending in "%s" passes: %s', (ending, passes) => {
  const link = 'ostrel://auth/email-verified';
  const parse = () => parseSignupCallback(`${link}?code=${ACME}&state=${'a'.repeat(64)}${ending}`, link);
  if (passes) expect(parse).not.toThrow();
  else expect(parse).toThrow('Invalid verification callback');
});
