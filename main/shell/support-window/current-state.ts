/*
 * Reads the live parts of the desktop start into the input of the snapshot builder, and decides
 * which recovery actions are possible right now. Nothing is cached, so each call reflects the
 * state at that moment. Service addresses leave only as short digests.
 */
import type { RuntimeDiagnosticsSnapshot } from '../../contracts/diagnostics/runtime-diagnostics.ts';
import { sha256 } from '../../support/digest.ts';
import type { DesktopStart } from '../startup/start-context.ts';
import { createRuntimeDiagnosticsSnapshot } from './snapshot.ts';

/**
 * The number asked of the recorder; the snapshot builder applies its own limit afterwards.
 */
const RECENT_EVENTS = 200;
const REFERENCE_LENGTH = 16;
/**
 * Phases in which recovery may be offered. Being listed is not enough, since a projection must be
 * there as well.
 */
const USABLE_DATA: ReadonlySet<string> = new Set(['fresh', 'stale', 'refreshing']);

/** The runtime as it is at this moment; whatever does not exist yet is told as absent. */
export function createCurrentRuntimeDiagnosticsSnapshot(start: DesktopStart): RuntimeDiagnosticsSnapshot {
  const { diagnostics, platform, settings, startup, state } = start;
  const { failures, interfaceHealth, previousFailures, recorder, timeline } = diagnostics;
  const cloud = state.application?.cloud ?? null;
  // Worked out once, so retry and restart cannot disagree within one snapshot.
  const recoverable = canRecoverRuntime(start);
  // Reloading is offered only if the current window's destroyed flag is exactly false. A missing
  // window manager or window gives undefined and so counts as unavailable.
  return createRuntimeDiagnosticsSnapshot({
    interfaceRecovery: state.windowManager?.recoverySnapshot ?? null,
    application: describeApplication(platform.host, settings),
    startup: startup.snapshot,
    harness: state.engine,
    cloud: cloud && cloud.session.snapshot,
    localData: cloud && cloud.localData.snapshot,
    bridge: null,
    updater: state.updater?.snapshot ?? null,
    actions: {
      reloadInterface: !state.shutdownStarted && state.windowManager?.currentWindow?.destroyed === false,
      retryRuntime: recoverable,
      restartOpenCode: recoverable,
    },
    recentEvents: recorder.snapshot(RECENT_EVENTS),
    history: {
      ...recorder.supportHistory(),
      persistence: { timelineWritable: timeline.isWritable(), failuresWritable: failures.isWritable() },
    },
    diagnosticUpload: state.uploader?.snapshot() ?? null,
    launcherRecords: state.launcherRecords?.recent() ?? [],
    interfaceHealth: interfaceHealth.snapshot(),
    previousRunFailures: previousFailures,
  });
}

/** The agent engine can be started anew only for a member whose data is there. */
function canRecoverRuntime({ state }: DesktopStart): boolean {
  // Tested first because the lines below read the application's cloud without a null check.
  if (state.shutdownStarted || !state.application) return false;
  const { localData, session } = state.application.cloud;
  const { phase, selectedOrganizationId } = session.snapshot;
  if (phase !== 'authenticated' || selectedOrganizationId === null) return false;
  const data: { readonly phase: string; readonly projection?: unknown } = localData.snapshot;
  // The phase fresh with a null projection is refused, and so is activating with a projection;
  // fresh with an empty object passes.
  return USABLE_DATA.has(data.phase) && Boolean(data.projection);
}

function describeApplication(
  host: DesktopStart['platform']['host'],
  { environment, identity }: DesktopStart['settings'],
): RuntimeDiagnosticsSnapshot['application'] {
  return {
    version: host.applicationVersion,
    platform: host.system,
    architecture: host.architecture,
    packaged: host.packaged,
    buildFlavor: identity.buildFlavor,
    shellVersion: host.shellVersion,
    hostRuntimeVersion: host.scriptRuntimeVersion,
    osRelease: host.release,
    controlPlaneRef: diagnosticEndpointRef(environment['SUPABASE_URL']),
    inferenceGatewayRef: diagnosticEndpointRef(environment['OSTREL_INFERENCE_GATEWAY_URL']),
  };
}

/** Tells whether two runtimes use the same service without telling which. */
export function diagnosticEndpointRef(address: string | undefined): string | null {
  // URL.parse gives null for text that is no address instead of throwing, so a bad setting shows
  // as an absent reference.
  const url = address ? URL.parse(address) : null;
  // Only the origin goes into the digest, so different paths on one host give the same reference,
  // while another scheme, host or port changes it.
  return url && sha256(url.origin).slice(0, REFERENCE_LENGTH);
}
