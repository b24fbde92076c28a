/*
 * Renders the earlier work for the second of two tasks that lie in different stages of a workflow.
 * The two cases differ in whether the first task left a note, and compare the whole text of the
 * page.
 */
import { expect, test } from 'vitest';
import { after, showPage, value } from '../../../testing/page.tsx';
import { ChatsProvider } from '../../chats/state/context.tsx';
import { TestRuntime } from '../../chats/testing/runtime.ts';
import { EarlierWork } from './earlier-work.tsx';

/**
 * Write and approve are not joined by an edge. The way from one to the other leads through the
 * change_state node "on" into the stage release, whose entry is "enter". The node "back" closes a
 * circle to the first stage.
 */
const CONTEXT = {
  definition: {
    nodes: [
      { id: 'begin', kind: 'start', stateId: 'list' },
      { id: 'write', kind: 'task', stateId: 'list' },
      { id: 'on', kind: 'change_state', stateId: 'list', targetStateId: 'release' },
      { id: 'enter', kind: 'state_start', stateId: 'release' },
      { id: 'approve', kind: 'task', stateId: 'release' },
      { id: 'back', kind: 'change_state', stateId: 'release', targetStateId: 'list' },
    ],
    edges: [
      { id: 'e1', from: 'begin', to: 'write' },
      { id: 'e2', from: 'write', to: 'on' },
      { id: 'e3', from: 'enter', to: 'approve' },
      { id: 'e4', from: 'approve', to: 'back' },
    ],
    states: [
      { id: 'list', name: 'List' },
      { id: 'release', name: 'Release' },
    ],
  },
  taskIds: { write: 't1', approve: 't2' },
};
const REPLY = {
  id: 'c1',
  kind: 'automated',
  sessionName: 'List',
  body: 'Check the prices.',
  attachments: [],
};

// The reply is served in both cases, so the first one also proves that a note takes precedence
// over it.
test.each([
  [
    'its note',
    { summary: 'Two halls.', files: ['halls.csv'] },
    'Result of “Write the list”Two halls.halls.csv',
  ],
  ['or else the last reply', null, 'Result of “Write the list”Check the prices.'],
])('whoever approves sees what the stage before left: %s', async (_case, handoff, shown) => {
  const step = { id: 't1', title: 'Write the list', status: 'completed', handoff };
  await showPage(
    <ChatsProvider>
      <EarlierWork taskId="t2" workflowId="w1" />
    </ChatsProvider>,
    {
      'workflows.load': () => value({ nodes: [step, { id: 't2', status: 'not_started' }], connections: [] }),
      'workflowBoards.request': () => value({ context: CONTEXT }),
      'tasks.comments': () => value({ items: [REPLY], nextCursor: null }),
    },
    new TestRuntime().desktop,
  );
  // Waiting for this import makes sure that the module is loaded before the text is read.
  await import('./reply.tsx');
  await after(() => undefined);
  // The texts follow one another without spaces, because textContent joins neighbouring elements
  // directly. An extra section, for instance for t2 itself, would fail the comparison.
  expect(document.body.textContent).toBe(shown);
});
