import { expect, test, vi } from 'vitest';
import { DesktopStartupCoordinator } from '../startup/phases.ts';
import { ProcessState } from '../startup/process-state.ts';
import { endFailedStart } from './shutdown.ts';

test('a start that fails ends the process with an error, one that a quit cut off does not', () => {
  const [state, startup] = [new ProcessState(), new DesktopStartupCoordinator()];
  const [record, requestShutdown] = [vi.fn(), vi.fn()];
  const end = endFailedStart({ state, startup, record, requestShutdown });
  state.shutdownStarted = true;
  end(new Error('aborted'));
  expect([record.mock.calls, requestShutdown.mock.calls]).toEqual([[], []]);
  state.shutdownStarted = false;
  end(new Error('no disk'));
  expect(record).toHaveBeenCalledWith(expect.objectContaining({ code: 'desktop-startup-failed' }));
  expect(requestShutdown).toHaveBeenCalledWith('startup-failed', 1);
});
