/*
 * Starts a child Node.js process that sets the limit and then runs `cat`, so the limits read are
 * those of a grandchild, with soft and hard value both 1.
 */
import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';

test('no program that is started from here may write its memory to a file', () => {
  const program = `
    import { spawnSync } from 'node:child_process';
    import { forbidMemoryDumps } from ${JSON.stringify(new URL('memory-dumps.ts', import.meta.url).href)};
    forbidMemoryDumps();
    process.stdout.write(spawnSync('cat', ['/proc/self/limits']).stdout);`;
  const { stdout } = spawnSync(process.execPath, ['--input-type=module', '-e', program], {
    encoding: 'utf8',
  });
  expect(stdout).toMatch(/^Max core file size +1 +1 /m);
});
