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
