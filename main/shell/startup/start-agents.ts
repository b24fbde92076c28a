import type { ProductionDesktopApplication } from '../../composition/application.ts';
import { classifyDiagnosticError } from '../../contracts/diagnostics/identifiers.ts';
import type { DesktopStart } from './start-context.ts';

/** Loads the agents' code and has the engine started. Never rejects: the log and the engine's status tell of a failure. */
export async function startAgents(
  { diagnostics, startup, state }: DesktopStart,
  { agents, engine, cloud }: ProductionDesktopApplication,
): Promise<void> {
  if (state.shutdownStarted) return;
  // For a member the engine is started with their organization's policy; for nobody it need not wait for that code.
  const isForNobody = !state.hasStoredSession && cloud.session.snapshot.phase === 'signed_out';
  const signedOutStart =
    isForNobody && agents.current === null
      ? engine.startLocal(null, startup.signal).catch((error: unknown) => {
          if (state.shutdownStarted) return;
          diagnostics.recorder.record({
            level: 'error',
            component: 'opencode-harness',
            code: 'local-startup-failed',
            attributes: { ...classifyDiagnosticError(error) },
          });
        })
      : null;
  await Promise.allSettled([signedOutStart, agents.load()]);
}
