/*
 * Runs launches through a started office and computer, then reads the first prompt of the
 * following step's chat to see what was carried over. One case carries the agent's last reply, the
 * other the words of a person. Both share the office made at the top, so each finds its own tasks
 * by title or by workflow.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { startRuns } from '../testing/runs.ts';

const { office, computer, chatOf, promptsOf, answer } = await startRuns({ dueWork: true });

test('a step is told the last reply of the agent before it, where that left no note', async () => {
  const step = async (title: string) => (await office.tasks({ title: `eq.${title}: October` }))[0];
  computer.start();
  await office.pass();
  const news = chatOf((await step('Collect the news')).id);
  expect(await office.finishWithoutNote(computer, news)).toBe(true);
  await answer(news, 'The autumn blend is here.');
  await office.pass();
  const [prompt] = promptsOf(chatOf((await step('Write the letter')).id));
  expect(prompt).toContain('- Collect the news: October: The autumn blend is here.');
});

test('a step is told what a person wrote at the one before it', async () => {
  const [item, waiting] = [await office.supplier(), 'eq.not_started'];
  const [sampled] = await office.tasks({ workflow_id: `eq.${item}`, status: waiting });
  const write = (body: string) =>
    office.bare.rpc('finalize_task_comment', {
      comment_attachments: [],
      comment_body: body,
      comment_key: randomUUID(),
      target_task_id: sampled.id,
    });
  await write('Prices in francs, please.');
  await office.pass(1_000);
  await write('And only small bags.');
  await office.bare.rpc('set_task_execution_status_command', {
    target_task_id: sampled.id,
    expected_revision: sampled.revision,
    target_status: 'completed',
    command_key: randomUUID(),
  });
  // The same filter now yields another task, because the completed one no longer matches the
  // waiting status.
  const [next] = await office.tasks({ workflow_id: `eq.${item}`, status: waiting });
  computer.start();
  await office.pass();
  // Preparation joins the two comments with a line break, oldest first, so the space expected here
  // also shows that the prompt puts them on one line.
  expect(promptsOf(chatOf(next.id))[0]).toContain('Prices in francs, please. And only small bags.');
});
