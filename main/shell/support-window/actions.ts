/*
 * Carries out one action chosen in the support window and answers with a success flag and a code.
 * Expected failures become such answers, while a rejection from the clipboard, the file opener or
 * the interface reload goes on to the caller. The two engine actions share one helper, which
 * checks availability, records the start and the outcome, and differs only in the coordinator
 * method it is given.
 */
import path from 'node:path';
import type {
  RuntimeDiagnosticsAction,
  RuntimeDiagnosticsActionResult,
} from '../../contracts/diagnostics/runtime-diagnostics.ts';
import type { DiagnosticLevel } from '../../contracts/diagnostics/events.ts';
import { classifyDiagnosticError } from '../../contracts/diagnostics/identifiers.ts';
import type { DesktopStart } from '../startup/start-context.ts';
import { createCurrentRuntimeDiagnosticsSnapshot } from './current-state.ts';
import type { HarnessCoordinator } from './engine.ts';

/** What can be tried when the runtime misbehaves. */
export async function runRuntimeDiagnosticsAction(
  start: DesktopStart,
  action: RuntimeDiagnosticsAction,
): Promise<RuntimeDiagnosticsActionResult> {
  const { platform, settings, state } = start;
  const record = (code: string, level: DiagnosticLevel = 'info', failure?: string) =>
    start.diagnostics.recorder.record({
      level,
      component: 'diagnostics',
      code,
      ...(failure !== undefined && { attributes: { failure } }),
    });
  const recover = async (
    name: string,
    available: 'restartOpenCode' | 'retryRuntime',
    work: (coordinator: HarnessCoordinator) => Promise<unknown>,
  ) => {
    const agents = state.application?.agents;
    // Asks for the same flag that the snapshot shows, so what the window offers and what is
    // accepted here follow one rule. A refusal returns before anything is recorded.
    if (!agents || !createCurrentRuntimeDiagnosticsSnapshot(start).actions[available]) {
      return result(false, 'runtime-unavailable');
    }
    record(`${name}-started`);
    try {
      // The agents are loaded inside the try, so a failed load is told as a failure of this
      // action. An error with the code engine_busy during a restart gives
      // opencode-restart-failed.engine-busy.
      await work((await agents.load()).coordinator);
    } catch (error) {
      const { errorCode } = classifyDiagnosticError(error);
      record(`${name}-failed`, 'error', errorCode);
      return result(false, `${name}-failed.${errorCode}`);
    }
    record(`${name}-completed`);
    return result(true, `${name}-completed`);
  };

  switch (action) {
    case 'reload-interface': {
      // Without a window manager the call yields undefined, which the comparison with true counts
      // as a failure.
      const reloaded = !state.shutdownStarted && (await state.windowManager?.reloadInterface()) === true;
      return result(reloaded, reloaded ? 'interface-reload-completed' : 'interface-reload-failed');
    }
    case 'copy-support-report': {
      const report = createCurrentRuntimeDiagnosticsSnapshot(start);
      await platform.actions.copyText(JSON.stringify(report, null, 2));
      // Recorded after the snapshot was taken, so the copied report does not contain its own
      // copying.
      record('support-report-copied');
      return result(true, 'support-report-copied');
    }
    case 'open-log-folder': {
      const problem = await platform.actions.openFile(path.join(settings.userDataPath, 'logs'));
      if (problem === '') {
        record('log-folder-opened');
        return result(true, 'log-folder-opened');
      }
      // The text of the problem is neither recorded nor returned; the caller learns only the fixed
      // code.
      record('log-folder-open-failed', 'warning');
      return result(false, 'log-folder-open-failed');
    }
    case 'restart-opencode':
      return recover('opencode-restart', 'restartOpenCode', (coordinator) => coordinator.restart());
    case 'retry-runtime':
      return recover('runtime-retry', 'retryRuntime', (coordinator) => coordinator.reconcile());
  }
}

function result(ok: boolean, code: string): RuntimeDiagnosticsActionResult {
  return Object.freeze({ ok, code });
}
