import { execFile } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { testFolder } from '../../support/testing/folder.ts';

// More than a pipe holds, so a server whose standard error nobody reads never gets to report its port.
const TALKATIVE_SERVER = `#!/bin/sh
yes 'Salaries!B2 = 98000' | head -c 1000000 >&2
echo '{"port": 4711}'
cat > /dev/null`;

const HOST = `
import { SharedExcelServers } from ${JSON.stringify(new URL('shared-servers.ts', import.meta.url))};
const lease = new SharedExcelServers().acquire(process.argv[1], 'generation');
console.log((await lease.address).url);
lease.release();`;

test("what the server writes to standard error neither reaches its host's output nor blocks it", async () => {
  const interpreter = path.join(testFolder(), 'python');
  writeFileSync(interpreter, TALKATIVE_SERVER, { mode: 0o700 });
  const words = ['--input-type=module', '--eval', HOST, interpreter];
  const { stdout, stderr } = await promisify(execFile)(process.execPath, words, { timeout: 50_000 });
  expect(stdout).toBe('http://127.0.0.1:4711/mcp\n');
  expect(stderr.includes('Salaries')).toBe(false);
});
