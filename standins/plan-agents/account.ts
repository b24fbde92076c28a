import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as sleep } from 'node:timers/promises';

const SIGN_IN_FAILURES: Readonly<Record<string, string>> = {
  fail: 'The sign-in was refused.',
  network: 'getaddrinfo ENOTFOUND',
  'port-busy': 'Address already in use',
};

export function exitWith(message: string, code = 1): never {
  process.stderr.write(`${message}\n`);
  process.exit(code);
}

/** An agent's configuration folder. It is signed in while "signed-in.json" lies there. */
export class Account {
  readonly folder: string;
  readonly #file: string;

  constructor(variable: string) {
    // A real agent would fall back on the member's personal sign-in.
    this.folder = process.env[variable] ?? exitWith(`${variable} is not set.`, 2);
    this.#file = path.join(this.folder, 'signed-in.json');
  }

  get isSignedIn(): boolean {
    return existsSync(this.#file);
  }

  signOut(): void {
    rmSync(this.#file, { force: true });
  }

  /** A file "sign-in-mode" that says "now", "never", "fail", "network" or "port-busy" replaces the member's part. */
  async signIn(member: () => Promise<unknown>): Promise<void> {
    const control = path.join(this.folder, 'sign-in-mode');
    const mode = existsSync(control) ? readFileSync(control, 'utf8').trim() : '';
    const failure = SIGN_IN_FAILURES[mode];
    if (failure) exitWith(failure);
    if (mode === 'never') await sleep(2 ** 31 - 1);
    if (mode !== 'now') await member();
    writeFileSync(this.#file, '{}', { mode: 0o600 });
  }
}
