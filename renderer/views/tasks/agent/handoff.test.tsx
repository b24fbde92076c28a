/*
 * Renders WaitsFor for a task whose completed dependency left one file, and checks the link drawn
 * for it: the text keeps the path as it is, while the "#" in the address becomes "%23".
 */
import { expect, test } from 'vitest';
import { after, showPage, value } from '../../../testing/page.tsx';
import { ChatsProvider } from '../../chats/state/context.tsx';
import { TestRuntime } from '../../chats/testing/runtime.ts';
import type { Task } from '../task.ts';
import { WaitsFor } from '../waits-for.tsx';

test('whoever goes on with a workflow finds the files of the task before', async () => {
  const nodes = [
    { id: 't1', handoff: { summary: 'Listed.', files: ['lists/shopping #1.csv'] } },
    { id: 't2', handoff: null },
  ];
  const dependencies = [{ id: 't1', title: 'Write the list', status: 'completed', runStatus: 'completed' }];
  const task = { id: 't2', workflowId: 'w1', dependencies } as unknown as Task;
  await showPage(
    <ChatsProvider>
      <WaitsFor task={task} onOpen={() => undefined} />
    </ChatsProvider>,
    { 'workflows.load': () => value({ nodes }) },
    new TestRuntime().desktop,
  );
  // The list of files comes from a module that is loaded on demand, so the link is looked for only
  // after that import and the updates that follow it.
  await import('./reply.tsx');
  await after(() => undefined);
  const link = document.querySelector('a');
  expect([link?.textContent, link?.getAttribute('href')]).toEqual([
    'lists/shopping #1.csv',
    'lists/shopping %231.csv',
  ]);
});
