/*
 * Runs the support window's actions against a hand-made start context, with a real recorder,
 * startup coordinator and health monitor but stubs for the platform and the cloud. The first test
 * moves one shared setup step by step from unavailable to working to shutting down, so the order
 * of its statements matters. The second reads the report back from the stubbed clipboard.
 */
import { expect, test } from 'vitest';
import { InterfaceHealthMonitor } from '../diagnostics/interface-health.ts';
import { DiagnosticRecorder } from '../diagnostics/recorder.ts';
import { DesktopStartupCoordinator } from '../startup/phases.ts';
import { ProcessState } from '../startup/process-state.ts';
import type { DesktopStart } from '../startup/start-context.ts';
import { runRuntimeDiagnosticsAction } from './actions.ts';
import { diagnosticEndpointRef } from './current-state.ts';

/**
 * Returns the same objects that the context holds, so a test can change them in place and the next
 * action sees the change.
 */
function setUp() {
  const state = new ProcessState();
  const recorder = new DiagnosticRecorder({ capacity: 50 });
  const localData = { phase: 'activating', projection: null as object | null };
  const session = {
    snapshot: {
      phase: 'authenticated',
      user: { id: 'ann' },
      organizations: [],
      selectedOrganizationId: 'one',
    },
  };
  // There is no agents member yet, which alone is enough for the first restart to be refused.
  state.application = {
    cloud: { session, localData: { snapshot: localData } },
  } as unknown as ProcessState['application'];
  const copied: string[] = [];
  // One stub stands for both the timeline and the failure log, as the snapshot only asks them
  // whether they can be written.
  const writable = { isWritable: () => true };
  const start = {
    state,
    startup: new DesktopStartupCoordinator(),
    platform: {
      host: { applicationVersion: '1.0.0', system: 'darwin', architecture: 'arm64', packaged: true },
      actions: { openFile: async () => 'no program', copyText: async (text: string) => copied.push(text) },
    },
    settings: {
      userDataPath: '/data',
      identity: { buildFlavor: 'release' },
      environment: { SUPABASE_URL: 'https://backend.example/rest' },
    },
    diagnostics: {
      recorder,
      previousFailures: [],
      timeline: writable,
      failures: writable,
      interfaceHealth: new InterfaceHealthMonitor({
        crashDumpsEnabled: true,
        readMetrics: () => [],
        record: () => undefined,
        power: { on: () => () => undefined },
      }),
    },
  } as unknown as DesktopStart;
  return { start, state, recorder, localData, copied };
}

test('the engine starts anew only for a member whose data is there, and a failure says its code', async () => {
  const { start, state, recorder, localData } = setUp();
  const restart = () => runRuntimeDiagnosticsAction(start, 'restart-opencode');
  const unavailable = { ok: false, code: 'runtime-unavailable' };
  expect(await restart()).toEqual(unavailable);
  let failure: Error | null = Object.assign(new Error('x'), { code: 'engine_busy' });
  // Reads the variable on each call, so setting it to null later makes the same coordinator
  // succeed.
  const work = async () => {
    if (failure) throw failure;
  };
  const coordinator = { restart: work, reconcile: work };
  Object.assign(state.application ?? {}, { agents: { load: async () => ({ coordinator }) } });
  // The agents are there now, but the local data is still activating, so the answer stays the
  // same.
  expect(await restart()).toEqual(unavailable);
  // An empty object is enough for a projection, because only its truthiness is tested.
  Object.assign(localData, { phase: 'fresh', projection: {} });
  expect(await restart()).toEqual({ ok: false, code: 'opencode-restart-failed.engine-busy' });
  failure = null;
  expect(await runRuntimeDiagnosticsAction(start, 'retry-runtime')).toEqual({
    ok: true,
    code: 'runtime-retry-completed',
  });
  // Four events for two attempts: the refused ones before them left no record.
  expect(recorder.snapshot().map(({ code }) => code)).toEqual([
    'opencode-restart-started',
    'opencode-restart-failed',
    'runtime-retry-started',
    'runtime-retry-completed',
  ]);
  // Everything else is still usable here, so the refusal comes from the shutdown alone.
  state.shutdownStarted = true;
  expect(await restart()).toEqual(unavailable);
});

test('a support report names no address', async () => {
  const { start, copied } = setUp();
  expect(await runRuntimeDiagnosticsAction(start, 'copy-support-report')).toMatchObject({ ok: true });
  const [text = ''] = copied;
  expect(text).not.toContain('backend.example');
  // The setup uses the path /rest and this line /other; the references match because only the
  // origin counts.
  expect(JSON.parse(text)).toMatchObject({
    application: { controlPlaneRef: diagnosticEndpointRef('https://backend.example/other') },
    updater: null,
    bridge: null,
  });
  expect(diagnosticEndpointRef('not an address')).toBeNull();
});
