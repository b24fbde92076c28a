/*
 * Drives the start-up phases through the coordinator, along allowed and refused moves and with a
 * listener that throws.
 */
import { expect, test, vi } from 'vitest';
import { DesktopStartupCoordinator, StartupStateMachine } from './phases.ts';

/**
 * Time stands at zero, which makes `enteredAt` predictable.
 */
const clock = () => 0;

test('a run goes from booting to ready, degrades, recovers and stops once', () => {
  const startup = new DesktopStartupCoordinator(new StartupStateMachine(clock));
  expect(() => startup.markReady()).toThrow('Invalid desktop startup transition from booting to ready');
  startup.markShellReady();
  startup.markReady();
  startup.markDegraded('opencode-harness-degraded');
  startup.markReady();
  // Four moves from 0: `shell-ready` 1, `ready` 2, `degraded` 3, `ready` 4. The refused move at
  // the top took no number, and the reason for degrading is gone.
  expect(startup.snapshot).toEqual({
    schemaVersion: 1,
    phase: 'ready',
    sequence: 4,
    enteredAt: '1970-01-01T00:00:00.000Z',
  });
  startup.beginShutdown('app-quit');
  // Changes nothing: an abort signal keeps its first reason, and the phase is `stopping` already.
  startup.beginShutdown('fatal-error');
  expect([startup.signal.reason, startup.snapshot.reasonCode]).toEqual(['app-quit', 'app-quit']);
  startup.completeShutdown();
  // Ignored after the end, whereas `markReady` still throws.
  startup.fail('desktop-startup-failed');
  expect(startup.snapshot.phase).toBe('stopped');
  expect(() => startup.markReady()).toThrow();
});

test('a failing listener cannot keep the desktop from stopping, and the others still hear of it', () => {
  const startup = new DesktopStartupCoordinator();
  const heard = vi.fn();
  startup.subscribe(() => {
    throw new Error('listener');
  });
  startup.subscribe(({ phase }) => heard(phase));
  startup.beginShutdown('app-quit');
  startup.completeShutdown();
  expect(heard.mock.calls.flat()).toEqual(['stopping', 'stopped']);
});
