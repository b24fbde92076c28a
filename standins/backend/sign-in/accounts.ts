/*
 * Keeps accounts in the database and checks passwords against them. Addresses are trimmed and
 * lower-cased on writing as well as on lookup, so one typed with capitals finds the same row.
 * Hashing is slow and asynchronous while storing is synchronous, and the two are separate methods
 * so that a caller can look at the account again in between.
 */
import { randomBytes, randomUUID, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import { type Clock, timestamp } from '../clock.ts';
import { refuseSignIn } from '../http/errors.ts';
import type { Database } from '../store/database.ts';

const derive = promisify<string, Buffer, number, Buffer>(scrypt);

export interface Account {
  readonly id: string;
  readonly email: string;
  readonly confirmed_at: string | null;
}

const COLUMNS = 'id, email, confirmed_at';
const MIN_PASSWORD_LENGTH = 8;
const MAX_PASSWORD_LENGTH = 1024;

export const normalEmail = (email: string): string => email.trim().toLowerCase();

export function assertEmail(email: string): void {
  if (email.length > 320 || !/^[^\s@]+@[^\s@]+\.[^\s@.]+$/.test(email)) {
    throw refuseSignIn(400, 'email_address_invalid', 'Enter a complete e-mail address.');
  }
}

/**
 * Gives `salt:hash` in hex, 32 and 64 digits long; `authenticate` splits it at the colon and
 * derives again with the same salt and length.
 */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16);
  return `${salt.toString('hex')}:${(await derive(password, salt, 32)).toString('hex')}`;
}

/** Who can sign in. Passwords are kept as salted scrypt hashes. */
export class Accounts {
  readonly #database: Database;
  readonly #clock: Clock;

  constructor(database: Database, clock: Clock) {
    this.#database = database;
    this.#clock = clock;
  }

  byId(id: string): Account | undefined {
    return this.#database.get<Account>(`SELECT ${COLUMNS} FROM accounts WHERE id = :id`, { id });
  }

  byEmail(email: string): Account | undefined {
    return this.#database.get<Account>(`SELECT ${COLUMNS} FROM accounts WHERE email = :email`, {
      email: normalEmail(email),
    });
  }

  /** Adds an account; without `confirmed` its address must be confirmed before the first sign-in. */
  add(email: string, passwordHash: string, confirmed = false): Account {
    const now = timestamp(this.#clock.now());
    const id = randomUUID();
    this.#database.run('INSERT INTO accounts VALUES (:id, :email, :password, :confirmed, :now)', {
      id,
      email: normalEmail(email),
      password: passwordHash,
      confirmed: confirmed ? now : null,
      now,
    });
    return { id, email: normalEmail(email), confirmed_at: confirmed ? now : null };
  }

  confirm(id: string): void {
    // A repeated confirmation keeps the first time, since `coalesce` takes the new one just where
    // the column is null.
    this.#database.run('UPDATE accounts SET confirmed_at = coalesce(confirmed_at, :now) WHERE id = :id', {
      id,
      now: timestamp(this.#clock.now()),
    });
  }

  async setPassword(id: string, password: string): Promise<void> {
    this.setPasswordHash(id, await this.hashAccepted(password));
  }

  /**
   * Stores the hash as given, so the length rule holds only when it comes from `hashAccepted`.
   */
  setPasswordHash(id: string, hash: string): void {
    this.#database.run('UPDATE accounts SET password = :hash WHERE id = :id', { id, hash });
  }

  async hashAccepted(password: string): Promise<string> {
    if (password.length < MIN_PASSWORD_LENGTH || password.length > MAX_PASSWORD_LENGTH) {
      throw refuseSignIn(
        422,
        'weak_password',
        `Choose a password of at least ${MIN_PASSWORD_LENGTH} characters.`,
      );
    }
    return hashPassword(password);
  }

  /** The account behind a right pair of e-mail and password. */
  async authenticate(email: string, password: string): Promise<Account> {
    const found = this.#database.get<Account & { password: string }>(
      `SELECT ${COLUMNS}, password FROM accounts WHERE email = :email`,
      { email: normalEmail(email) },
    );
    // An unknown address takes as long as a wrong password.
    const [salt = '', hash = ''] = (found?.password ?? `${'0'.repeat(32)}:${'0'.repeat(64)}`).split(':');
    // Bounds the work for huge input. The cut leaves 1025 characters, one more than `hashAccepted`
    // allows, so a cut password cannot pass for an accepted one.
    const given = await derive(password.slice(0, MAX_PASSWORD_LENGTH + 1), Buffer.from(salt, 'hex'), 32);
    // `timingSafeEqual` throws on unequal lengths, so the stored hash has to decode to 32 bytes
    // like the derived one. `!found` comes last to let the comparison run for unknown addresses
    // too.
    if (!timingSafeEqual(given, Buffer.from(hash, 'hex')) || !found) {
      throw refuseSignIn(400, 'invalid_credentials', 'The e-mail or the password is not right.');
    }
    // Checked after the password, so this refusal reaches just those who know it.
    if (found.confirmed_at === null) {
      throw refuseSignIn(400, 'email_not_confirmed', 'Confirm your e-mail address first.');
    }
    // Copied field by field to keep the password hash out of the result.
    return { id: found.id, email: found.email, confirmed_at: found.confirmed_at };
  }
}
