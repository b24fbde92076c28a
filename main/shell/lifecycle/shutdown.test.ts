import { expect, test, vi } from 'vitest';
import { DesktopStartupCoordinator } from '../startup/phases.ts';
import { ProcessState } from '../startup/process-state.ts';
import { endFailedStart } from './shutdown.ts';

test('a start that fails ends the process with an error, one that a quit cut off does not', async () => {
  const [state, startup] = [new ProcessState(), new DesktopStartupCoordinator()];
  const [record, requestShutdown] = [vi.fn(), vi.fn()];
  const end = endFailedStart({ state, startup, record, requestShutdown });
  state.shutdownStarted = true;
  await end(new Error('aborted'));
  expect([record.mock.calls, requestShutdown.mock.calls]).toEqual([[], []]);
  state.shutdownStarted = false;
  // The uploader must have queued the failure before the shutdown stops it.
  const atUpload = vi.fn(async () =>
    expect([record.mock.calls.length, requestShutdown.mock.calls.length]).toEqual([1, 0]),
  );
  state.startDiagnosticUpload = atUpload;
  await end(new Error('no disk'));
  expect(atUpload).toHaveBeenCalled();
  expect(record).toHaveBeenCalledWith(expect.objectContaining({ code: 'desktop-startup-failed' }));
  expect(requestShutdown).toHaveBeenCalledWith('startup-failed', 1);
});
