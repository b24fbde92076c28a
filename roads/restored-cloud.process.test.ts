/*
 * Puts a cloud back to an earlier backup while two computers are signed in, and checks that both
 * drop what was lost and show what was written since. The backup is taken while an agent works on
 * a task, so the restored cloud again says in progress about a run that has long ended. Changes go
 * in by two ways: through the product calls of the two desktops, and straight to the backend
 * through bare members that stand for other people.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PLAIN_TASK } from '../main/product/testing/desktop.ts';
import { Desktop as BareDesktop } from '../standins/backend/testing/desktop.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

let mara: Desktop;
let tomas: Desktop;

beforeAll(async () => {
  mara = await Desktop.create();
  tomas = await Desktop.create(mara);
  await mara.startAs('mara');
  await tomas.startAs('tomas');
}, 240_000);
// The hook also runs when the start failed halfway, and then one or both may not be there.
afterAll(async () => {
  await tomas?.dispose();
  await mara?.dispose();
});

/**
 * Calls a product operation inside the page. The arguments travel as JSON in the script's own
 * text, and a missing command id is left out altogether. An answer that is not ok throws with its
 * whole content.
 */
async function ask({ page }: Desktop, operation: string, payload: object, commandId?: string): Promise<any> {
  const input = [payload, ...(commandId === undefined ? [] : [commandId])].map((part) =>
    JSON.stringify(part),
  );
  const answer: any = await page.evaluate(`ostrelDesktop.product['${operation}'](${input.join()})`);
  if (!answer.value?.ok) throw new Error(`${operation}: ${JSON.stringify(answer)}`);
  return answer.value.value;
}

const filters = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } };
const query = { status: 'assigned', search: '', cursor: null, limit: 50, filters };
const titles = async (desktop: Desktop) =>
  (await ask(desktop, 'tasks.list', { query })).items.map(({ title }: any) => title);

const LOST = ['Made after the backup', 'Made after the backup too'];
const NEW = ['Made after the restore', 'Made after the restore too', 'Made after the restore as well'];

test('after the cloud was restored and others wrote first, two signed-in computers show its state within a minute, and their agents start', async () => {
  const { organizationId } = mara.backend.members[0]!;
  const members = await Promise.all(
    ['mara', 'tomas'].map((person) => BareDesktop.signedIn(mara.backend, person)),
  );
  const [atBackend] = members;
  // Reads the row from the backend itself, so it shows the cloud's state whatever the desktops
  // believe.
  const counting = async () => {
    const query = { select: 'id,revision,status', title: 'eq.Count the bags' };
    return (await atBackend!.rows('tasks', query))[0];
  };
  // The model's answer is held back, which keeps the task in progress until the release below. The
  // backup must fall in between.
  await mara.control.answer({ when: 'Count the bags', steps: [{ hold: true }] });
  await atBackend!.newTask('Count the bags', { execution: 'agent', instructions: 'Count the bags.' });
  const { id: taskId, revision: expectedRevision } = await counting();
  await ask(mara, 'tasks.launchAgent', { taskId, expectedRevision });
  const isAsked = async () => JSON.stringify(await mara.control.modelRequests()).includes('Count the bags');
  await expect.poll(isAsked, { timeout: 30_000 }).toBe(true);

  await mara.control.change({ change: 'keep_backup' });
  await mara.control.change({ change: 'publish_policy', organizationId });
  await mara.control.release();
  await expect.poll(counting, { timeout: 30_000 }).not.toMatchObject({ status: 'in_progress' });
  for (const desktop of [mara, tomas]) {
    for (const title of LOST) {
      // A fresh id per command, so that two equal tasks are not taken for one command sent twice.
      await ask(desktop, 'tasks.execute', { command: { ...PLAIN_TASK, title } }, randomUUID());
    }
    await expect.poll(() => titles(desktop), { timeout: 20_000 }).toEqual(expect.arrayContaining(LOST));
  }
  await mara.control.change({ change: 'restore_backup' });
  // Shows that the restore took hold: the task had already left this state before.
  expect(await counting()).toMatchObject({ status: 'in_progress' });
  // More than was lost, so that the cloud stands further on than before.
  for (let round = 0; round < 10; round += 1) await atBackend!.newTask(`Round ${round}`);
  // Two members with three titles make six tasks, after the ten rounds, against the four that were
  // lost.
  for (const member of members) for (const title of NEW) await member.newTask(title);

  await Promise.all(
    [mara, tomas].map(async (desktop) => {
      const lists = expect.poll(() => titles(desktop), { timeout: 75_000 });
      // Both halves are needed: a list that merely adds the new titles to the old ones has not
      // noticed the restore.
      await lists.toSatisfy(
        (shown: string[]) =>
          NEW.every((title) => shown.includes(title)) && !LOST.some((title) => shown.includes(title)),
      );
    }),
  );
  // No agent runs for the restored row any more, so something has to end it, or the task would
  // stay in progress.
  await expect.poll(counting, { timeout: 60_000 }).not.toMatchObject({ status: 'in_progress' });
  for (const desktop of [mara, tomas]) {
    const chat = new ChatScreen(desktop.page);
    await chat.openNew();
    expect(await chat.ask('Hello')).toContain('practice model');
  }
}, 400_000);
