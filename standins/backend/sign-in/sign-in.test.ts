/*
 * Runs the sign-in flows over HTTP against one backend that most tests share. PageVisitor walks
 * the pages, Desktop makes the calls of the app, and BackendControl ends sessions and shifts the
 * clock from outside. The helpers form one PKCE flow: authorization() makes verifier, state and
 * address, the pages give back a link with a code, and exchange() redeems it. Accounts, mails and
 * the clock outlive a single test, so a test that moves the clock moves it back, and the
 * invitation test starts a backend of its own.
 */
import { createHash, randomBytes } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PageVisitor, signInThroughPages } from '../browser.ts';
import { BackendControl } from '../control/listener.ts';
import { type Backend, startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let control: BackendControl;
beforeAll(async () => {
  backend = await startBackend({ control: true, password: 'coffee and quiet' });
  // The address of the control listener is optional in the type, so control stays unset when the
  // backend offers none.
  if (backend.control) control = new BackendControl(backend.control);
});
afterAll(() => backend.close());

/**
 * Must be the password handed to startBackend, because the test signs in to an account that it
 * never creates.
 */
const mara = { email: 'mara@northfold.example', password: 'coffee and quiet' };
const REDIRECT = 'ostrel://auth/callback';

/**
 * Each call makes a fresh verifier and state, so two flows never share a secret. The changes are
 * spread last and therefore replace a default, as { code_challenge_method: 'plain' } does.
 */
function authorization(change: Record<string, string> = {}) {
  // 32 random bytes become 43 base64url characters, the shortest verifier that PKCE allows.
  const verifier = randomBytes(32).toString('base64url');
  const state = randomBytes(32).toString('base64url');
  const query = new URLSearchParams({
    client_id: backend.clientId,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    redirect_uri: REDIRECT,
    response_type: 'code',
    scope: 'email',
    state,
    ...change,
  });
  return { verifier, state, address: `${backend.origin}/auth/v1/oauth/authorize?${query.toString()}` };
}

/**
 * This endpoint is sent a form, while the other token calls here pass plain objects.
 */
const token = (form: Record<string, string>) =>
  new Desktop(backend).call('POST', '/auth/v1/oauth/token', new URLSearchParams(form), {
    'content-type': 'application/x-www-form-urlencoded',
  });

/**
 * Client and redirect address repeat those of authorization(), which leaves the code and the
 * verifier as the only things a test varies.
 */
const exchange = (code: string, verifier: string) =>
  token({
    client_id: backend.clientId,
    code,
    code_verifier: verifier,
    grant_type: 'authorization_code',
    redirect_uri: REDIRECT,
  });

test('a member signs in through the pages, and the code works once and only with its verifier', async () => {
  const { address, verifier, state } = authorization();
  const link = new URL(await signInThroughPages(address, mara, 'Northfold Coffee'));
  expect(link.href.startsWith(`${REDIRECT}?`)).toBe(true);
  // Sorting makes the order in the link irrelevant, and the exact list also rules out an error or
  // any further parameter.
  expect([...link.searchParams.keys()].toSorted()).toEqual(['code', 'organization_id', 'state']);
  expect(link.searchParams.get('state')).toBe(state);
  const code = link.searchParams.get('code') ?? '';
  const { status, body } = await exchange(code, verifier);
  expect(status).toBe(200);
  const desktop = new Desktop(backend, body.access_token);
  expect((await desktop.call('GET', '/auth/v1/user')).body.email).toBe(mara.email);
  expect(await desktop.organizationId()).toBe(link.searchParams.get('organization_id'));
  // The verifier is still the right one, so only the earlier use of the code can explain the
  // refusal.
  expect((await exchange(code, verifier)).status).toBe(400);

  // The opposite case: a code nobody has redeemed, sent with the verifier of the first flow.
  const stolen = authorization();
  const other = new URL(await signInThroughPages(stolen.address, mara, 'Northfold Coffee'));
  expect((await exchange(other.searchParams.get('code') ?? '', verifier)).status).toBe(400);
});

test('no answer leaves for an address that is not the desktop', async () => {
  // With a wrong redirect address or an unknown client there is nowhere to send an error, so the
  // answer has to be a plain 400. Both headers that could move a browser on are checked, and the
  // manual mode keeps fetch from following one unnoticed.
  for (const change of [{ redirect_uri: 'https://elsewhere.example/' }, { client_id: crypto.randomUUID() }]) {
    const response = await fetch(authorization(change).address, { redirect: 'manual' });
    expect([response.status, response.headers.get('location'), response.headers.get('refresh')]).toEqual([
      400,
      null,
      null,
    ]);
  }
  // Client and redirect address are right this time, so the error does travel back to the desktop
  // in the link.
  const visitor = new PageVisitor();
  await visitor.open(authorization({ code_challenge_method: 'plain' }).address);
  expect(visitor.returnLink).toContain('error=invalid_request');
});

test('a page of one browser cannot be used from another', async () => {
  const { address } = authorization();
  // Node's fetch keeps no cookies, so the two requests look like two browsers.
  const first = await fetch(address, { redirect: 'manual' });
  // The location may be relative, hence the base.
  const place = new URL(first.headers.get('location') ?? '', backend.origin);
  // The credentials are correct, which leaves the foreign browser as the reason for the 400.
  const foreign = await fetch(place, { method: 'POST', body: new URLSearchParams(mara), redirect: 'manual' });
  expect(foreign.status).toBe(400);
});

test('a new colleague creates an account, proves the address and joins or founds an organization', async () => {
  const visitor = new PageVisitor();
  await visitor.open(authorization().address);
  await visitor.follow('Create an account');
  // "short" has 5 characters and is refused. The page comes back with the typed name, whose angle
  // brackets must be escaped.
  await visitor.submit({ name: 'Noor <Haddad>', email: 'Noor@northfold.example', password: 'short' });
  expect(visitor.text).toContain('at least 8 characters');
  expect(visitor.text).toContain('Noor &lt;Haddad&gt;');
  // Registered with a capital N. The later sign-ins use a small one and must reach the same
  // account.
  await visitor.submit({ name: 'Noor Haddad', email: 'Noor@northfold.example', password: 'long enough' });
  await visitor.submit({ code: 'wrong' });
  expect(visitor.text).toContain('This is not the code');
  // A second visitor reads the mails, so the first stays on the page that waits for the code.
  const mail = new PageVisitor();
  await mail.open(backend.webOrigin);
  const code = /(\d{6}) is your Ostrel code/.exec(mail.text)?.[1] ?? '';
  await visitor.submit({ code });
  // The offer to join is only checked here. The test goes on to found an organization and joins
  // Northfold Coffee in a second sign-in, which is why both names are expected at the end.
  const join = visitor.choice('Northfold Coffee');
  expect(join).toMatch(/^join:/);

  await visitor.follow('Create an organization');
  await visitor.submit({ name: 'Haddad & Söner', website: 'haddad.example' });
  expect(new URL(visitor.returnLink).searchParams.get('organization_id')).toMatch(/^[0-9a-f-]{36}$/);

  const again = await signInThroughPages(
    authorization().address,
    { email: 'noor@northfold.example', password: 'long enough' },
    'Northfold Coffee',
  );
  expect(again).toContain('organization_id=');
  const noor = new Desktop(backend);
  const { body } = await noor.call('POST', '/auth/v1/token?grant_type=password', {
    email: 'noor@northfold.example',
    password: 'long enough',
  });
  noor.token = body.access_token;
  const names = (await noor.rows('organizations', { select: 'name', order: 'name.asc' })).map(
    ({ name }) => name,
  );
  expect(names).toEqual(['Haddad & Söner', 'Northfold Coffee']);
});

test('a refresh token and the one before it lead to the same successor; older ones are refused', async () => {
  const link = new URL(await signInThroughPages(authorization().address, mara, 'Northfold Coffee'));
  expect(link.searchParams.get('code')).not.toBeNull();
  const desktop = new Desktop(backend);
  // Gives the next refresh token, or status and error code in one string, so that success and
  // refusal can be compared alike.
  const refresh = async (refreshToken: string) => {
    const { status, body } = await desktop.call('POST', '/auth/v1/token?grant_type=refresh_token', {
      refresh_token: refreshToken,
    });
    return status === 200 ? (body.refresh_token as string) : `${status} ${body.error_code}`;
  };
  const first = (await desktop.call('POST', '/auth/v1/token?grant_type=password', mara)).body.refresh_token;
  // Two refreshes race with the same token and must not split the session into two chains.
  const [second, raced] = await Promise.all([refresh(first), refresh(first)]);
  expect(raced).toBe(second);
  const third = await refresh(second);
  // The chain is now first, second, third. The second token is directly before the newest and
  // still leads to the third, while the first is two steps behind and is refused.
  expect(await refresh(second)).toBe(third);
  expect(await refresh(first)).toBe('400 refresh_token_already_used');
  expect(await refresh(`${third}x`)).toBe('400 refresh_token_not_found');
  // The third token is the newest of its chain, so its refusal comes from the ended session and
  // not from its age.
  await control.change({ change: 'end_sessions', email: mara.email });
  expect(await refresh(third)).toBe('400 session_not_found');
});

test('an expired access token says so, and the publishable key alone reads nothing', async () => {
  const desktop = await Desktop.signedIn(backend, 'elif');
  // One hour ahead, which takes the access token past its expiry.
  await control.change({ change: 'shift_clock', milliseconds: 3_600_000 });
  const expired = await desktop.call('GET', '/rest/v1/profiles?select=user_id');
  const user = await desktop.call('GET', '/auth/v1/user');
  // Set back before the expectations, so that a failing one does not leave the shared clock an
  // hour ahead for later tests.
  await control.change({ change: 'shift_clock', milliseconds: -3_600_000 });
  // The two services report expiry differently: the tables with 401 and a "code", the account
  // endpoint with 403 and an "error_code".
  expect([expired.status, expired.body.error_code, expired.body.code]).toEqual([401, undefined, 'PGRST303']);
  expect([user.status, user.body.error_code]).toEqual([403, 'bad_jwt']);
  const anonymous = await new Desktop(backend).call('GET', '/rest/v1/profiles?select=user_id');
  expect([anonymous.status, anonymous.body.code]).toEqual([401, 'PGRST302']);
});

test('the desktop signs somebody up, and the mailed link brings a code that only it can redeem', async () => {
  const desktop = new Desktop(backend);
  const verifier = randomBytes(32).toString('hex');
  const state = randomBytes(32).toString('hex');
  const account = { email: 'ines@new.example', password: 'long enough' };
  // State and desktop scheme travel in the query of the page, and the link that opens the desktop
  // must bring the same state back.
  const page = `${backend.webOrigin}/auth/verified?${new URLSearchParams({ state, desktop: 'ostrel' }).toString()}`;
  const signUp = (redirect: string) =>
    desktop.call('POST', `/auth/v1/signup?redirect_to=${encodeURIComponent(redirect)}`, {
      ...account,
      data: { display_name: 'Ines' },
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 's256',
    });
  // Refused before an account exists: the next call still gets the one identity of a new account.
  expect((await signUp('https://elsewhere.example/')).status).toBe(400);
  expect((await signUp(page)).body.identities).toHaveLength(1);
  const early = await desktop.call('POST', '/auth/v1/token?grant_type=password', account);
  expect(early.body.error_code).toBe('email_not_confirmed');

  const visitor = new PageVisitor();
  await visitor.open(backend.webOrigin);
  await visitor.follow('Open the link');
  const link = new URL(visitor.returnLink);
  expect(`${link.protocol}//${link.host}${link.pathname}`).toBe('ostrel://auth/email-verified');
  expect(link.searchParams.get('state')).toBe(state);
  const redeem = (codeVerifier: string) =>
    desktop.call('POST', '/auth/v1/token?grant_type=pkce', {
      auth_code: link.searchParams.get('code'),
      code_verifier: codeVerifier,
    });
  // As long as the real verifier, whose 32 bytes make 64 hex digits, so only its content is wrong.
  // The next line shows that a failed try does not use up the code.
  expect((await redeem('0'.repeat(64))).body.error_code).toBe('bad_code_verifier');
  expect((await redeem(verifier)).body.user.email).toBe(account.email);
  // Signing up again is no error, but the empty list tells that no account was made.
  expect((await signUp(page)).body.identities).toEqual([]);
});

test('a sign-up that is sent twice at once makes one account, and both answers say so', async () => {
  const account = { email: 'twice@new.example', password: 'long enough', data: { display_name: 'Ines' } };
  const signUp = () => new Desktop(backend).call('POST', '/auth/v1/signup', account);
  const [first, second] = await Promise.all([signUp(), signUp()]);
  // Equal bodies mean that both answers describe the same account.
  expect([first.status, second.body]).toEqual([200, first.body]);
});

test('a forgotten password is replaced through the mailed link, once', async () => {
  const desktop = new Desktop(backend);
  const page = encodeURIComponent(`${backend.webOrigin}/auth/callback`);
  await desktop.call('POST', `/auth/v1/recover?redirect_to=${page}`, { email: 'tomas@northfold.example' });
  const visitor = new PageVisitor();
  await visitor.open(backend.webOrigin);
  await visitor.follow('Open the link');
  await visitor.submit({ password: 'a new password' });
  expect(visitor.text).toContain('Password saved');
  const signIn = (password: string | null) =>
    desktop.call('POST', '/auth/v1/token?grant_type=password', {
      email: 'tomas@northfold.example',
      password,
    });
  expect((await signIn('a new password')).status).toBe(200);
  expect((await signIn(backend.password)).body.error_code).toBe('invalid_credentials');
  // The mail still shows the link after its use, so the second visit tests the link and not its
  // absence.
  await visitor.open(backend.webOrigin);
  await visitor.follow('Open the link');
  expect(visitor.text).toContain('This link does not work');
});

test('somebody invited sets up an account from the desktop with a mailed code', async () => {
  const desktop = new Desktop(backend);
  // On the shared backend Noor already has an account from an earlier test, and "begin" would ask
  // for a password instead of sending a code.
  const fresh = await startBackend({ password: 'coffee and quiet' });
  const onboard = async (input: object) =>
    (await new Desktop(fresh).call('POST', '/functions/v1/invitation-onboarding', input)).body;
  const email = 'noor@northfold.example';
  try {
    expect(await onboard({ action: 'begin', email: 'nobody@northfold.example' })).toEqual({
      ok: true,
      step: 'missing',
    });
    expect(await onboard({ action: 'begin', email: mara.email })).toEqual({ ok: true, step: 'password' });
    expect(await onboard({ action: 'begin', email })).toMatchObject({
      ok: true,
      step: 'code',
      delivery: 'sent',
    });
    expect(await onboard({ action: 'begin', email })).toMatchObject({ ok: false, error: 'rate_limited' });
    const code = /(\d{6}) is your/.exec(await (await fetch(fresh.webOrigin)).text())?.[1] ?? '';
    // A wrong guess leaves the mailed code valid, as the next call shows.
    expect(await onboard({ action: 'verify', email, code: '000000' })).toMatchObject({
      error: 'invalid_code',
    });
    expect(await onboard({ action: 'verify', email, code })).toEqual({
      ok: true,
      step: 'verified',
      displayName: 'Noor Haddad',
    });
    const account = { email, password: 'Long enough 1' };
    const complete = { action: 'complete', code, displayName: 'Noor', ...account };
    expect(await onboard(complete)).toEqual({ ok: true, step: 'complete' });
    // The same request again fails because completing the account has used up the code.
    expect(await onboard(complete)).toMatchObject({ error: 'invalid_code' });
    const signedIn = await new Desktop(fresh).call('POST', '/auth/v1/token?grant_type=password', account);
    const noor = new Desktop(fresh, signedIn.body.access_token);
    const [invitation] = await noor.rpc('list_my_organization_invitations');
    expect(invitation.organizationName).toBe('Northfold Coffee');
    // The id of the listed invitation serves as its token.
    const member = await noor.rpc('accept_organization_invite', { invite_token: invitation.id });
    expect(member.organization_id).toBe(await noor.organizationId());
  } finally {
    // Closed even when an expectation fails, since afterAll only closes the shared backend.
    await fresh.close();
  }
  expect((await desktop.call('POST', '/functions/v1/unknown', {})).status).toBe(503);
});
