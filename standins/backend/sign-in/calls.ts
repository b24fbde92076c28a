/*
 * Answers the sign-in calls through one table that maps method and path to a handler. JSON bodies
 * pass a schema in `BODIES` before a handler uses them, and refusals are thrown for the caller to
 * turn into replies. Signing up, resending and recovering mail a link without starting a session;
 * a right password, a followed link or a redeemed code starts one. The browser pages share
 * `registerAccount`, so both ways of signing up treat taken and unconfirmed addresses alike.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { type Call, type Reply, bearerOf, emptyReply, formBody, jsonBody, jsonReply } from '../http/calls.ts';
import { refuseSignIn } from '../http/errors.ts';
import type { RowStore } from '../store/rows.ts';
import { type Account, type Accounts, assertEmail } from './accounts.ts';
import type { AuthorizationCodes } from './authorizations.ts';
import type { EmailLinks } from './email-links.ts';
import type { Sessions } from './sessions.ts';

export interface SignInServices {
  readonly accounts: Accounts;
  readonly sessions: Sessions;
  readonly links: EmailLinks;
  readonly codes: AuthorizationCodes;
  readonly store: RowStore;
  readonly clientId: string;
  /** The only pages that mailed links may lead to. */
  readonly webOrigin: () => string;
}

/**
 * Looser than the rules for passwords, so one of 5 characters passes here and gets the more
 * telling `weak_password` refusal from `hashAccepted`.
 */
const text = z.string().min(1).max(4096);
const linkKind = z.enum(['signup', 'recovery']);
/**
 * Spread into the bodies of calls that mail a sign-up link. The method is written `s256` here,
 * while `readAuthorizationRequest` expects `S256`.
 */
const challenge = { code_challenge: text.optional(), code_challenge_method: z.literal('s256').optional() };
const BODIES = {
  password: z.object({ email: text, password: text }),
  refresh: z.object({ refresh_token: text }),
  pkce: z.object({ auth_code: text, code_verifier: text }),
  signup: z.object({
    email: text,
    password: text,
    data: z.object({ display_name: z.string().trim().min(1).max(120) }),
    ...challenge,
  }),
  resend: z.object({ email: text, type: z.literal('signup'), ...challenge }),
  recover: z.object({ email: text }),
  verify: z.object({ token_hash: text, type: linkKind }),
  password_change: z.object({ password: text }),
};

/**
 * Returns the parsed data instead of the raw body, so `display_name` arrives trimmed and unknown
 * keys are gone. The cast is there because TypeScript does not tie the schema picked by `name` to
 * its own output type.
 */
function bodyOf<Name extends keyof typeof BODIES>(name: Name, call: Call): z.output<(typeof BODIES)[Name]> {
  const result = BODIES[name].safeParse(jsonBody(call));
  if (!result.success) throw refuseSignIn(400, 'validation_failed', 'The request is incomplete.');
  return result.data as z.output<(typeof BODIES)[Name]>;
}

const userReply = (account: Account) => ({ id: account.id, email: account.email });

/** Adds an account whose address is still to be confirmed, or renews one that never was. Null when it is taken. */
export async function registerAccount(
  { accounts, store }: Pick<SignInServices, 'accounts' | 'store'>,
  { email, password, displayName }: { email: string; password: string; displayName: string },
): Promise<Account | null> {
  // Trimmed for the check alone; `byEmail` and `add` normalize the address themselves.
  assertEmail(email.trim());
  const hash = await accounts.hashAccepted(password);
  // Asked after the slow part, in which the same form may have arrived once more.
  const known = accounts.byEmail(email);
  if (known && known.confirmed_at !== null) return null;
  // Nothing is awaited between the lookup and this insert, so a second call in this process cannot
  // add the same address in the meantime.
  const account = known ?? accounts.add(email, hash);
  // Until the address is confirmed, the latest form decides the password. The account keeps its
  // id, so links mailed earlier still find it.
  if (known) accounts.setPasswordHash(known.id, hash);
  store.save('profiles', { user_id: account.id, display_name: displayName });
  return account;
}

/**
 * Falls back to the callback page when no address is given. Whole origins are compared, not
 * beginnings of text: with `site.example` as the host, `site.example.test` is refused. A relative
 * path such as `/welcome` does not parse, gives null and is refused as well.
 */
function redirectPage(services: SignInServices, call: Call): URL {
  const page = URL.parse(call.query.get('redirect_to') ?? `${services.webOrigin()}/auth/callback`);
  if (page?.origin !== services.webOrigin()) {
    throw refuseSignIn(400, 'validation_failed', 'The redirect address is not allowed.');
  }
  return page;
}

async function signUp(services: SignInServices, call: Call): Promise<Reply> {
  const { email, password, data, code_challenge: codeChallenge } = bodyOf('signup', call);
  // Comes before the registration, so a refused redirect address leaves no account behind.
  const page = redirectPage(services, call);
  const account = await registerAccount(services, { email, password, displayName: data.display_name });
  // A taken address looks like a new one, but for the missing identity.
  if (!account) return jsonReply({ id: randomUUID(), email, identities: [] });
  services.links.send(account, 'signup', page, codeChallenge ?? null);
  return jsonReply({ ...userReply(account), identities: [{ provider: 'email' }] });
}

function resend(services: SignInServices, call: Call): Reply {
  const { email, code_challenge: codeChallenge } = bodyOf('resend', call);
  const page = redirectPage(services, call);
  const account = services.accounts.byEmail(email);
  // An unknown address gives `undefined` here, which is not `null`, so mail goes out just for
  // accounts that still wait for confirmation. The reply is the same in each case.
  if (account?.confirmed_at === null) services.links.send(account, 'signup', page, codeChallenge ?? null);
  return jsonReply({});
}

function recover(services: SignInServices, call: Call): Reply {
  const page = redirectPage(services, call);
  const account = services.accounts.byEmail(bodyOf('recover', call).email);
  // Sent without a challenge, so following the link yields no code for a waiting desktop. The
  // reply does not tell whether the account exists.
  if (account) services.links.send(account, 'recovery', page);
  return jsonReply({});
}

/**
 * Sessions started or refreshed here are given no client id, unlike those of `exchange`.
 */
async function token({ accounts, sessions, links }: SignInServices, call: Call): Promise<Reply> {
  switch (call.query.get('grant_type')) {
    case 'password': {
      const { email, password } = bodyOf('password', call);
      return jsonReply(sessions.start(await accounts.authenticate(email, password)));
    }
    case 'refresh_token':
      return jsonReply(sessions.refresh(bodyOf('refresh', call).refresh_token));
    case 'pkce': {
      const { auth_code: code, code_verifier: verifier } = bodyOf('pkce', call);
      return jsonReply(sessions.start(links.redeem(code, verifier)));
    }
    default:
      throw refuseSignIn(400, 'validation_failed', 'The grant type is not known.');
  }
}

/** The token endpoint of the browser sign-in. */
function exchange({ codes, sessions, clientId }: SignInServices, call: Call): Reply {
  const form = formBody(call);
  // The value sent is lower-cased before the comparison, so the configured `clientId` must itself
  // be in lower case to match.
  if (form.get('client_id')?.toLowerCase() !== clientId) {
    throw refuseSignIn(401, 'invalid_client', 'The client is not known.');
  }
  switch (form.get('grant_type')) {
    case 'authorization_code':
      return jsonReply(sessions.start(codes.redeem(form), clientId));
    case 'refresh_token':
      return jsonReply(sessions.refresh(form.get('refresh_token') ?? '', clientId));
    default:
      throw refuseSignIn(400, 'unsupported_grant_type', 'The grant type is not known.');
  }
}

/**
 * Tells two cases apart: no bearer token is a 401, while `verify` is handed the 403 meant for a
 * token that is malformed or expired.
 */
function signedIn({ sessions }: SignInServices, call: Call) {
  const bearer = bearerOf(call);
  if (bearer === undefined) throw refuseSignIn(401, 'no_authorization', 'This needs a signed-in member.');
  return sessions.verify(
    bearer,
    refuseSignIn(403, 'bad_jwt', 'invalid JWT: the token is malformed or expired'),
  );
}

/**
 * Keys are the method, a space and the path below `/auth/v1`.
 */
const CALLS: Readonly<Record<string, (services: SignInServices, call: Call) => Reply | Promise<Reply>>> = {
  'POST /token': token,
  'POST /oauth/token': exchange,
  'POST /signup': signUp,
  'POST /resend': resend,
  'POST /recover': recover,
  'POST /verify': ({ links, sessions }, call) => {
    const { token_hash: hash, type } = bodyOf('verify', call);
    // The code that `follow` may return is left aside, because the session starts in this same
    // reply.
    return jsonReply(sessions.start(links.follow(hash, type).account));
  },
  'GET /user': (services, call) => jsonReply(userReply(signedIn(services, call).account)),
  'PUT /user': async (services, call) => {
    const { account } = signedIn(services, call);
    // The old password is not asked for, so a member who came in by a recovery link can choose a
    // new one.
    await services.accounts.setPassword(account.id, bodyOf('password_change', call).password);
    return jsonReply(userReply(account));
  },
  'POST /logout': (services, call) => {
    services.sessions.end(signedIn(services, call).sessionId);
    return emptyReply;
  },
};

/** The JSON calls below /auth/v1. */
export function answerSignInCall(services: SignInServices, call: Call): Reply | Promise<Reply> {
  // The prefix is cut off by its length and not compared, so callers must pass paths below
  // `/auth/v1`: a POST to `/auth/v1/token` becomes `POST /token`.
  const answer = CALLS[`${call.method} ${call.path.slice('/auth/v1'.length)}`];
  if (!answer) throw refuseSignIn(404, 'not_found', 'There is no such call.');
  return answer(services, call);
}
