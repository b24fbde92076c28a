/*
 * Checks how `waitingTasks` sorts tasks into the groups for turns and declined tasks, and how it
 * folds equal steps of one board into a single row.
 */
import { expect, test } from 'vitest';
import type { SectionState } from '../tasks/sections.ts';
import type { Task } from '../tasks/task.ts';
import { sharedRow, waitingTasks } from './waiting.ts';

/**
 * The title contains the workflow's title, which `sharedRow` takes out. That is why "Taste:
 * Altura" and "Taste: Lorena" count as equal steps.
 */
const step = (id: string, item: string, changes: Partial<Task> = {}) =>
  ({
    id,
    title: `Taste: ${item}`,
    status: 'not_started',
    assignmentStatus: 'assigned',
    execution: 'user',
    owner: { id: 'me' },
    workflowId: item,
    workflowTitle: item,
    workflowBoard: true,
    projectId: 'coffee',
    allowedActions: ['start'],
    ...changes,
  }) as unknown as Task;

test("a member's turn are the own steps that can begin, with equal ones of a board in one row", () => {
  // The last four each miss one condition of a turn: the owner, the execution, the allowed action
  // or the workflow. Of the first four, only `first` and `equal` share both project and board.
  const tasks = [
    step('first', 'Altura'),
    step('equal', 'Lorena'),
    step('other-board', 'Altura', { projectId: 'tea' }),
    step('no-board', 'Launch', { workflowBoard: false }),
    step('reviewed', 'Altura', { owner: { id: 'jonas', name: '', initials: '' } }),
    step('agent', 'Altura', { execution: 'agent' }),
    step('too-early', 'Altura', { allowedActions: [] }),
    step('no-step', 'Altura', { workflowId: null }),
  ];
  const states = [{ id: 'turns', tasks }] as unknown as readonly SectionState[];
  const { tasks: rows, equal } = waitingTasks(states, 'turns', 'me');
  expect(rows.map(({ id }) => [id, equal.get(id)])).toEqual([
    ['first', 2],
    ['other-board', 1],
    ['no-board', 1],
  ]);
  // All three rows are spread, but only `first` stands for two steps, so just one more task
  // appears.
  const spread = waitingTasks(states, 'turns', 'me', new Set(rows.map(sharedRow)));
  expect(spread.tasks.map(({ id }) => id)).toEqual(['first', 'equal', 'other-board', 'no-board']);
});

test('a task that somebody declined waits for its owner, and for nobody else', () => {
  // The recipient is the one who declined, and their id is part of the row's key.
  const by = (id: string) =>
    ({ assignmentStatus: 'declined', sharing: { recipient: { id } } }) as unknown as Partial<Task>;
  const declined = by('jonas');
  // `equal` is folded into `step`, while `by-another` keeps its own row because someone else
  // declined it. `single` shows that a declined task needs no workflow. `taken-up` drops out: once
  // in progress, it no longer counts as declined.
  const tasks = [
    step('single', '', { ...declined, workflowId: null }),
    step('step', 'Altura', declined),
    step('equal', 'Santos', declined),
    step('by-another', 'Huila', by('elif')),
    step('of-another', 'Lorena', { ...declined, owner: { id: 'jonas', name: '', initials: '' } }),
    step('taken-up', 'Brasil', { ...declined, status: 'in_progress' }),
  ];
  const states = [{ id: 'turns', tasks }] as unknown as readonly SectionState[];
  expect(waitingTasks(states, 'declined', 'me').tasks.map(({ id }) => id)).toEqual([
    'single',
    'step',
    'by-another',
  ]);
  // `step` is the member's own and could begin, but `groupOf` looks at the decline before the
  // turn, so it stands in one group only.
  expect(waitingTasks(states, 'turns', 'me').tasks).toEqual([]);
});
