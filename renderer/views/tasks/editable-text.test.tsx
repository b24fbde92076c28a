/*
 * Types into an editable title and then takes it off the page, to check that the words are saved
 * although the field was never left.
 */
import { expect, test, vi } from 'vitest';
import { Cell } from '../../data/cell.ts';
import { showPage, type } from '../../testing/page.tsx';
import type { TaskChanges } from './changes.ts';
import { EditableText } from './editable-text.tsx';
import type { Task } from './task.ts';

test('a text is saved when its panel goes while somebody writes', async () => {
  const save = vi.fn();
  const changes = { save, keepTyped: () => undefined, stored: new Cell(true) } as unknown as TaskChanges;
  const task = { id: 't1', title: 'Order bags', owner: { id: 'me' } } as Task;
  const { show } = await showPage(
    <EditableText editable field="title" label="Title" longest={512} pending={{}} {...{ task, changes }} />,
    {},
  );
  await type('Title', 'Order large bags');
  await show(null);
  // Comparing the whole list of calls also rules out a second save. The third argument is the task
  // as it was when typing began.
  expect(save.mock.calls).toEqual([['title', 'Order large bags', task]]);
});
