// Faults that a prompt orders with "/agent NAME".
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as sleep } from 'node:timers/promises';
import { exitWith, type Account } from './account.ts';
import { VendorFailure } from './vendor.ts';

const FOREVER_MS = 2 ** 31 - 1;
const GARBAGE = [
  'not json',
  '[]',
  'null',
  '{"id":4711,"result":1}',
  '{"method":"item/started","params":7}',
  '{"a',
];

/** What an agent tells its client besides an answer. */
export interface Notices {
  limit(reached: boolean): void;
  retry(): void;
}

export async function misbehave(
  prompt: string,
  account: Account,
  notices: Notices,
  signal: AbortSignal,
): Promise<void> {
  if (!account.isSignedIn) throw new VendorFailure('signed-out', 'Not logged in.');
  const order = /\/agent ([a-z-]+)/.exec(prompt)?.[1] ?? '';
  switch (order) {
    case 'near-limit':
      return notices.limit(false);
    case 'retry':
      return notices.retry();
    case 'limit':
      throw new VendorFailure(order, 'The plan is used up.');
    case 'signed-out':
      account.signOut();
      throw new VendorFailure(order, 'The sign-in has expired.');
    case 'overloaded':
    case 'context-full':
    case 'no-model':
      throw new VendorFailure(order, 'The request was refused.');
    case 'stall':
      startHelper(account);
      return sleep(FOREVER_MS, undefined, { signal });
    case 'freeze':
      // Deaf to every request and to all signals but the kill.
      process.on('SIGTERM', () => undefined);
      startHelper(account);
      return void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
    case 'crash':
      startHelper(account);
      return exitWith('Fatal: the agent crashed by order.', 101);
    case 'babble':
      startHelper(account);
      return babble();
  }
}

/** Leaves a child that outlives the agent unless its whole group is ended. "processes.json" names both. */
function startHelper({ folder }: Account): void {
  const { pid } = spawn('sleep', ['3600'], { stdio: 'ignore' });
  writeFileSync(path.join(folder, 'processes.json'), JSON.stringify([process.pid, pid]));
}

/** Lines that mean nothing, then one that never ends. */
async function babble(): Promise<never> {
  process.stdout.write(`${GARBAGE.join('\n')}\n`);
  const noise = 'x'.repeat(1 << 20);
  for (;;) if (!process.stdout.write(noise)) await once(process.stdout, 'drain');
}
