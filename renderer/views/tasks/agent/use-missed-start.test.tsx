/*
 * Runs useMissedStart in a small component against a made-up desktop API and checks what it
 * returns once its effect has finished. The cases vary the time, the folder's presence and the
 * user, and the warning may appear only when all three call for it.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { DesktopApi } from '../../../../bridge/desktop-api.ts';
import { RuntimeProvider } from '../../../data/context.tsx';
import type { Task } from '../task.ts';
import { useMissedStart } from './use-missed-start.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Owned by "me", startable and due at 16:46, so 16:47 is past its time and 16:45 is not.
 */
const TASK = {
  id: 't1',
  title: 'Label copy',
  projectId: 'p1',
  status: 'not_started',
  execution: 'agent',
  owner: { id: 'me' },
  assignmentStatus: 'assigned',
  allowedActions: ['start'],
  intendedLaunchAt: '2026-12-28T16:46:00.000Z',
} as unknown as Task;

test.each([
  ['has passed and the folder is missing', '16:47', false, 'me', 'workspace'],
  ['is still to come', '16:45', false, 'me', undefined],
  ['has passed and the folder is here', '16:47', true, 'me', undefined],
  ['has passed for somebody else', '16:47', false, 'jonas', undefined],
])('a task whose time %s', async (_, time, available, userId, expected) => {
  // The value is wrapped twice because settle takes off both layers before project-folder.ts reads
  // it.
  const answer = async (value: unknown) => ({ ok: true, value: { ok: true, value } });
  const product = {
    'system.loadRuntime': () => new Promise(() => undefined),
    'tasks.load': () => answer(TASK),
    'projects.list': () => answer([{ id: 'p1', kind: 'shared', name: 'Autumn launch' }]),
    'projects.files': () => answer({ available }),
  };
  const desktop = { product, onRuntimeChanged: () => () => undefined } as unknown as DesktopApi;
  const now = new Date(`2026-12-28T${time}:00.000Z`);
  // Overwritten by each render, so it ends up holding the result after the folder's answer has
  // been stored in state.
  let shown: string | undefined;
  function OpenTask() {
    shown = useMissedStart(TASK, { userId, now });
    return null;
  }
  const root = createRoot(document.createElement('div'));
  await act(async () =>
    root.render(
      <RuntimeProvider desktop={desktop}>
        <OpenTask />
      </RuntimeProvider>,
    ),
  );
  expect(shown).toBe(expected);
  await act(async () => root.unmount());
});
