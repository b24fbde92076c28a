/*
 * Gives one owner two pieces of agent work in their private project: a single task, and a board
 * with one item in it. The task is written directly with the columns that `readyToStart` returns,
 * while the board goes through the template first and then the item made from it. The private
 * project has to exist before this runs, since it is looked up here and not created.
 */
import { randomUUID } from 'node:crypto';
import { readyToStart } from '../runs/starts.ts';
import type { RowStore } from '../store/rows.ts';
import { addBoardItem, addBoardTemplate, type SeededBoard } from './board.ts';

// The instructions end in commands that the practice model understands.

const NEWSLETTER: SeededBoard = {
  title: 'Newsletter',
  description: 'An agent drafts it, you approve it, and an agent files it.',
  entity: { name: 'Issue', icon: 'file-text' },
  fields: [{ name: 'Subject', type: 'text' }],
  stages: [
    {
      name: 'Draft',
      icon: 'file-text',
      color: 'blue',
      task: {
        title: 'Collect the news',
        instructions:
          'Note what subscribers should hear of.\nwrite newsletter-news.txt: The autumn blend is here.',
        execution: 'agent',
      },
    },
    {
      name: 'Review',
      icon: 'star',
      color: 'purple',
      task: {
        title: 'Write the letter',
        instructions:
          'Turn the news into a short letter.\nread newsletter-news.txt\nwrite newsletter.txt: Dear friends, our autumn blend has arrived.',
        execution: 'agent_review',
      },
    },
    {
      name: 'Filing',
      icon: 'receipt',
      color: 'amber',
      task: {
        title: 'File the letter',
        instructions:
          'Keep a record of what was approved.\nwrite newsletter-log.txt: The October letter was approved.',
        execution: 'agent',
      },
    },
    { name: 'Done', icon: 'badge-check', color: 'green' },
  ],
};

/** Work that agents take up as soon as its owner signs in. It lies in their Private project, whose folder every computer has. */
export function addDueWork(store: RowStore, organizationId: string, ownerId: string): void {
  // Takes the first private project that this owner created. The task and the board both use this
  // id.
  const projectId = store.list('projects', { kind: 'private', created_by: ownerId }).at(0)?.id ?? '';
  const note = {
    execution_type: 'agent',
    instructions:
      'Leave the packers a short note.\nwrite notes.txt: The autumn blend goes into the new 250 g bags.',
  } as const;
  // Spread order matters: what `readyToStart` returns overrides the note's own columns, and the
  // explicit columns below override both.
  store.save('tasks', {
    ...note,
    ...readyToStart(store, note),
    id: randomUUID(),
    organization_id: organizationId,
    project_id: projectId,
    title: 'Write the packing note',
    owner_id: ownerId,
    created_by: ownerId,
  });
  // The owner is the only member, so nobody else is brought into the private project's board.
  const place = { organizationId, projectId, ownerId, memberIds: [ownerId] };
  // `values` follows the order of the board's `fields`: the single entry here is the Subject.
  // Another field in the board needs another value here.
  const item = {
    name: 'October',
    values: ['The autumn blend'],
    stage: 0,
    status: 'not_started',
    owners: [ownerId],
  } as const;
  // The inner call runs first, because the item is added to the template that it returns. The item
  // has no due date.
  addBoardItem(store, addBoardTemplate(store, place, NEWSLETTER), { ...place, dueOn: null }, item);
}
