/*
 * Kills a child process in the middle of its work, again and again, and checks after each kill
 * that the skill folders recover. The child reports each round as a message, and the round it was
 * in becomes the first round of the next child. A last run without a kill completes the
 * interrupted round, after which the published skills are counted.
 */
import { fork } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import type { BusyTask } from './testing/busy-computer.ts';
import { openComputer, type Login } from './testing/computer.ts';
import { practiceOrganization } from './testing/organization.ts';

const KILLS = process.env['OSTREL_TRIALS'] === 'full' ? 60 : 3;
const northfold = practiceOrganization();

/** Returns the round that was under way at the end. */
async function run(task: BusyTask, killAfter?: (roundMs: number) => number): Promise<number> {
  const program = path.join(import.meta.dirname, 'testing/busy-computer.ts');
  // A forked child inherits the Node flags of its parent by default; the empty list keeps those of
  // the test runner out.
  const child = fork(program, [JSON.stringify(task)], { execArgv: [] });
  let round = task.firstRound;
  let startedAt = 0;
  child.on('message', (now: number) => {
    round = now;
    // The first round repeats what was cut off, and tells how long a round takes on this machine.
    if (now === task.firstRound) startedAt = performance.now();
    // The second message means that the first round is done, so the time since the first message
    // is the length of a round. `randomInt` needs a whole number above zero, hence the rounding
    // up; for 800 ms the delay is between 0 and 799.
    if (now === task.firstRound + 1 && killAfter) {
      setTimeout(() => child.kill('SIGKILL'), killAfter(Math.ceil(performance.now() - startedAt)));
    }
  });
  // `close` gives exit code and signal, so a child that crashed or finished before the kill fails
  // the test.
  expect(await once(child, 'close')).toEqual(killAfter ? [null, 'SIGKILL'] : [0, null]);
  return round;
}

async function expectVerifiedLedger(login: Login): Promise<void> {
  const computer = await openComputer(login);
  const { directory } = await computer.acquire('ledger');
  const { packageManifest } = await computer.find('ledger');
  const listed = (packageManifest['files'] as { path: string }[]).map((file) => file.path);
  expect((await readdir(directory)).toSorted()).toEqual(listed);
  expect(await readFile(path.join(directory, 'SKILL.md'), 'utf8')).not.toContain('damage');
  // Nothing is left of repairs, older revisions or downloads.
  expect(await readdir(path.dirname(directory))).toEqual(['ledger']);
  // Two levels up is the branch folder, which may hold a single generation.
  expect(await readdir(path.join(directory, '../..'))).toHaveLength(1);
  // Three levels up is the root, where leftover downloads would start with a dot.
  expect((await readdir(path.join(directory, '../../..'))).filter((name) => name.startsWith('.'))).toEqual(
    [],
  );
}

test('after kills at random every skill is verified or fetched again, and nothing is published twice', async () => {
  const mara = await northfold.signIn('mara');
  const { login } = mara;
  const ledger = {
    name: 'ledger',
    description: 'Grows.',
    instructions: 'Count.',
    idempotencyKey: 'the-ledger',
  };
  await mara.service.createSkill(mara.scope, ledger);
  let round = 1;
  for (let kill = 0; kill < KILLS; kill += 1) {
    round = await run({ login, firstRound: round }, (roundMs) => randomInt(roundMs));
    await expectVerifiedLedger(login);
  }
  await run({ login, firstRound: round, lastRound: round });

  const made = (await mara.permitted()).map(({ slug }) => slug).filter((slug) => slug.startsWith('round-'));
  // Both sides are sorted as text, where `round-10` comes before `round-2`. A gap or a second copy
  // fails the comparison.
  expect(made.toSorted()).toEqual(
    Array.from({ length: round }, (_, index) => `round-${index + 1}`).toSorted(),
  );
  // Creating the skill made revision 1 and each round adds one, so after round 4 it is 5. A
  // repeated round must not add another.
  expect((await mara.find('ledger')).revision).toBe(1 + round);
}, 900_000);
