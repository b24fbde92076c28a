/*
 * Turns sign-in, sign-up, token refresh and account requests into calls on the cloud transport and
 * their replies into sessions and users. Each method builds an AuthRequest. Where the answer
 * matters, it goes through a zod schema before it is mapped to the app's own field names; where
 * only success matters, the reply is ignored. Transport errors pass through unchanged except in
 * refreshSession, which recognizes an ended session. The object holds no session, so callers pass
 * in the token that a call needs.
 */
import { z } from 'zod';
import { EmailSchema } from '../../contracts/values/email.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { CloudSupabaseError } from '../errors.ts';
import type { AuthRequest, CloudTransport } from '../transport.ts';
import { sessionExpiry, type AuthPort, type AuthUser, type CloudAuthSession } from './cloud-session.ts';

/**
 * The address may be missing or null, which mapUser turns into null. The identities matter only to
 * signUp.
 */
const UserReplySchema = z.object({
  id: UuidSchema,
  identities: z.array(z.unknown()).optional(),
  email: EmailSchema.nullish(),
});

/**
 * Both expiry fields are optional here; sessionExpiry works out the time from the reply and the
 * clock.
 */
const TokenReplySchema = z.object({
  access_token: z.string().min(1),
  expires_at: z.int().positive().optional(),
  expires_in: z.int().positive().optional(),
  refresh_token: z.string().min(1),
  token_type: z.literal('bearer'),
  user: UserReplySchema,
});

/**
 * The two forms can't be confused: a token reply has its user's id one level down, while a user
 * reply needs it at the top.
 */
const SignUpReplySchema = z.union([TokenReplySchema, UserReplySchema]);

type UserReply = z.infer<typeof UserReplySchema>;
type TokenReply = z.infer<typeof TokenReplySchema>;

// With these a refused refresh means that the session has ended, not that the request was wrong.
const ENDED_SESSION_CODES: readonly unknown[] = [
  'refresh_token_not_found',
  'refresh_token_already_used',
  'session_not_found',
  'session_expired',
];

export interface SignUpInput {
  readonly email: string;
  readonly password: string;
  readonly displayName: string;
  readonly redirectTo: string;
  readonly codeChallenge?: string | undefined;
}

/** The backend's authentication service. Nothing here keeps or records a password, a token or an address. */
export class AuthRepository implements AuthPort {
  readonly refreshTokenRecovery = 'supabase-parent';
  readonly #transport: CloudTransport;
  readonly #clock: Clock;

  constructor(transport: CloudTransport, clock: Clock = systemClock) {
    this.#transport = transport;
    this.#clock = clock;
  }

  signInWithPassword(email: string, password: string, signal?: AbortSignal): Promise<CloudAuthSession> {
    return this.#session({ operation: 'sign_in', body: { email, password }, signal });
  }

  /** Without a session the account waits for the confirmation of its address. */
  async signUp(
    input: SignUpInput,
    signal?: AbortSignal,
  ): Promise<{ readonly session: CloudAuthSession | null; readonly user: AuthUser }> {
    const { email, password, displayName, redirectTo, codeChallenge } = input;
    // The spread adds nothing when there is no code challenge, so the fields are then absent and
    // not undefined.
    const body = { ...challenge(codeChallenge), data: { display_name: displayName }, email, password };
    const reply = await this.#reply(SignUpReplySchema, { operation: 'sign_up', body, redirectTo, signal });
    // zod drops unknown keys, so this field exists only if the whole token form was valid.
    if ('access_token' in reply) {
      const session = this.#mapSession(reply);
      return { session, user: session.user };
    }
    // Supabase answers a sign-up for an address already registered with a user without identities
    // instead of an error. Only an empty list counts; a reply that leaves the list out is taken as
    // a new account.
    if (reply.identities?.length === 0) {
      throw new CloudSupabaseError('conflict', 'Sign in or reset your password to continue.', {
        providerCode: 'user_already_exists',
      });
    }
    return { session: null, user: mapUser(reply) };
  }

  exchangeSignupCode(code: string, verifier: string, signal?: AbortSignal): Promise<CloudAuthSession> {
    // The verifier must belong to the code challenge that was sent with the sign-up or the
    // verification email.
    return this.#session({ operation: 'pkce', body: { auth_code: code, code_verifier: verifier }, signal });
  }

  async sendVerificationEmail(
    email: string,
    redirectTo: string,
    codeChallenge?: string,
    signal?: AbortSignal,
  ): Promise<void> {
    const body = { email, type: 'signup', ...challenge(codeChallenge) };
    await this.#transport.auth({ operation: 'verification_email', body, redirectTo, signal });
  }

  async refreshSession(refreshToken: string, signal?: AbortSignal): Promise<CloudAuthSession> {
    try {
      return await this.#session({ operation: 'refresh', body: { refresh_token: refreshToken }, signal });
    } catch (cause) {
      // Both the status and the code must match. Other failures, such as a lost connection, are
      // thrown on unchanged, so that callers don't take them for the end of the session.
      if (
        cause instanceof CloudSupabaseError &&
        cause.status === 400 &&
        ENDED_SESSION_CODES.includes(cause.providerCode)
      ) {
        const { status, providerCode } = cause;
        const message = 'Your session has expired. Sign in again.';
        // The status and the provider's code are kept, so callers can still tell which of the
        // codes it was.
        throw new CloudSupabaseError('unauthenticated', message, { cause, status, providerCode });
      }
      throw cause;
    }
  }

  async sendRecoveryEmail(email: string, redirectTo: string, signal?: AbortSignal): Promise<void> {
    await this.#transport.auth({ operation: 'recover', body: { email }, redirectTo, signal });
  }

  async verifyEmailToken(tokenHash: string, type: string, signal?: AbortSignal): Promise<CloudAuthSession> {
    // Accepts 32 to 128 hexadecimal digits; a damaged link is refused here without a request.
    if (!/^[0-9a-fA-F]{32,128}$/.test(tokenHash)) {
      throw new CloudSupabaseError('invalid_argument', 'The email link is invalid.');
    }
    return this.#session({ operation: 'verify_otp', body: { token_hash: tokenHash, type }, signal });
  }

  async updatePassword(accessToken: string, password: string, signal?: AbortSignal): Promise<AuthUser> {
    const request: AuthRequest = { operation: 'update_user', body: { password }, accessToken, signal };
    // The reply is the bare user and not a session, so the caller goes on with the tokens it has.
    return mapUser(await this.#reply(UserReplySchema, request));
  }

  async getUser(accessToken: string, signal?: AbortSignal): Promise<AuthUser> {
    return mapUser(await this.#reply(UserReplySchema, { operation: 'user', accessToken, signal }));
  }

  async signOut(accessToken: string, signal?: AbortSignal): Promise<void> {
    await this.#transport.auth({ operation: 'sign_out', accessToken, signal });
  }

  /**
   * For the operations that must end in a session: a reply without tokens fails the schema and
   * becomes an error, never an empty session.
   */
  async #session(request: AuthRequest): Promise<CloudAuthSession> {
    return this.#mapSession(await this.#reply(TokenReplySchema, request));
  }

  /**
   * An error of the transport rejects before the parsing. Only an answer that arrived in the wrong
   * form becomes "unavailable".
   */
  async #reply<Reply>(schema: z.ZodType<Reply>, request: AuthRequest): Promise<Reply> {
    const parsed = schema.safeParse(await this.#transport.auth(request));
    if (parsed.success) return parsed.data;
    throw new CloudSupabaseError('unavailable', 'Supabase Auth returned an invalid response.', {
      cause: parsed.error,
    });
  }

  #mapSession(reply: TokenReply): CloudAuthSession {
    return {
      accessToken: reply.access_token,
      expiresAt: sessionExpiry(reply, this.#clock),
      refreshToken: reply.refresh_token,
      tokenType: reply.token_type,
      user: mapUser(reply.user),
    };
  }
}

function mapUser({ id, email }: UserReply): AuthUser {
  // Takes over these two fields only, so the identities do not leave this class.
  return { id, email: email ?? null };
}

function challenge(codeChallenge: string | undefined) {
  // Method and challenge go together or not at all. With s256 the service compares the challenge
  // with the SHA-256 of the verifier that exchangeSignupCode sends later.
  return codeChallenge === undefined ? {} : { code_challenge: codeChallenge, code_challenge_method: 's256' };
}
