/*
 * Opens one failed task at three revisions in turn and records which of them useRelaunchUnstarted
 * asks to relaunch. An answer of null leaves the hook free to try again, while an accepted
 * relaunch ends its attempts until the task is opened anew.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { DesktopApi } from '../../../../bridge/desktop-api.ts';
import { RuntimeProvider } from '../../../data/context.tsx';
import type { Task } from '../task.ts';
import { useRelaunchUnstarted } from './use-relaunch.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const FAILED = { id: 't1', status: 'error', runStatus: 'failed', allowedActions: ['reset'] };

/**
 * Passes the failed state whatever was answered, so only the hook's own memory can hold back a
 * further request.
 */
function OpenTask({ revision }: { readonly revision: number }) {
  useRelaunchUnstarted({ ...FAILED, revision } as unknown as Task);
  return null;
}

test('a task that fails again while it is open is not relaunched again', async () => {
  const asked: number[] = [];
  const product = {
    'system.loadRuntime': () => new Promise(() => undefined),
    async 'tasks.relaunchUnstarted'({ expectedRevision }: { readonly expectedRevision: number }) {
      asked.push(expectedRevision);
      // The first revision is out of date.
      const value = expectedRevision === 1 ? null : { id: 't1', status: 'not_started' };
      return { ok: true, value: { ok: true, value } };
    },
  };
  const desktop = { product, onRuntimeChanged: () => () => undefined } as unknown as DesktopApi;
  const root = createRoot(document.createElement('div'));
  // The same root is used throughout, which keeps the component mounted and its ref alive.
  // Revision 1 is answered with null, 2 is accepted, and 6 is therefore not asked for.
  for (const revision of [1, 2, 6]) {
    await act(async () =>
      root.render(
        <RuntimeProvider desktop={desktop}>
          <OpenTask revision={revision} />
        </RuntimeProvider>,
      ),
    );
  }
  await act(async () => root.unmount());
  expect(asked).toEqual([1, 2]);
});
