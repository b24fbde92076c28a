// npm run trials [-- FOLDER …]: the long trials (kills, faults, soaks) in full, with all other tests.
import process from 'node:process';
import { CommandError, runCommand } from '../command.ts';
import { namesWithoutTests, runTests } from '../vitest.ts';

await runCommand(async (folders) => {
  const [unknown] = namesWithoutTests(folders);
  if (unknown !== undefined) throw new CommandError(`No test has "${unknown}" in its path.`);
  const { passed, failed } = await runTests(folders, { OSTREL_TRIALS: 'full' });
  process.stdout.write(`\n${passed} passed, ${failed} failed\n`);
  return failed > 0 ? 1 : 0;
});
