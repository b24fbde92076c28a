import { randomInt } from 'node:crypto';
import { secretsMatch } from '../../../main/support/digest.ts';
import type { Clock } from '../clock.ts';
import { normalEmail } from './accounts.ts';
import type { Mailbox } from './mailbox.ts';

const LIFETIME = 10 * 60 * 1000;
const SPACING = 60 * 1000;
const MAX_TRIES = 5;

interface SentCode {
  readonly code: string;
  readonly expiresAt: number;
  readonly resendAt: number;
  tries: number;
}

/** Short codes that prove an address. They live in memory; a new one replaces the last. */
export class EmailCodes {
  readonly #clock: Clock;
  readonly #mailbox: Mailbox;
  readonly #sent = new Map<string, SentCode>();

  constructor(clock: Clock, mailbox: Mailbox) {
    this.#clock = clock;
    this.#mailbox = mailbox;
  }

  /** The code last sent to an address while it is good. */
  current(email: string): SentCode | undefined {
    const sent = this.#sent.get(normalEmail(email));
    return sent && sent.expiresAt > this.#clock.now() && sent.tries < MAX_TRIES ? sent : undefined;
  }

  send(email: string): SentCode {
    const now = this.#clock.now();
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    const sent = { code, expiresAt: now + LIFETIME, resendAt: now + SPACING, tries: 0 };
    this.#sent.set(normalEmail(email), sent);
    this.#mailbox.send(normalEmail(email), `${code} is your Ostrel code`, 'Enter it where you signed up.');
    return sent;
  }

  /** Counts wrong codes; a right one stays good until it is used up. */
  matches(email: string, code: string): boolean {
    const sent = this.current(email);
    if (!sent) return false;
    if (secretsMatch(code.trim(), sent.code)) return true;
    sent.tries += 1;
    return false;
  }

  useUp(email: string): void {
    this.#sent.delete(normalEmail(email));
  }
}
