/*
 * Stops the runtime through registered tasks and then ends the process. The function from
 * createRequestShutdown marks the shared ProcessState, runs stopRuntime and leaves with the
 * highest exit code asked for; a failed start ends through it too. stopRuntime runs the tasks of
 * the coordinator and records those that were slow or failed. The tasks from registerShutdownTasks
 * have to be registered before that, and they look up the parts in the state only when they run,
 * so parts created after registration are stopped as well.
 */
import { drainAgents, EXECUTION_DRAIN_MS } from '../../composition/shutdown.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { nameSteps, runEveryStep } from '../../support/run-steps.ts';
import type { LifePort } from '../../../platform/ports.ts';
import { diagnosticErrorDetails } from '../diagnostics/error-details.ts';
import type { MemberPreferences } from '../startup/prepare.ts';
import type { DesktopStartupCoordinator } from '../startup/phases.ts';
import type { ProcessState } from '../startup/process-state.ts';
import type { ShutdownCoordinator } from './shutdown-coordinator.ts';
import type { SingleInstance } from './single-instance.ts';
import type { ProductWindowOpenCoordinator } from './window-opening.ts';

/**
 * The time the engine gets to stop, in milliseconds: its stop receives a signal with a deadline of
 * 5 seconds.
 */
const ENGINE_STOP_MS = 5_000;

interface ShutdownOptions {
  readonly life: Pick<LifePort, 'exit' | 'quit'>;
  readonly state: ProcessState;
  readonly startup: DesktopStartupCoordinator;
  readonly shutdown: ShutdownCoordinator;
  readonly record: RecordDiagnostic;
}

interface QuitOptions extends ShutdownOptions {
  readonly instance: Pick<SingleInstance, 'beginEnding'>;
}

export type RequestShutdown = (reason: string, exitCode: number) => void;

/** Stops everything in its order. Returns whether all of it stopped as it should. */
export async function stopRuntime(
  { startup, shutdown, state, record }: Omit<ShutdownOptions, 'life'>,
  reason: string,
): Promise<boolean> {
  startup.beginShutdown(reason);
  const { failures } = await shutdown.shutdown(reason, (slow) => {
    record({ level: 'warning', component: 'shutdown', code: 'shutdown-task-slow', attributes: { ...slow } });
  });
  // Failures are recorded and not thrown, so the lines after this loop still run. A task that
  // throws an AggregateError with two errors leaves two records under the same task name.
  for (const { taskName, error } of failures) {
    // A task that runs every step throws their failures together.
    for (const cause of error instanceof AggregateError ? (error.errors as unknown[]) : [error]) {
      const attributes = { ...diagnosticErrorDetails(cause), task: taskName };
      record({ level: 'error', component: 'shutdown', code: 'shutdown-task-failed', attributes });
    }
  }
  startup.completeShutdown();
  state.shutdownCompleted = true;
  // A slow task only leaves a warning; a failed one turns the answer to false, and
  // UpdateInstallation then refuses to let the helper install.
  return failures.length === 0;
}

/** The one way to end the process: everything stops once, whoever asks and however often. */
export function createRequestShutdown(options: QuitOptions): RequestShutdown {
  const { instance, life, state } = options;
  return (reason, exitCode) => {
    // This comes before the guard so that a later request can still raise the code: a quit with 0
    // followed by a failure with 1 exits with 1, and the other way round as well.
    state.exitCode = Math.max(state.exitCode, exitCode);
    // UpdateInstallation sets the same flag, so a request that comes during an install starts no
    // second shutdown.
    if (state.shutdownStarted) return;
    state.shutdownStarted = true;
    instance.beginEnding();
    // The answer of stopRuntime is not looked at here: the process ends even when some tasks
    // failed.
    void stopRuntime(options, reason).then(() => {
      // Read only after everything has stopped, so a wish for an update quit or a higher exit code
      // that came in meanwhile still counts.
      if (state.updateQuitRequested) life.quit();
      else life.exit(state.exitCode);
    });
  };
}

/** What becomes of a start that fails. Quitting ends a start too, and is no failure. */
export function endFailedStart({
  state,
  startup,
  record,
  requestShutdown,
}: Pick<ShutdownOptions, 'state' | 'startup' | 'record'> & { readonly requestShutdown: RequestShutdown }) {
  return async (error: unknown): Promise<void> => {
    // Stopping the parts can make a start that still runs fail. Such an error is neither recorded
    // nor allowed to raise the exit code to 1.
    if (state.shutdownStarted) return;
    const code = 'desktop-startup-failed';
    record({ level: 'error', component: 'startup', code, attributes: diagnosticErrorDetails(error) });
    startup.fail(code);
    // Awaited before the shutdown is requested, while the runtime has not yet been stopped.
    // Without an upload function in the state this step is skipped.
    await state.startDiagnosticUpload?.();
    requestShutdown('startup-failed', 1);
  };
}

interface ShutdownTaskOptions {
  readonly state: ProcessState;
  readonly shutdown: ShutdownCoordinator;
  readonly preferences: MemberPreferences;
  readonly instance: SingleInstance;
  readonly opening: ProductWindowOpenCoordinator;
  readonly record: RecordDiagnostic;
}

/** In the order in which they are registered; they run the other way round, so the last to be needed stops last. */
export function registerShutdownTasks(options: ShutdownTaskOptions): void {
  const { state, shutdown, preferences, instance, opening } = options;
  // A function and not a value: the agents may not exist yet at registration, and a task that
  // finds none does nothing.
  const agents = () => state.agents?.current;
  shutdown.register('runtime-diagnostics', () => {
    // The end functions in the state are called once and then set to null, so a second pass finds
    // nothing to end.
    state.endDiagnosticsNotices?.();
    state.endDiagnosticsNotices = null;
    state.diagnosticsConsole?.dispose();
    state.diagnosticsConsole = null;
  });
  shutdown.register('product-window', async () => {
    await state.windowManager?.dispose();
    state.windowManager = null;
  });
  shutdown.register('product-harness-relay', () => agents()?.harness.relay.dispose());
  shutdown.register('runtime-tray', () => {
    state.tray?.dispose();
    state.tray = null;
  });
  shutdown.register('locale-preference', () => preferences.locale.flush());
  shutdown.register('auth-email-preference', () => preferences.email.flush());
  shutdown.register('desktop-ipc', () => closeIpc(state));
  shutdown.register('meetings', () => agents()?.meetings.stop());
  shutdown.register('local-voice', ({ enterStep }) =>
    runEveryStep(
      'Voice and plans could not be stopped.',
      nameSteps(enterStep, {
        voice: () => state.voice?.stop(),
        plans: () => agents()?.plans.stop(),
        'plan-tools': () => agents()?.planChats.toolHost.close(),
      }),
    ),
  );
  shutdown.register('single-instance', () => instance.dispose());
  shutdown.register('product-window-open', () => opening.dispose());
  shutdown.register('opencode-harness', async () => {
    state.endEngineStatus?.();
    state.endEngineStatus = null;
    await state.engine?.stop(deadlineSignal(ENGINE_STOP_MS));
    state.engine = null;
  });
  shutdown.register('desktop-application', async ({ reason, enterStep }) => {
    state.endRefreshSignals?.();
    state.endRefreshSignals = null;
    state.endUpdaterStatus?.();
    state.endUpdaterStatus = null;
    enterStep('application-start');
    // The start of the application may still be running. Only after it has settled is
    // state.application read, so an application that the start puts there is shut down too.
    await state.applicationStart;
    // The updater is spared only when the reason is update-install, since it still has to quit the
    // application for the install.
    await state.application?.shutdown({ preserveUpdater: reason === 'update-install', enterStep });
    state.application = null;
  });
  shutdown.register('harness-recovery', () => agents()?.harness.recovery.dispose());
  // Registered last and so run first: the drain needs the agents and the engine while the tasks
  // above have not stopped them.
  shutdown.register('execution-drain', ({ reason }) => drainExecution(options, reason));
}

/** Nothing new may begin, and what agents are doing gets a moment to end. */
async function drainExecution({ state, record }: ShutdownTaskOptions, reason: string): Promise<void> {
  // Closed first so that no new request arrives during the drain. The desktop-ipc task calls this
  // again later and then finds null.
  closeIpc(state);
  const agents = await state.agents?.stopLoading();
  if (!agents) return;
  // Recovery ends before the drain begins. The harness-recovery task disposes it once more, so its
  // dispose has to bear a second call.
  agents.harness.recovery.dispose();
  const drains = await drainAgents(agents, deadlineSignal(EXECUTION_DRAIN_MS));
  // One of the two that did not drain in time is enough for the warning. The shutdown goes on
  // either way.
  if (drains.applicationDrained && drains.relayDrained) return;
  const { engine } = state;
  // The engine stops in a later task, so its phase and generation here describe it as the drain
  // left it. Without an engine they are recorded as unavailable and null.
  record({
    level: 'warning',
    component: 'shutdown',
    code: 'execution-drain-expired',
    attributes: {
      reason,
      ...drains,
      phase: engine?.snapshot.phase ?? 'unavailable',
      generation: engine?.generation ?? null,
    },
  });
}

function closeIpc(state: ProcessState): void {
  state.closeIpc?.();
  state.closeIpc = null;
}
