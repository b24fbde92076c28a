/*
 * Starts, renews, checks and ends sessions, with one database row for each. start and refresh both
 * answer through #reply, which signs a short-lived access token and derives the refresh token from
 * the session id and its generation. verify reads the signed claims first and then the row, so an
 * ended session stops working before its access token runs out. Times in tokens are in seconds,
 * while the clock counts milliseconds.
 */
import { randomUUID } from 'node:crypto';
import { secretsMatch } from '../../../main/support/digest.ts';
import { type Clock, timestamp } from '../clock.ts';
import { refuse, refuseSignIn, type Refusal } from '../http/errors.ts';
import type { Database } from '../store/database.ts';
import type { Account, Accounts } from './accounts.ts';
import type { TokenSigner } from './tokens.ts';

interface Session {
  readonly id: string;
  readonly account_id: string;
  readonly client_id: string | null;
  /**
   * Number of the newest refresh token, starting at 1. It only grows.
   */
  readonly generation: number;
  readonly ended_at: string | null;
}

interface TokenReply {
  readonly access_token: string;
  readonly refresh_token: string;
  readonly token_type: 'bearer';
  /**
   * A length of time in seconds; expires_at is the moment itself, in seconds since the epoch.
   */
  readonly expires_in: number;
  readonly expires_at: number;
  readonly user: { readonly id: string; readonly email: string };
}

/**
 * Signed-in sessions. A refresh token names its session and its generation, so none is stored. The one before the live
 * one is still good and leads to the same successor: a reply that got lost, or two refreshes at once, end no session.
 */
export class Sessions {
  readonly #database: Database;
  readonly #clock: Clock;
  readonly #accounts: Accounts;
  readonly #signer: TokenSigner;
  #lifetime: number;

  constructor(
    database: Database,
    clock: Clock,
    accounts: Accounts,
    signer: TokenSigner,
    lifetimeSeconds: number,
  ) {
    this.#database = database;
    this.#clock = clock;
    this.#accounts = accounts;
    this.#signer = signer;
    this.#lifetime = lifetimeSeconds;
  }

  /**
   * Holds for tokens issued from now on. Those already given out carry their own expiry.
   */
  set lifetimeSeconds(seconds: number) {
    this.#lifetime = seconds;
  }

  /** `clientId` is null for a session begun with a password; only its own client may refresh the others. */
  start(account: Account, clientId: string | null = null): TokenReply {
    const id = randomUUID();
    // No columns are named, so the values must stay in the order of the table.
    this.#database.run('INSERT INTO sessions VALUES (:id, :account, :clientId, 1, :now, NULL)', {
      id,
      account: account.id,
      clientId,
      now: timestamp(this.#clock.now()),
    });
    return this.#reply(account, id, 1);
  }

  refresh(refreshToken: string, clientId: string | null = null): TokenReply {
    const [id = '', generation = ''] = refreshToken.split('.');
    const session = this.#find(id);
    // Builds the token again from its first two parts and compares the whole text, so a changed
    // id, generation or ending is refused.
    if (!session || !secretsMatch(refreshToken, this.#refreshToken(id, Number(generation)))) {
      throw refuseSignIn(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found');
    }
    const account = this.#accounts.byId(session.account_id);
    if (session.ended_at !== null || session.client_id !== clientId || !account) {
      throw refuseSignIn(400, 'session_not_found', 'The session has ended.');
    }
    // Say the row is at 1. Token 1 moves it to 2 and yields token 2; token 1 sent again finds 2,
    // changes nothing and yields token 2 once more. When the row is at 3, token 1 is refused.
    // Nothing is awaited between the read and the update, so no other call in this process comes
    // between them.
    const live = session.generation;
    if (Number(generation) === live) {
      this.#database.run('UPDATE sessions SET generation = generation + 1 WHERE id = :id', { id });
      return this.#reply(account, id, live + 1);
    }
    if (Number(generation) === live - 1) return this.#reply(account, id, live);
    throw refuseSignIn(400, 'refresh_token_already_used', 'Invalid Refresh Token: Already Used');
  }

  /** The account and session behind an access token, or a refusal; each service has its own words for a bad token. */
  verify(accessToken: string, badToken?: Refusal): { readonly account: Account; readonly sessionId: string } {
    const claims = this.#signer.claims(accessToken);
    if (claims?.['role'] === 'anon') throw refuse.anonymous();
    if (!claims || typeof claims['sub'] !== 'string') throw badToken ?? refuse.tokenInvalid();
    // The last moment is excluded: with exp 1000, a clock at 999999 passes and one at 1000000 is
    // refused.
    if (Number(claims['exp']) * 1000 <= this.#clock.now()) throw badToken ?? refuse.tokenExpired();
    const session = this.#find(String(claims['session_id']));
    const account = this.#accounts.byId(claims['sub']);
    if (!account || !session || session.ended_at !== null) {
      throw refuseSignIn(401, 'session_not_found', 'The session has ended.');
    }
    return { account, sessionId: session.id };
  }

  end(sessionId: string): void {
    this.#end('id = :value', sessionId);
  }

  endAll(accountId: string): void {
    this.#end('account_id = :value', accountId);
  }

  /** Makes every refresh token given out so far one that was used before. */
  spendRefreshTokens(accountId: string): void {
    // Adding 2 matters, since the token just before the live one is still accepted. From 3 the row
    // goes to 5, and token 3 is too old; after adding 1 it would still work. The session does not
    // end, so access tokens last until they expire.
    this.#database.run('UPDATE sessions SET generation = generation + 2 WHERE account_id = :accountId', {
      accountId,
    });
  }

  /**
   * The condition becomes part of the SQL, so it must be fixed text, with data passed as value.
   * Rows that have ended are skipped and keep their first end time.
   */
  #end(condition: string, value: string): void {
    this.#database.run(`UPDATE sessions SET ended_at = :now WHERE ended_at IS NULL AND ${condition}`, {
      value,
      now: timestamp(this.#clock.now()),
    });
  }

  #find(id: string): Session | undefined {
    return this.#database.get<Session>('SELECT * FROM sessions WHERE id = :id', { id });
  }

  #refreshToken(id: string, generation: number): string {
    // The same id and generation give the same token, which is what lets refresh check one without
    // having stored it. The word in front keeps this code distinct from others made with the same
    // signer.
    const content = `${id}.${generation}`;
    return `${content}.${this.#signer.mac(`refresh ${content}`)}`;
  }

  #reply(account: Account, id: string, generation: number): TokenReply {
    // Rounded down to whole seconds: at 5900 ms with a lifetime of 60, iat is 5 and exp is 65.
    const issuedAt = Math.floor(this.#clock.now() / 1000);
    const expiresAt = issuedAt + this.#lifetime;
    return {
      access_token: this.#signer.jwt({
        sub: account.id,
        email: account.email,
        role: 'authenticated',
        aud: 'authenticated',
        session_id: id,
        iat: issuedAt,
        exp: expiresAt,
        jti: randomUUID(),
      }),
      refresh_token: this.#refreshToken(id, generation),
      token_type: 'bearer',
      expires_in: this.#lifetime,
      expires_at: expiresAt,
      user: { id: account.id, email: account.email },
    };
  }
}
