/*
 * Turns the collected state into the one frozen object that is shown and copied. Small describe
 * functions each pick named fields from one part of the input, so a field newly added to a source
 * is not told until it is named here. Event attributes pass through the sanitizer, lists are cut
 * to their last entries, and sensitive values such as the user or the projection are reduced to
 * flags. Parts that the input type already shapes for the snapshot, such as the application and
 * the actions, go through as they are.
 */
import { sanitizeAttributes } from '../../contracts/diagnostics/attributes.ts';
import type { DiagnosticEvent } from '../../contracts/diagnostics/events.ts';
import {
  MAX_LAUNCHER_RECORDS,
  MAX_RUNTIME_EVENTS,
  RUNTIME_DIAGNOSTICS_SCHEMA_VERSION,
  type RuntimeDiagnosticsSnapshot,
} from '../../contracts/diagnostics/runtime-diagnostics.ts';
import type { StartupSnapshot } from '../../contracts/desktop/startup.ts';
import type { DesktopSessionSnapshot } from '../../cloud/session.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import type { UpdaterSnapshot } from '../../updates/snapshot.ts';
import type { InterfaceHealthSnapshot } from '../diagnostics/interface-health.ts';
import type { LauncherRecord } from '../diagnostics/launcher/records.ts';
import type { StoredDiagnosticEvent } from '../diagnostics/previous-failures.ts';
import type { SupportHistory } from '../diagnostics/recorder.ts';
import type { RecoverySnapshot } from '../window/recovery.ts';
import type { EngineState } from './engine.ts';

/**
 * Applies separately to the failures of this run and to those of the previous one.
 */
const MAX_FAILURES = 100;
const MAX_NAVIGATION = 12;

interface LocalDataState {
  readonly phase: string;
  readonly errorCode?: string;
  readonly projection?: unknown;
  readonly durableStateReady?: boolean;
}

/**
 * The type of a snapshot field without null and undefined, so that the input can state for itself
 * where null is allowed.
 */
type Told<Key extends keyof RuntimeDiagnosticsSnapshot> = NonNullable<RuntimeDiagnosticsSnapshot[Key]>;

interface RuntimeDiagnosticsInput {
  readonly application: Told<'application'>;
  readonly startup: StartupSnapshot;
  readonly harness: EngineState | null;
  readonly cloud: DesktopSessionSnapshot | null;
  readonly localData: LocalDataState | null;
  readonly bridge: Told<'bridge'> | null;
  readonly updater: UpdaterSnapshot | null;
  readonly actions: Told<'actions'>;
  readonly recentEvents: readonly DiagnosticEvent[];
  readonly history: SupportHistory & {
    readonly persistence: { readonly timelineWritable: boolean; readonly failuresWritable: boolean };
  };
  readonly previousRunFailures: readonly StoredDiagnosticEvent[];
  readonly diagnosticUpload: Told<'diagnosticUpload'> | null;
  readonly launcherRecords: readonly LauncherRecord[];
  readonly interfaceHealth: InterfaceHealthSnapshot;
  readonly interfaceRecovery: RecoverySnapshot | null;
  /**
   * Lets a caller set the time of capture; otherwise timestamp is called with undefined.
   */
  readonly now?: Clock;
}

/**
 * What the support window and the support report show: bounded, and cleaned once more on the way out. The fields stand
 * in the order in which a report is read.
 */
export function createRuntimeDiagnosticsSnapshot(input: RuntimeDiagnosticsInput): RuntimeDiagnosticsSnapshot {
  const { interfaceRecovery, launcherRecords, now, startup } = input;
  // Slicing from the end keeps the last entries: of 130 previous failures the first 30 are
  // dropped, and a list within the limit stays whole. Interface recovery and launcher records are
  // left out when there are none, while other absent parts appear as null. The freezing is deep
  // and also reaches objects passed through unchanged, such as actions and interfaceHealth, so the
  // caller must not alter them afterwards.
  return freeze({
    schemaVersion: RUNTIME_DIAGNOSTICS_SCHEMA_VERSION,
    history: describeHistory(input.history),
    previousRunFailures: input.previousRunFailures.slice(-MAX_FAILURES).map(describeFailure),
    ...(interfaceRecovery && { interfaceRecovery }),
    ...(launcherRecords.length > 0 && {
      launcherRecords: launcherRecords.slice(-MAX_LAUNCHER_RECORDS).map(describeRecord),
    }),
    diagnosticUpload: input.diagnosticUpload,
    capturedAt: timestamp(now),
    application: input.application,
    startup: {
      phase: startup.phase,
      reasonCode: startup.reasonCode ?? null,
      enteredAt: startup.enteredAt,
      sequence: startup.sequence,
    },
    harness: input.harness && describeEngine(input.harness),
    cloud: input.cloud && describeSession(input.cloud),
    localData: input.localData && describeLocalData(input.localData),
    bridge: input.bridge,
    updater: input.updater && describeUpdater(input.updater),
    interfaceHealth: input.interfaceHealth,
    actions: input.actions,
    recentEvents: input.recentEvents.slice(-MAX_RUNTIME_EVENTS).map(describeEvent),
  });
}

function describeEvent(event: StoredDiagnosticEvent) {
  // The run id and the attributes appear only if the event has them, so no key with an undefined
  // value arises.
  const { attributes, code, component, level, recordedAt, runId, sequence } = event;
  return {
    sequence,
    ...(runId !== undefined && { runId }),
    recordedAt,
    level,
    component,
    code,
    ...(attributes && { attributes: sanitizeAttributes(attributes) }),
  };
}

function describeFailure(event: StoredDiagnosticEvent) {
  // Unlike a plain event, a failure has its attributes key in every case; this later key replaces
  // the one from the spread.
  return { ...describeEvent(event), attributes: sanitizeAttributes(event.attributes ?? {}) };
}

/**
 * Navigation entries and failures share one shape, but only failures add how often and since when
 * they occurred.
 */
function describeHistory(history: RuntimeDiagnosticsInput['history']) {
  return {
    runId: history.runId,
    startedAt: history.startedAt,
    totalEvents: history.totalEvents,
    recentEventCapacity: history.recentEventCapacity,
    failureCapacity: history.failureCapacity,
    sinkFailures: history.sinkFailures,
    persistence: history.persistence,
    navigation: history.navigation.slice(-MAX_NAVIGATION).map(describeFailure),
    failures: history.failures.slice(-MAX_FAILURES).map((failure) => ({
      ...describeFailure(failure),
      occurrences: failure.occurrences,
      firstSeenAt: failure.firstSeenAt,
    })),
  };
}

function describeRecord({ at, outcome, version, fallback, kind, area, stage, ms }: LauncherRecord) {
  return { at, outcome, version, fallback, kind, area, stage, ms };
}

function describeEngine({ diagnostics, snapshot }: EngineState) {
  // The optional engine fields get explicit values, null or unverified, so a reader can tell that
  // nothing was reported.
  return {
    phase: snapshot.phase,
    reasonCode: snapshot.reasonCode ?? null,
    enteredAt: snapshot.enteredAt,
    sequence: snapshot.sequence,
    generation: diagnostics.generation,
    generationMeaning: 'successful-harness-activations' as const,
    sidecarGeneration: diagnostics.sidecarGeneration ?? null,
    nativeTools: diagnostics.nativeTools ?? ('unverified' as const),
    cliVersion: diagnostics.cliVersion,
    sdkVersion: diagnostics.sdkVersion,
  };
}

function describeSession({
  errorCode,
  organizations,
  phase,
  selectedOrganizationId,
  user,
}: DesktopSessionSnapshot) {
  // Identifiers stay behind. A session in the phase authenticated with the user ann, no
  // organizations and the selection one is told as authenticated and selected, with a count of 0.
  return {
    phase,
    errorCode: errorCode ?? null,
    authenticated: phase === 'authenticated' && user !== null,
    organizationSelected: selectedOrganizationId !== null,
    organizationCount: organizations.length,
  };
}

function describeLocalData({ durableStateReady = false, errorCode, phase, projection }: LocalDataState) {
  // Only the presence of the projection is told, never its content; an empty object counts as
  // ready.
  return { phase, errorCode: errorCode ?? null, projectionReady: Boolean(projection), durableStateReady };
}

function describeUpdater({ availableVersion, currentVersion, errorCode, phase }: UpdaterSnapshot) {
  return { phase, errorCode: errorCode ?? null, currentVersion, availableVersion };
}

function freeze<Value>(value: Value): Value {
  // Parts are frozen before their owner, and primitives and null end the descent. The value must
  // not contain a cycle, because parts already visited are not remembered.
  if (typeof value === 'object' && value !== null) for (const part of Object.values(value)) freeze(part);
  return Object.freeze(value);
}
