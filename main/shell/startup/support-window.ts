/*
 * Opens the support window and supplies it with data. The console is made at the first request and
 * kept in ProcessState, so later requests open the same one again. It gets its content through
 * snapshot() and learns through subscribe() that the application's state, the log or the startup
 * phase has changed.
 */
import { RuntimeDiagnosticsConsole } from '../support-window/console.ts';
import { createCurrentRuntimeDiagnosticsSnapshot } from '../support-window/current-state.ts';
import { runRuntimeDiagnosticsAction } from '../support-window/actions.ts';
import { resolveRendererBundlePaths } from '../window/preferences.ts';
import type { DesktopStart } from './start-context.ts';

export async function openRuntimeDiagnostics(start: DesktopStart): Promise<void> {
  const { state } = start;
  // A request that comes during shutdown is dropped silently, and no console is made.
  if (state.shutdownStarted) return;
  state.diagnosticsConsole ??= createConsole(start);
  await state.diagnosticsConsole.open();
}

function createConsole(start: DesktopStart): RuntimeDiagnosticsConsole {
  const { diagnostics, platform, startup, state } = start;
  const { recorder } = diagnostics;
  return new RuntimeDiagnosticsConsole({
    platform,
    packaged: platform.host.packaged,
    bridgeScriptPath: resolveRendererBundlePaths(platform.places.application)
      .runtimeDiagnosticsBridgeScriptPath,
    diagnostics: {
      record: (code) => recorder.record({ level: 'warning', component: 'diagnostics', code }),
    },
    source: {
      snapshot: () => createCurrentRuntimeDiagnosticsSnapshot(start),
      runAction: (action) => runRuntimeDiagnosticsAction(start, action),
      subscribe(listener) {
        // Whatever a source passes along is dropped: the listener learns that something changed,
        // not what.
        const notify = () => listener();
        const removals = [
          state.diagnosticsChanged.add(notify),
          recorder.subscribe(notify),
          startup.subscribe(notify),
        ];
        // One call ends all three subscriptions together.
        return () => {
          for (const remove of removals) remove();
        };
      },
    },
  });
}
