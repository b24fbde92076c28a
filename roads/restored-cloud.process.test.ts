import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PLAIN_TASK } from '../main/product/testing/desktop.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

let mara: Desktop;
let tomas: Desktop;

beforeAll(async () => {
  mara = await Desktop.create();
  tomas = await Desktop.create(mara);
  for (const [person, desktop] of Object.entries({ mara, tomas })) {
    await desktop.start();
    await desktop.signInWithPassword(person);
    await desktop.chooseOrganization();
  }
}, 240_000);
afterAll(async () => {
  await tomas?.dispose();
  await mara?.dispose();
});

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

test('after the cloud was restored, two signed-in computers show its state within a minute, and their agents start', async () => {
  const { organizationId } = mara.backend.members[0]!;
  await mara.control.change({ change: 'keep_backup' });
  await mara.control.change({ change: 'publish_policy', organizationId });
  for (const desktop of [mara, tomas]) {
    const command = { ...PLAIN_TASK, title: 'Made after the backup' };
    await ask(desktop, 'tasks.execute', { command }, randomUUID());
    await expect.poll(() => titles(desktop), { timeout: 20_000 }).toContain('Made after the backup');
  }
  await mara.control.change({ change: 'restore_backup' });
  await Promise.all(
    [mara, tomas].map((desktop) =>
      expect.poll(() => titles(desktop), { timeout: 60_000 }).not.toContain('Made after the backup'),
    ),
  );
  for (const desktop of [mara, tomas]) {
    const chat = new ChatScreen(desktop.page);
    await chat.openNew();
    expect(await chat.ask('Hello')).toContain('practice model');
  }
}, 240_000);
