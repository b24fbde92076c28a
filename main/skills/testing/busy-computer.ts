// Publishes, edits, installs, damages and repairs skills until it is killed. Started again, it repeats the round it was in.
import { appendFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { openComputer, type Login } from './computer.ts';

/**
 * Arrives as JSON in the first argument. JSON has no Infinity, so leaving out lastRound is how to
 * ask for an endless run.
 */
export interface BusyTask {
  readonly login: Login;
  readonly firstRound: number;
  readonly lastRound?: number;
}

const { login, firstRound, lastRound = Infinity } = JSON.parse(process.argv[2] ?? '') as BusyTask;
const computer = await openComputer(login);
const { libraryBranchId: ledger } = await computer.find('ledger');

async function install(slug: string): Promise<string> {
  const lease = await computer.acquire(slug);
  // The lease is given back at once, as only the folder's path is wanted.
  lease.release();
  return lease.directory;
}

for (let round = firstRound; round <= lastRound; round += 1) {
  // Sent before the work begins, so that a parent process knows which round to start again with.
  process.send?.(round);
  const name = `round-${round}`;
  // Everything derives from the round, the idempotency key and the later callId included, so a
  // repeated round sends the same requests.
  const skill = {
    name,
    description: 'Made in a trial.',
    instructions: 'Count.',
    idempotencyKey: `trial-${name}`,
  };
  await computer.service.createSkill(login.scope, skill);
  const files = [{ path: `${name}.md`, before: null, after: { text: name } }];
  const result = await computer.call('ostrel_skills_update', { branch_id: ledger, files }, { callId: name });
  if (!result.ok) throw new Error(JSON.stringify(result));
  await install(name);
  // Changes the installed copy on disk, so the next install of the ledger meets a damaged folder.
  await appendFile(path.join(await install('ledger'), 'SKILL.md'), 'damage');
  await install('ledger');
}
// Reached only when lastRound is finite.
process.disconnect?.();
