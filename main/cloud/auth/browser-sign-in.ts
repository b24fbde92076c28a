/*
 * Signs a member in with an OAuth authorization code and a proof key, and later refreshes the
 * session. requestSession makes the verifier and the state, shows the authorization address and
 * waits on a promise; handleCallback gets the returned link from outside and settles that promise
 * once the code is exchanged. The two meet in #pending, which holds one request at a time, so a
 * link counts only while requestSession waits. Refreshing uses the same token endpoint and the
 * same reply checks, but touches no pending state. User lookups and sign-out go to the auth port
 * from the options.
 */
import { z } from 'zod';
import {
  parseRuntimeDesktopAuthCallback,
  RUNTIME_DESKTOP_AUTH_CALLBACK_URL,
  RUNTIME_DESKTOP_AUTH_SCOPE,
  RuntimeDesktopAuthStateSchema,
  type RuntimeDesktopAuthCallback,
} from '../../contracts/links/sign-in-callback.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { createSecret } from '../../support/bearer.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { deadlineSignal, type DeadlineSignal } from '../../support/deadline.ts';
import { secretsMatch } from '../../support/digest.ts';
import { discardBody, type HttpFetch } from '../../support/response-body.ts';
import { CloudSupabaseError, isSignInRefusalCode, parseRetryAfter } from '../errors.ts';
import { parseBoundedObject, parseErrorPayload } from '../http/bounded-body.ts';
import { decodeJwtPayload } from '../http/credential.ts';
import { failedBeforeSubmission } from '../http/submission.ts';
import {
  sessionExpiry,
  type AuthPort,
  type AuthUser,
  type CloudAuthSession,
  type InteractiveSignInPort,
} from './cloud-session.ts';
import { codeChallenge } from './proof-key.ts';

/**
 * Ten minutes for the whole sign-in: the visit to the browser, the code exchange and the user
 * lookup all run under one signal.
 */
const AUTHORIZATION_LIFETIME_MILLISECONDS = 600_000;
const MAX_AUTH_RESPONSE_BYTES = 65_536;
const MAX_TOKEN_CHARACTERS = 65_536;
/**
 * Seven days. A reply that claims a longer lifetime is refused as a whole, not shortened.
 */
const MAX_LIFETIME_SECONDS = 604_800;

type BrowserSignInProblem =
  | 'request_in_progress'
  | 'callback_invalid'
  | 'authorization_denied'
  | 'token_exchange_failed';

/**
 * The message is the same for each problem, so callers have to tell them apart by the code; an
 * underlying error, where there was one, is in the cause.
 */
export class BrowserAuthorizedDesktopSignInError extends Error {
  override readonly name = 'BrowserAuthorizedDesktopSignInError';
  readonly code: BrowserSignInProblem;

  constructor(code: BrowserSignInProblem, cause?: unknown) {
    super('Browser-authorized desktop sign-in could not be completed.', { cause });
    this.code = code;
  }
}

export interface BrowserSignInPresentation {
  openAuthorizationUrl(url: string): Promise<void>;
  /** Offers the link to be copied; false when the member cancels. */
  presentFallbackLink(url: string): Promise<boolean>;
}

interface BrowserSignInOptions {
  readonly auth: Pick<AuthPort, 'getUser' | 'signOut'>;
  readonly clientId: string;
  readonly presentation: BrowserSignInPresentation;
  readonly publishableKey: string;
  readonly supabaseUrl: string;
  readonly callbackUrl?: string | undefined;
  readonly clock?: Clock | undefined;
  readonly createSecret?: (() => string) | undefined;
  readonly createTimeoutSignal?: DeadlineSignal | undefined;
  readonly fetch?: HttpFetch | undefined;
}

interface SignInResult {
  readonly organizationId: string;
  readonly session: CloudAuthSession;
}

interface PendingRequest {
  readonly verifier: string;
  readonly state: string;
  readonly signal: AbortSignal;
  /**
   * Settled by whichever comes first: the exchange, a denial, the abort signal, a cancelled
   * fallback or a failure to present. A promise keeps its first result, so whatever comes later
   * has no effect.
   */
  readonly outcome: PromiseWithResolvers<SignInResult | null>;
  callbackConsumed: boolean;
}

const tokenText = z.string().min(1).max(MAX_TOKEN_CHARACTERS);
/**
 * Fields not named here are dropped. The token type may come in any letter case, because #session
 * writes "bearer" itself. The refresh token is optional since a refresh can do without a new one;
 * #exchangeCode insists on it separately.
 */
const TokenReplySchema = z.object({
  access_token: tokenText,
  refresh_token: tokenText.optional(),
  token_type: z.string().regex(/^bearer$/i),
  expires_at: z.int().positive().optional(),
  expires_in: z.int().positive().max(MAX_LIFETIME_SECONDS).optional(),
});
type TokenReply = z.infer<typeof TokenReplySchema>;

/**
 * Signs a member in through the system browser: an authorization code with a proof key, handed back by a link.
 * It is also the token authority of the sessions that it made.
 */
export class BrowserAuthorizedDesktopSignIn implements AuthPort, InteractiveSignInPort {
  readonly #options: BrowserSignInOptions;
  readonly #callbackUrl: string;
  readonly #clock: Clock;
  readonly #createSecret: () => string;
  readonly #createTimeoutSignal: DeadlineSignal;
  readonly #fetch: HttpFetch;
  readonly #origin: string;
  #pending: PendingRequest | null = null;

  constructor(options: BrowserSignInOptions) {
    if (!isUuid(options.clientId)) throw new TypeError('Desktop OAuth client ID is invalid.');
    this.#options = options;
    this.#callbackUrl = options.callbackUrl ?? RUNTIME_DESKTOP_AUTH_CALLBACK_URL;
    this.#clock = options.clock ?? systemClock;
    this.#createSecret = options.createSecret ?? createSecret;
    this.#createTimeoutSignal = options.createTimeoutSignal ?? deadlineSignal;
    this.#fetch = options.fetch ?? fetch;
    this.#origin = new URL(options.supabaseUrl).origin;
  }

  async requestSession(signal?: AbortSignal): Promise<SignInResult | null> {
    if (this.#pending) throw new BrowserAuthorizedDesktopSignInError('request_in_progress');
    const request: PendingRequest = {
      verifier: this.#newSecret(),
      state: this.#newSecret(),
      signal: this.#createTimeoutSignal(AUTHORIZATION_LIFETIME_MILLISECONDS, signal ? [signal] : []),
      outcome: Promise.withResolvers(),
      callbackConsumed: false,
    };
    // A signal that is already aborted fires no event, so the listener below would not end the
    // wait. Throwing here also comes before #pending is set, and so leaves nothing behind that
    // would block the next request.
    request.signal.throwIfAborted();
    const fail = () => request.outcome.reject(request.signal.reason);
    request.signal.addEventListener('abort', fail, { once: true });
    this.#pending = request;
    try {
      // Opening may take as long as it likes; the callback, the deadline or the member can end the wait before.
      this.#present(request).catch(request.outcome.reject);
      // The await holds back the finally block until the outcome is settled. A bare return would
      // clear #pending at once, and the callback would then find no request.
      return await request.outcome.promise;
    } finally {
      request.signal.removeEventListener('abort', fail);
      if (this.#pending === request) this.#pending = null;
    }
  }

  /** Takes a link that the system handed over. It throws only when the link cannot belong to the waiting request. */
  async handleCallback(url: string): Promise<void> {
    const callback = this.#parseCallback(url);
    const request = this.#pending;
    // A link with another state throws without touching the request, which goes on waiting for the
    // right one. The flag turns away a second copy of the right link while the first is still
    // being exchanged; it is set before any await, so two copies cannot both send the code.
    if (!request || request.callbackConsumed || !secretsMatch(callback.state, request.state)) {
      throw new BrowserAuthorizedDesktopSignInError('callback_invalid');
    }
    request.callbackConsumed = true;
    if (callback.outcome === 'error') {
      request.outcome.reject(new BrowserAuthorizedDesktopSignInError('authorization_denied'));
      return;
    }
    try {
      const session = await this.#exchangeCode(callback.code, request);
      request.outcome.resolve(Object.freeze({ organizationId: callback.organizationId, session }));
    } catch (error) {
      request.outcome.reject(
        error instanceof BrowserAuthorizedDesktopSignInError
          ? error
          : new BrowserAuthorizedDesktopSignInError('token_exchange_failed', error),
      );
    }
  }

  /**
   * A token of the wrong form counts as an ended session, without a request. A failure before
   * sending becomes "unavailable" with requestNotSent, so the caller knows that the old token was
   * not used; after any other failure it may have been, hence the different error.
   */
  async refreshSession(refreshToken: string, signal?: AbortSignal): Promise<CloudAuthSession> {
    if (!tokenText.safeParse(refreshToken).success) throw endedSession();
    const form = {
      client_id: this.#options.clientId,
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
    };
    const response = await this.#requestToken(form, signal).catch((cause: unknown) => {
      throw failedBeforeSubmission(cause)
        ? new CloudSupabaseError('unavailable', 'The session could not be refreshed.', {
            cause,
            requestNotSent: true,
          })
        : new BrowserAuthorizedDesktopSignInError('token_exchange_failed', cause);
    });
    if (!response.ok) throw await refusedRefresh(response, this.#clock);
    const reply = await readTokenReply(response);
    // The old token is spent by now: a lookup that failed here would lose the new pair, so the token names its user.
    const user = claimedUser(reply.access_token) ?? (await this.getUser(reply.access_token, signal));
    return this.#session(reply, reply.refresh_token ?? refreshToken, user);
  }

  getUser(accessToken: string, signal?: AbortSignal): Promise<AuthUser> {
    return this.#options.auth.getUser(accessToken, signal);
  }

  signOut(accessToken: string, signal?: AbortSignal): Promise<void> {
    return this.#options.auth.signOut(accessToken, signal);
  }

  /**
   * Serves both the verifier and the state. 43 characters is the shortest code verifier that the
   * proof key standard, RFC 7636, allows; a shorter secret from the injected source throws before
   * a request is pending.
   */
  #newSecret(): string {
    return RuntimeDesktopAuthStateSchema.min(43).parse(this.#createSecret());
  }

  async #present(request: PendingRequest): Promise<void> {
    const { presentation } = this.#options;
    const url = this.#authorizationUrl(request);
    try {
      await presentation.openAuthorizationUrl(url);
    } catch {
      // Only a cancel ends the wait here, with null. If the member took the link, the request
      // stays open for its callback; if offering the link fails, the rejection reaches the outcome
      // through the catch in requestSession.
      if (!(await presentation.presentFallbackLink(url))) request.outcome.resolve(null);
    }
  }

  #authorizationUrl({ verifier, state }: PendingRequest): string {
    const query = new URLSearchParams({
      client_id: this.#options.clientId,
      code_challenge: codeChallenge(verifier),
      code_challenge_method: 'S256',
      redirect_uri: this.#callbackUrl,
      response_type: 'code',
      scope: RUNTIME_DESKTOP_AUTH_SCOPE,
      state,
    });
    return `${this.#origin}/auth/v1/oauth/authorize?${query.toString()}`;
  }

  #parseCallback(url: string): RuntimeDesktopAuthCallback {
    try {
      return parseRuntimeDesktopAuthCallback(url, this.#callbackUrl);
    } catch (error) {
      throw new BrowserAuthorizedDesktopSignInError('callback_invalid', error);
    }
  }

  /**
   * The redirect address has to equal the one sent by #authorizationUrl, and the verifier has to
   * be the one behind its challenge, or the server refuses the code. The request's own signal is
   * passed on, so the exchange gets what is left of the ten minutes.
   */
  async #exchangeCode(code: string, { verifier, signal }: PendingRequest): Promise<CloudAuthSession> {
    const form = {
      client_id: this.#options.clientId,
      code,
      code_verifier: verifier,
      grant_type: 'authorization_code',
      redirect_uri: this.#callbackUrl,
    };
    const response = await this.#requestToken(form, signal);
    if (!response.ok) {
      discardBody(response);
      throw new BrowserAuthorizedDesktopSignInError('token_exchange_failed');
    }
    const reply = await readTokenReply(response);
    // A new session has no older refresh token to fall back on, as refreshSession does, so a reply
    // without one fails.
    if (reply.refresh_token === undefined)
      throw new BrowserAuthorizedDesktopSignInError('token_exchange_failed');
    return this.#session(reply, reply.refresh_token, await this.getUser(reply.access_token, signal));
  }

  #requestToken(form: Record<string, string>, signal: AbortSignal | undefined): Promise<Response> {
    return this.#fetch(`${this.#origin}/auth/v1/oauth/token`, {
      method: 'POST',
      headers: {
        Accept: 'application/json',
        apikey: this.#options.publishableKey,
        'Content-Type': 'application/x-www-form-urlencoded',
      },
      body: new URLSearchParams(form).toString(),
      // The form holds the verifier or the refresh token; no other host may get it.
      redirect: 'error',
      ...(signal ? { signal } : {}),
    });
  }

  /**
   * The expiry is in whole seconds and prefers expires_in: with the clock at 1,000,000
   * milliseconds and a lifetime of 3600, it is 1000 + 3600 = 4600.
   */
  #session(reply: TokenReply, refreshToken: string, user: AuthUser): CloudAuthSession {
    return Object.freeze({
      accessToken: reply.access_token,
      expiresAt: sessionExpiry(reply, this.#clock),
      refreshToken,
      tokenType: 'bearer',
      user,
    });
  }
}

function endedSession(providerCode = 'invalid_grant'): CloudSupabaseError {
  return new CloudSupabaseError('unauthenticated', 'The desktop session is invalid.', { providerCode });
}

/**
 * The session counts as ended only if a known refusal code and one of the three statuses come
 * together; error_code is looked at before error. A 403 without such a code therefore gives
 * token_exchange_failed, and a 429 gives rate_limited with the wait that the server asked for.
 */
async function refusedRefresh(response: Response, clock: Clock): Promise<Error> {
  const { status, headers } = response;
  const { error_code: code, error } = await parseErrorPayload(response);
  // A firewall's page comes with the same statuses, and says nothing of the session.
  const refusal = [code, error].find(isSignInRefusalCode);
  if (refusal !== undefined && [400, 401, 403].includes(status)) return endedSession(refusal);
  if (status !== 429) return new BrowserAuthorizedDesktopSignInError('token_exchange_failed');
  return new CloudSupabaseError('rate_limited', 'The session could not be refreshed yet.', {
    status,
    retryAfterMilliseconds: parseRetryAfter(headers.get('retry-after'), clock),
  });
}

async function readTokenReply(response: Response): Promise<TokenReply> {
  const declared = response.headers.get('content-length');
  try {
    // A declared length of 65536 passes, while 65537 or a value that is not all digits is refused
    // before the body is read. Without the header, the limit given to parseBoundedObject has to
    // do. The RangeError reaches the caller as the cause of token_exchange_failed.
    if (declared !== null && !(/^\d+$/.test(declared) && Number(declared) <= MAX_AUTH_RESPONSE_BYTES)) {
      discardBody(response);
      throw new RangeError('The token reply exceeds its bound.');
    }
    return TokenReplySchema.parse(
      await parseBoundedObject(response, MAX_AUTH_RESPONSE_BYTES, 'The token reply is malformed.'),
    );
  } catch (error) {
    throw new BrowserAuthorizedDesktopSignInError('token_exchange_failed', error);
  }
}

/**
 * Null when the payload cannot be decoded or its subject is no UUID; refreshSession then asks
 * getUser instead. A missing e-mail address alone does not lead to that lookup.
 */
function claimedUser(accessToken: string): AuthUser | null {
  const { sub, email } = decodeJwtPayload(accessToken) ?? {};
  return isUuid(sub) ? { id: sub, email: typeof email === 'string' ? email : null } : null;
}
