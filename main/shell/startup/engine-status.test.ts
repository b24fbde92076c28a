/*
 * Runs `followEngine` with a real engine status, start-up coordinator and process state, and a
 * tray that just remembers its last status. Each step moves the engine and then compares the tray
 * with the start-up phase, which need not agree.
 */
import { expect, test } from 'vitest';
import type { DesktopOpenCodeRuntime } from '../../engine/runtime.ts';
import { EngineStatus } from '../../engine/runtime/status.ts';
import { followEngine } from './engine-status.ts';
import { DesktopStartupCoordinator } from './phases.ts';
import { ProcessState } from './process-state.ts';
import type { DesktopStart } from './start-context.ts';

test('tray and start-up follow the engine, also one that failed before the start had ended', () => {
  const status = new EngineStatus(undefined);
  const startup = new DesktopStartupCoordinator();
  let tray = 'starting';
  const state = Object.assign(new ProcessState(), { tray: { setStatus: (next: string) => (tray = next) } });
  const start = { startup, state, settings: {}, diagnostics: { recorder: { record: () => undefined } } };
  const engine = { diagnostics: {}, subscribeStatus: status.subscribe.bind(status) };
  followEngine(start as unknown as DesktopStart, engine as DesktopOpenCodeRuntime);
  const after = (phase: 'ready' | 'degraded') => {
    status.transition(phase);
    return [tray, startup.snapshot.phase];
  };

  startup.markShellReady();
  // The tray shows the trouble at once, but the phase stays, because `shell-ready` may not pass to
  // `degraded`.
  expect(after('degraded')).toEqual(['degraded', 'shell-ready']);
  startup.markReady();
  state.activationReady = true;
  expect(after('ready')).toEqual(['ready', 'ready']);
  // Now that the phase is `ready` it does follow the engine down, and the next line brings it
  // back.
  expect(after('degraded')).toEqual(['degraded', 'degraded']);
  expect(after('ready')).toEqual(['ready', 'ready']);
});
