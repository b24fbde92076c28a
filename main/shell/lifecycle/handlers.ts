/*
 * Connects outside events to the shutdown, the window and the links, and passes errors on to the
 * diagnostics. Quits and fatal errors take the same way out through `requestShutdown`, with a
 * different reason and exit code. A listener's failure is merely recorded and lets the process
 * live on.
 */
import process from 'node:process';
import { redactErrorOutput } from '../../contracts/diagnostics/error-text.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { LifePort } from '../../../platform/ports.ts';
import { diagnosticErrorDetails } from '../diagnostics/error-details.ts';
import type { ProcessState } from '../startup/process-state.ts';
import type { DesktopLinks } from './deep-links.ts';
import type { RequestShutdown } from './shutdown.ts';
import type { ProductWindowOpenCoordinator } from './window-opening.ts';

interface LifecycleHandlerOptions {
  readonly life: LifePort;
  readonly state: ProcessState;
  readonly links: DesktopLinks;
  readonly opening: ProductWindowOpenCoordinator;
  readonly record: RecordDiagnostic;
  readonly requestShutdown: RequestShutdown;
}

/** Answers what the system, the member and the process itself do to the runtime while it lives. */
export function installLifecycleHandlers(options: LifecycleHandlerOptions): void {
  const { life, state, links, opening, record, requestShutdown } = options;

  life.onOpenLink((link) => {
    link.cancel();
    // The link is handed over first, so one that comes during start-up still reaches the queue;
    // only the window has to wait for `activationReady`.
    if (links.enqueueRuntimeUrls([link.address]) && state.activationReady) opening.request();
  });
  life.onActivated(() => {
    if (state.activationReady) opening.request();
  });
  life.onQuitRequested((request) => {
    // A quit is cancelled until the shutdown is complete, and one that comes after that goes
    // through.
    if (state.shutdownCompleted) return;
    if (state.updater?.snapshot.phase === 'installing') state.updateQuitRequested = true;
    request.cancel();
    requestShutdown('app-quit', state.exitCode);
  });
  life.onChildGone(({ errorOutput, ...child }) => {
    // The raw output is split off from `child`, so only its redacted form is recorded, and an
    // empty one adds no field.
    record({
      level: 'error',
      component: 'desktop-shell',
      code: 'child-process-gone',
      attributes: { ...child, ...(errorOutput && { errorMessage: redactErrorOutput(errorOutput) }) },
    });
  });

  // Recorded before the shutdown is asked for. With these handlers in place Node does not end the
  // process itself, so the request has to.
  const dieInOrder = (code: string) => (error: unknown) => {
    record({ level: 'error', component: 'main', code, attributes: diagnosticErrorDetails(error) });
    requestShutdown('fatal-error', 1);
  };
  process.on('uncaughtException', dieInOrder('uncaught-exception'));
  process.on('unhandledRejection', dieInOrder('unhandled-rejection'));
  Object.assign(globalThis, { reportError: listenerFailureReporter(record) });
}

/** Records what a listener threw. The recorder has listeners too, so a failure while recording is dropped. */
export function listenerFailureReporter(record: RecordDiagnostic): (error: unknown) => void {
  let isRecording = false;
  return (error) => {
    if (isRecording) return;
    isRecording = true;
    try {
      record({
        level: 'error',
        component: 'main',
        code: 'listener-failed',
        attributes: diagnosticErrorDetails(error),
      });
    } finally {
      // Also resets after `record` throws; otherwise each later failure would be dropped.
      isRecording = false;
    }
  };
}
