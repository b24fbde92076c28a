/*
 * Runs `writeMarker` in a child process whose file size limit is zero, so the new file can be
 * created but its text cannot be written. The shell sets the limit and `exec` passes it on to
 * Node, which leaves the test's own process unlimited.
 */
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import process from 'node:process';
import { expect, test } from 'vitest';
import { ACME, MARA, TestDevice } from '../../harness-state/testing/device.ts';

const PROGRAM = `
  import { writeMarker } from '${import.meta.resolve('./marker-file.ts')}';
  import { createWorkspaceMarker } from '${import.meta.resolve('./marker.ts')}';
  const marker = createWorkspaceMarker('${ACME}', 'workspace_of_the_team', '${MARA}');
  await writeMarker(process.argv[1], marker, 'create', 'darwin').catch((error) => console.log(error.code));
`;

test('a marker that meets a full disk leaves no part of itself', () => {
  const device = new TestDevice();
  device.write('team/plan.md');
  const node = [process.execPath, '--input-type=module', '--eval', PROGRAM, device.path('team')];
  const { stdout, stderr } = spawnSync('sh', ['-c', 'ulimit -f 0; exec "$@"', 'sh', ...node], {
    encoding: 'utf8',
  });
  // The child's error output serves as the failure message.
  expect(stdout.trim(), stderr).toBe('EFBIG');
  expect(readdirSync(device.path('team'))).toEqual(['plan.md']);
});
