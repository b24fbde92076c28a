/*
 * Issues random tokens for mailed links and keeps their digests in `email_links`. `send` stores
 * and mails a token; `follow` deletes it, confirms the address and, where a challenge was stored,
 * leaves a second row for a fresh code. `redeem` then trades that code and the matching verifier
 * for the account. Rows are written, found and deleted through three private methods that hash the
 * token alike, so a change to the digest must cover all three.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { secretsMatch, sha256 } from '../../../main/support/digest.ts';
import type { Clock } from '../clock.ts';
import { refuseSignIn } from '../http/errors.ts';
import type { Database } from '../store/database.ts';
import type { Account, Accounts } from './accounts.ts';
import type { Mailbox } from './mailbox.ts';

const LINK_LIFETIME = 60 * 60 * 1000;

type LinkKind = 'signup' | 'recovery';

interface StoredLink {
  readonly account_id: string;
  /**
   * `code` marks rows made by `follow`. `redeem` takes no other kind, and `follow` and `peek` take
   * just the mailed kinds, so neither sort of token works in place of the other.
   */
  readonly kind: LinkKind | 'code';
  readonly challenge: string | null;
  readonly expires_at: number;
}

/**
 * The 32 bytes of the digest become 43 characters without padding, the length that
 * `readAuthorizationRequest` demands of a challenge.
 */
export const challengeOf = (verifier: string): string =>
  createHash('sha256').update(verifier).digest('base64url');

const TEXTS = {
  signup: ['Confirm your e-mail address', 'Welcome to Ostrel. Confirm that this address is yours.'],
  recovery: ['Choose a new password', 'Somebody asked for a new password for your Ostrel account.'],
} as const;

/** The links in the mails that confirm an address or reset a password. Each works once, for an hour. */
export class EmailLinks {
  readonly #database: Database;
  readonly #clock: Clock;
  readonly #accounts: Accounts;
  readonly #mailbox: Mailbox;

  constructor(database: Database, clock: Clock, accounts: Accounts, mailbox: Mailbox) {
    this.#database = database;
    this.#clock = clock;
    this.#accounts = accounts;
    this.#mailbox = mailbox;
  }

  /** Mails a link to `page`; with a challenge its code can be redeemed only by whoever knows the verifier. */
  send(account: Account, kind: LinkKind, page: URL, challenge: string | null = null): void {
    const token = randomBytes(32).toString('hex');
    this.#keep(token, { account_id: account.id, kind, challenge });
    // Works on a copy, so the caller's `page` stays unchanged. `set` replaces a parameter of the
    // same name and keeps the others.
    const link = new URL(page);
    link.searchParams.set('token_hash', token);
    link.searchParams.set('type', kind);
    const [subject, body] = TEXTS[kind];
    this.#mailbox.send(account.email, subject, body, link.href);
  }

  /** The account a link was mailed to, without using the link up. */
  peek(token: string, kind: LinkKind): Account | null {
    const link = this.#find(token);
    return link?.kind === kind ? (this.#accounts.byId(link.account_id) ?? null) : null;
  }

  /** Follows a link: the address is proven, and a waiting desktop gets a code. */
  follow(token: string, kind: LinkKind): { readonly account: Account; readonly code: string | null } {
    const link = this.#find(token);
    const account = link && this.#accounts.byId(link.account_id);
    // Unknown, expired, of another kind or without an account: one refusal covers them. It comes
    // before `#forget`, so asking with the wrong kind does not use the link up.
    if (link?.kind !== kind || !account) {
      throw refuseSignIn(403, 'otp_expired', 'This link has been used or has expired.');
    }
    this.#forget(token);
    // `account` was read before this update, so on a first confirmation the returned object still
    // has null in `confirmed_at`.
    this.#accounts.confirm(account.id);
    if (link.challenge === null) return { account, code: null };
    const code = randomUUID();
    // The challenge has to move to the new row, since the link's own row is gone by now. The code
    // gets a full lifetime of its own.
    this.#keep(code, { account_id: account.id, kind: 'code', challenge: link.challenge });
    return { account, code };
  }

  redeem(code: string, verifier: string): Account {
    const flow = this.#find(code);
    const account = flow && this.#accounts.byId(flow.account_id);
    if (flow?.kind !== 'code' || !account) {
      throw refuseSignIn(404, 'flow_state_not_found', 'This sign-up is not known any more.');
    }
    // Runs before `#forget`, so a wrong verifier leaves the code good for another try, unlike in
    // `AuthorizationCodes`. `follow` makes codes just where there is a challenge; the fallback
    // satisfies the type.
    if (!secretsMatch(challengeOf(verifier), flow.challenge ?? '')) {
      throw refuseSignIn(400, 'bad_code_verifier', 'The code belongs to another sign-up.');
    }
    this.#forget(code);
    return account;
  }

  #keep(token: string, link: Omit<StoredLink, 'expires_at'>): void {
    this.#database.run(
      'INSERT INTO email_links VALUES (:digest, :account_id, :kind, :challenge, :expiresAt)',
      {
        ...link,
        digest: sha256(token),
        expiresAt: this.#clock.now() + LINK_LIFETIME,
      },
    );
  }

  /**
   * Passes over expired rows without deleting them. A row counts as expired from the exact moment
   * in `expires_at`.
   */
  #find(token: string): StoredLink | undefined {
    return this.#database.get<StoredLink>(
      'SELECT * FROM email_links WHERE digest = :digest AND expires_at > :now',
      { digest: sha256(token), now: this.#clock.now() },
    );
  }

  #forget(token: string): void {
    this.#database.run('DELETE FROM email_links WHERE digest = :digest', { digest: sha256(token) });
  }
}
