import { randomBytes } from 'node:crypto';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import type { Clock } from '../../support/clock.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { secretsMatch } from '../../support/digest.ts';
import { CloudSupabaseError } from '../errors.ts';
import type { AuthRepository } from './auth-repository.ts';
import type { CloudAuthSession } from './cloud-session.ts';
import { codeChallenge } from './proof-key.ts';

const ATTEMPT_LIFETIME_MS = 3_600_000;
export const RESEND_SPACING_MS = 60_000;
const CALL_DEADLINE_MS = 15_000;
const MAX_CALLBACK_LENGTH = 2048;

interface SignupVerificationOptions {
  readonly auth: Pick<AuthRepository, 'sendVerificationEmail' | 'exchangeSignupCode'>;
  /** The web page that the e-mail leads to. */
  readonly callbackUrl: string;
  /** The link by which that page comes back to this desktop. */
  readonly nativeCallbackUrl: string;
  readonly now?: Clock | undefined;
}

interface SignupAttempt {
  readonly email: string;
  readonly verifier: string;
  readonly state: string;
  /** Milliseconds since the epoch; 0 once the attempt is spent. */
  readonly expiresAt: number;
  /** When the e-mail last went out; 0 before the first. */
  readonly sentAt: number;
}

interface SignupParameters {
  readonly redirectTo: string;
  readonly codeChallenge: string;
}

type PasswordSignIn = (email: string, password: string, signal?: AbortSignal) => Promise<CloudAuthSession>;

/** Ties the confirmation of a new account's address to this desktop. All of it stays in memory and ends with the process. */
export class SignupVerification {
  readonly #options: SignupVerificationOptions;
  readonly #now: Clock;
  #attempt: SignupAttempt | null = null;
  #password: string | null = null;
  #retryUrl: string | null = null;
  #exchange: Promise<CloudAuthSession> | null = null;

  constructor(options: SignupVerificationOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  /** Starts an attempt, or goes on with the live one of the same address. */
  prepare(email: string, password?: string): SignupParameters {
    const address = email.trim().toLowerCase();
    const current = this.#attempt;
    if (current?.email === address && this.#isLive(current)) {
      if (password !== undefined) this.#password = password;
      return this.parameters(current);
    }
    this.#password = password ?? null;
    this.#retryUrl = null;
    this.#attempt = {
      email: address,
      verifier: randomBytes(32).toString('hex'),
      state: randomBytes(32).toString('hex'),
      expiresAt: this.#now() + ATTEMPT_LIFETIME_MS,
      sentAt: 0,
    };
    return this.parameters(this.#attempt);
  }

  parameters({ state, verifier }: SignupAttempt): SignupParameters {
    const url = new URL(this.#options.callbackUrl);
    url.searchParams.set('state', state);
    url.searchParams.set('desktop', new URL(this.#options.nativeCallbackUrl).protocol.slice(0, -1));
    return { redirectTo: url.href, codeChallenge: codeChallenge(verifier) };
  }

  /** The verification e-mail has just gone out. */
  sent(): void {
    if (this.#attempt) this.#attempt = { ...this.#attempt, sentAt: this.#now() };
  }

  async resend(): Promise<'sent' | 'rate_limited'> {
    const current = this.#attempt;
    if (!current) throw new Error('No pending signup');
    if (current.sentAt !== 0 && this.#now() - current.sentAt < RESEND_SPACING_MS) return 'rate_limited';
    const { redirectTo, codeChallenge: challenge } = this.#isLive(current)
      ? this.parameters(current)
      : this.prepare(current.email);
    try {
      const signal = deadlineSignal(CALL_DEADLINE_MS);
      await this.#options.auth.sendVerificationEmail(current.email, redirectTo, challenge, signal);
    } catch (error) {
      if (!(error instanceof CloudSupabaseError) || error.code !== 'rate_limited') throw error;
      this.sent();
      return 'rate_limited';
    }
    this.sent();
    return 'sent';
  }

  /** Completes the attempt with the link from the e-mail. A link is exchanged once at a time. */
  async complete(link: string): Promise<CloudAuthSession> {
    const query = parseSignupCallback(link, this.#options.nativeCallbackUrl).searchParams;
    const attempt = this.#attempt;
    if (!attempt || !this.#isLive(attempt) || !secretsMatch(query.get('state') ?? '', attempt.state)) {
      throw new Error('Verification session expired. Sign in to continue.');
    }
    if (this.#exchange) return this.#exchange;
    this.#retryUrl = link;
    this.#exchange = this.#redeem(query.get('code') ?? '', attempt).finally(() => {
      this.#exchange = null;
    });
    return this.#exchange;
  }

  /** Tries the remembered password: null while the address is unconfirmed, or when there is nothing to try. */
  async check(signIn: PasswordSignIn): Promise<CloudAuthSession | null> {
    const attempt = this.pending();
    if (!attempt || !this.#isLive(attempt) || this.#password === null) return null;
    try {
      const session = await signIn(attempt.email, this.#password, deadlineSignal(CALL_DEADLINE_MS));
      this.#assertCurrent(attempt);
      this.#password = null;
      return ownSession(session, attempt);
    } catch (error) {
      if (error instanceof CloudSupabaseError && error.providerCode === 'email_not_confirmed') return null;
      throw error;
    }
  }

  /** The attempt, also an expired or spent one, so that the member can be told. */
  pending(): SignupAttempt | null {
    if (this.#attempt && !this.#isLive(this.#attempt)) this.#password = null;
    return this.#attempt;
  }

  /** A link whose exchange failed for the moment. */
  get retryUrl(): string | null {
    return this.#attempt && this.#isLive(this.#attempt) ? this.#retryUrl : null;
  }

  clear(): void {
    this.#attempt = null;
    this.#password = null;
    this.#retryUrl = null;
  }

  async #redeem(code: string, attempt: SignupAttempt): Promise<CloudAuthSession> {
    try {
      const signal = deadlineSignal(CALL_DEADLINE_MS);
      const session = await this.#options.auth.exchangeSignupCode(code, attempt.verifier, signal);
      this.#assertCurrent(attempt);
      this.#spend(attempt);
      return ownSession(session, attempt);
    } catch (error) {
      if (!mayPass(error)) this.#spend(attempt);
      throw error;
    }
  }

  #spend(attempt: SignupAttempt): void {
    if (!this.#isCurrent(attempt)) return;
    this.#attempt = { ...attempt, expiresAt: 0 };
    this.#password = null;
    this.#retryUrl = null;
  }

  // A sending in between makes a new record of the same attempt; the state tells attempts apart.
  #isCurrent(attempt: SignupAttempt): boolean {
    return this.#attempt?.state === attempt.state;
  }

  #assertCurrent(attempt: SignupAttempt): void {
    if (!this.#isCurrent(attempt)) throw new Error('Verification attempt changed');
  }

  #isLive(attempt: SignupAttempt): boolean {
    return attempt.expiresAt > this.#now();
  }
}

function ownSession(session: CloudAuthSession, attempt: SignupAttempt): CloudAuthSession {
  if (session.user.email?.toLowerCase() !== attempt.email) throw new Error('Signup identity mismatch');
  return session;
}

function mayPass(error: unknown): boolean {
  if (error instanceof CloudSupabaseError) return error.retryable;
  return error instanceof Error && (error.name === 'AbortError' || error.name === 'TimeoutError');
}

/** Checks the link from the verification page by its form, before anything is asked of the backend. */
export function parseSignupCallback(value: string, expectedUrl: string): URL {
  const url = value.length <= MAX_CALLBACK_LENGTH ? URL.parse(value) : null;
  const expected = new URL(expectedUrl);
  const query = url?.searchParams;
  if (
    !url ||
    !query ||
    url.protocol !== expected.protocol ||
    url.hostname !== expected.hostname ||
    url.pathname !== expected.pathname ||
    url.username ||
    url.password ||
    url.port ||
    url.hash ||
    query.size !== 2 ||
    !SHA256_HEX_PATTERN.test(query.get('state') ?? '') ||
    !isUuidShaped(query.get('code'))
  ) {
    throw new Error('Invalid verification callback');
  }
  return url;
}
