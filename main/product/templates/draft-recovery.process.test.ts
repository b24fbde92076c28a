/*
 * Kills a process in the middle of its edits and checks that a desktop opened on the same folder
 * finds the last of them and can save it. The child reports each edit as a number on its standard
 * output, which is how the test knows when to kill it and what to expect afterwards. The folder is
 * all that passes from the child to the desktop.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { startBackend } from '../../../standins/backend/main.ts';
import { signedInDesktop } from '../testing/desktop.ts';

const MEMBER = fileURLToPath(new URL('../testing/editing-member.ts', import.meta.url));

test('what was edited offline survives the end of the process, and is saved once the network is back', async () => {
  const backend = await startBackend();
  const folder = await mkdtemp(path.join(tmpdir(), 'recovery-'));
  const title = 'Seasonal blend';
  const { origin, publishableKey, members, password } = backend;
  const address = JSON.stringify({ origin, publishableKey, members, password });
  const editing = spawn(process.execPath, [MEMBER, folder, title, address], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Listens before the output is read: the exit may come while the loop still runs, and a listener
  // added after it would wait forever.
  const ended = once(editing, 'exit');
  let edits = 0;
  for await (const line of createInterface(editing.stdout)) {
    edits = Number(line);
    // SIGKILL cannot be caught, so the child gets no chance to write anything on its way out.
    // Lines already in the pipe are still read, so the count may pass 25.
    if (edits === 25) editing.kill('SIGKILL');
  }
  await ended;
  expect(edits).toBeGreaterThanOrEqual(25);

  const mara = await signedInDesktop(backend, folder, 'mara');
  const { items } = (await mara.ask('library.list', { page: { cursor: null, limit: 50 } })).value;
  const { id: branchId } = items.find((item: { title: string }) => item.title === title);
  const expectedScope = `${members[0]?.id}:${mara.organizationId}`;
  const { value } = await mara.ask('library.workflowTemplate.localLoad', { branchId, expectedScope });
  // The last edit may have been written without time to say so.
  expect([`Edit ${edits}`, `Edit ${edits + 1}`]).toContain(value.draft.description);
  const saved = await mara.ask('library.workflowTemplate.save', { draft: value.draft }, crypto.randomUUID());
  // Compared with the draft that was read back, since either of two edit numbers may be the last.
  expect(saved).toMatchObject({ ok: true, value: { description: value.draft.description } });
  await mara.close();
  await backend.close();
  await rm(folder, { recursive: true });
});
