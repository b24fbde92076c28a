/*
 * Passes each status of the engine on to the recorder, the tray and the start-up phase. The last
 * two have conditions of their own, so they can differ for a while during the start.
 */
import type { DesktopOpenCodeRuntime } from '../../engine/runtime.ts';
import { reportPackagedStartupStage } from './smoke-checks.ts';
import type { DesktopStart } from './start-context.ts';

const ENGINE_DEGRADED = 'opencode-harness-degraded';

/** The log, the tray and the start-up phase tell how the engine is. Returns the end of that. */
export function followEngine(start: DesktopStart, engine: DesktopOpenCodeRuntime): () => void {
  const { diagnostics, settings, startup, state } = start;
  let wasReady = false;
  return engine.subscribeStatus(({ phase, reasonCode, sequence }) => {
    const { generation, sidecarGeneration, nativeTools } = engine.diagnostics;
    state.diagnosticsChanged.notify();
    diagnostics.recorder.record({
      level: phase === 'degraded' ? 'error' : 'info',
      component: 'opencode-harness',
      code: reasonCode ?? phase,
      attributes: {
        phase,
        transitionSequence: sequence,
        harnessGeneration: generation,
        sidecarGeneration,
        nativeTools,
      },
    });
    if (phase === 'degraded') {
      state.tray?.setStatus('degraded');
      // Only a finished start is lowered. From `shell-ready`, for instance, the coordinator would
      // throw.
      if (startup.snapshot.phase === 'ready') startup.markDegraded(ENGINE_DEGRADED);
    }
    if (phase !== 'ready') return;
    // Reported at the first `ready` only, not after each recovery.
    if (!wasReady) reportPackagedStartupStage(settings.smoke, 'harness-ready');
    wasReady = true;
    // Undoes only the degrading made above; a phase degraded for another reason stays as it is.
    if (startup.snapshot.reasonCode === ENGINE_DEGRADED) startup.markReady();
    if (state.activationReady) state.tray?.setStatus('ready');
  });
}
