/*
 * Sends requests through the chat of one shared desktop and checks what they did to tasks and
 * workflow runs. Results are read from the cards in the chat, from the pages those cards open, and
 * from backend rows fetched by a separate client. The tests share one page, so where each leaves
 * it matters to the next: the first returns to the chat that the second goes on in.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Desktop as BareDesktop } from '../standins/backend/testing/desktop.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

// A member asks in a chat, and the agent changes the organization's work.

let desktop: Desktop;
let chat: ChatScreen;
let backend: BareDesktop;
beforeAll(async () => {
  desktop = await Desktop.signedIn('tomas');
  chat = new ChatScreen(desktop.page);
  backend = await BareDesktop.signedIn(desktop.backend, 'tomas');
});
afterAll(() => desktop.dispose());

const backToChat = () => desktop.page.click('button', /^Chats/);

test('a task that is asked for ends with a card that opens it, and stands in Tasks without a reload', async () => {
  const { page } = desktop;
  // The list is read once before, so that only the news of the write can bring the task there.
  await page.click('button', 'Tasks');
  await page.find('StaticText', 'Plan the barista training in November');
  await chat.openNew();
  expect(await chat.ask('create a task to call Jonas, due Friday')).toMatch(
    /Call Jonas\s+Task created · Due: /,
  );
  const [task, ...others] = await backend.rows('tasks', { select: 'due_on', title: 'eq.Call Jonas' });
  // A date without a time parses as midnight UTC, so the weekday is read in UTC, where 5 is
  // Friday. The empty rest proves that exactly one task was created.
  expect([new Date(task.due_on).getUTCDay(), others]).toEqual([5, []]);

  await page.click('button', 'Call Jonas');
  await page.find('textbox', 'Title');
  expect(await page.outline()).toMatch(/textbox "Title"[^]*Call Jonas/);
  const rows = `[...document.querySelectorAll('[data-row]')].map((row) => row.innerText).join()`;
  await expect.poll(() => page.evaluate(rows)).toContain('Call Jonas');
  await backToChat();
  expect(await chat.ask('start task Call Jonas')).toContain('Task started');
});

test('a workflow run is started, changed after the member agrees, and opened from its card', async () => {
  const { page } = desktop;
  const select = 'id,revision,content_hash,definition';
  const [template] = await backend.rows('workflow_templates', { select, title: 'eq.Supplier onboarding' });
  // The first two fields of the board are taken by position, and their ids become the keys of
  // `entity_data`.
  const [origin, bags] = template.definition.settings.workflow_board.entity.fields;
  const input = {
    title: 'Kiambu Estate',
    template_id: template.id,
    expected_revision: template.revision,
    expected_content_hash: template.content_hash,
    entity_data: { [origin.id]: 'Kenya', [bags.id]: 10 },
  };
  // The launch needs ids and hashes that are known only at run time, so it is scripted here
  // instead of being put into the member's words. The second answer closes the turn.
  await desktop.control.answer(
    { steps: [{ call: 'ostrel_workflow_runs_launch', input }] },
    { steps: ['Started.'] },
  );
  expect(await chat.ask('Take on Kiambu Estate.')).toMatch(/Kiambu Estate\s+Workflow started · Stage: New/);

  await chat.say('skip task Ask for samples: we know their coffee');
  // The explanation may not have arrived yet, so either it or the first button may follow the
  // reason.
  expect(await chat.card()).toMatch(
    /^Allow “Skip task”\?\s+Task\s+Ask for samples · Kiambu Estate\s+Reason\s+we know their coffee\s+(In plain|Allow)/,
  );
  await page.click('button', 'Allow once');
  expect(await chat.answer()).toContain('Task skipped');
  // The next step is an agent's. Its end raises the run's revision, which would make a move stale.
  await expect
    .poll(() => backend.rows('workflow_cards', { select: 'attention', title: 'eq.Kiambu Estate' }), {
      timeout: 60_000,
    })
    .toMatchObject([{ attention: { title: 'Check the certificates' } }]);
  // One message makes two changes, and the pattern demands their order: the field changes while
  // the run is in Documents, then the run moves to Tasting.
  expect(await chat.ask('set Bags of Kiambu to 12 then move Kiambu to Tasting')).toMatch(
    /Stage: Documents · 1 field changed[^]*Stage: Tasting/,
  );

  await page.click('button', 'Kiambu Estate');
  await page.find('heading', 'Kiambu Estate');
});
