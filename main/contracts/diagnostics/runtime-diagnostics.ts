/*
 * Defines what runtime diagnostics exchange: channel names, the actions with the form of their
 * result, and a zod schema for the whole snapshot. The snapshot is put together from the small
 * schemas above it, and the exported types are inferred from the schemas, so a change to one
 * changes both the check and the type. These are plain objects: parsing drops unknown fields
 * instead of refusing them. An optional section may be missing, while one that is only nullable
 * must be present, if only as null.
 */
import { z } from 'zod';

export const RUNTIME_DIAGNOSTICS_CHANNELS = {
  load: 'runtime-diagnostics:load',
  action: 'runtime-diagnostics:action',
  changed: 'runtime-diagnostics:changed',
} as const;

/**
 * The one list of actions: the type below is its union, so a new entry widens it at once. The
 * snapshot's `actions` holds flags for reloading, retrying and restarting; the last two entries
 * have none there.
 */
export const RUNTIME_DIAGNOSTICS_ACTIONS = [
  'reload-interface',
  'retry-runtime',
  'restart-opencode',
  'open-log-folder',
  'copy-support-report',
] as const;
export type RuntimeDiagnosticsAction = (typeof RUNTIME_DIAGNOSTICS_ACTIONS)[number];

/**
 * The snapshot schema takes this number as a literal, so a snapshot that carries another one fails
 * to parse.
 */
export const RUNTIME_DIAGNOSTICS_SCHEMA_VERSION = 1;
/**
 * A longer list is refused, not shortened: with 201 recent events the whole snapshot fails, so its
 * builder has to cut the list first. The limit on launcher records works the same way.
 */
export const MAX_RUNTIME_EVENTS = 200;
export const MAX_LAUNCHER_RECORDS = 20;

const text = z.string();
const number = z.number();
const flag = z.boolean();
/**
 * Null stands for "no value", but the key stays required unless `.optional()` is added where this
 * is used.
 */
const nullableText = text.nullable();
const nullableNumber = number.nullable();

/**
 * Values are flat: a nested object or a list as an attribute fails the parse.
 */
const attributes = z.record(text, z.union([text, number, flag, z.null()]));
/**
 * The form used in `recentEvents`. `recordedAt` is any string here; nothing checks that it is a
 * date.
 */
const event = z.object({
  sequence: number,
  runId: text.optional(),
  recordedAt: text,
  level: z.enum(['debug', 'info', 'warning', 'error']),
  component: text,
  code: text,
  attributes: attributes.optional(),
});
/**
 * Replaces the optional `attributes` with a required one, so an event without any must carry an
 * empty object. Navigation, failures and the failures of the previous run take this form.
 */
const describedEvent = event.extend({ attributes });

/**
 * Each measure can be null by itself, so a sample stays valid when one figure is lacking:
 * `gpuResidentKiB: null` passes, leaving the key out does not.
 */
export const interfaceResourceSampleSchema = z.object({
  recordedAt: text,
  mainResidentKiB: nullableNumber,
  rendererResidentKiB: nullableNumber,
  gpuResidentKiB: nullableNumber,
  mainCpuPercent: nullableNumber,
  rendererCpuPercent: nullableNumber,
  gpuCpuPercent: nullableNumber,
});

/**
 * The samples of the last crash are a list of their own, apart from the current `samples`, so
 * replacing the current ones need not touch them. Without a crash `lastCrash` is null, not absent.
 */
export const interfaceHealthSnapshotSchema = z.object({
  phase: z.enum([
    'not-created',
    'loading',
    'document-loaded',
    'responsive',
    'unresponsive',
    'crashed',
    'closed',
  ]),
  crashDumpsEnabled: flag,
  samples: z.array(interfaceResourceSampleSchema).readonly(),
  lastCrash: z
    .object({
      recordedAt: text,
      reason: text,
      exitCode: number,
      samples: z.array(interfaceResourceSampleSchema).readonly(),
    })
    .nullable(),
});

/** The state of the runtime as its diagnostics window and a support report show it. */
export const RuntimeDiagnosticsSnapshotSchema = z.object({
  schemaVersion: z.literal(RUNTIME_DIAGNOSTICS_SCHEMA_VERSION),
  history: z
    .object({
      runId: text,
      startedAt: text,
      totalEvents: number,
      recentEventCapacity: number,
      failureCapacity: number,
      sinkFailures: number,
      persistence: z.object({ timelineWritable: flag, failuresWritable: flag }).optional(),
      navigation: z.array(describedEvent).readonly().optional(),
      failures: z.array(describedEvent.extend({ occurrences: number, firstSeenAt: text })).readonly(),
    })
    .optional(),
  previousRunFailures: z.array(describedEvent).readonly().optional(),
  interfaceRecovery: z.object({ phase: text, attempts: number }).nullable().optional(),
  launcherRecords: z
    .array(
      z.object({
        at: text,
        outcome: text,
        version: text.optional(),
        fallback: text.optional(),
        kind: text.optional(),
        area: text.optional(),
        stage: text.optional(),
        ms: number.optional(),
      }),
    )
    .max(MAX_LAUNCHER_RECORDS)
    .readonly()
    .optional(),
  diagnosticUpload: z.object({ queued: number, dropped: number, lastOutcome: text }).nullable().optional(),
  capturedAt: text,
  application: z.object({
    version: text,
    platform: z.enum(['darwin', 'win32']),
    architecture: text,
    packaged: flag,
    buildFlavor: z.enum(['release', 'staging', 'semilocal']).optional(),
    shellVersion: text.optional(),
    hostRuntimeVersion: text.optional(),
    osRelease: text.optional(),
    controlPlaneRef: nullableText.optional(),
    inferenceGatewayRef: nullableText.optional(),
  }),
  startup: z.object({ phase: text, reasonCode: nullableText, enteredAt: text, sequence: number }),
  harness: z
    .object({
      phase: text,
      reasonCode: nullableText,
      enteredAt: text,
      sequence: number,
      generation: number,
      generationMeaning: z.literal('successful-harness-activations').optional(),
      sidecarGeneration: nullableNumber.optional(),
      nativeTools: z.enum(['unverified', 'checking', 'ready', 'failed']).optional(),
      cliVersion: nullableText,
      sdkVersion: nullableText,
    })
    .nullable(),
  cloud: z
    .object({
      phase: text,
      errorCode: nullableText,
      authenticated: flag,
      organizationSelected: flag,
      organizationCount: number,
    })
    .nullable(),
  localData: z
    .object({
      phase: text,
      errorCode: nullableText,
      projectionReady: flag,
      durableStateReady: flag.optional(),
    })
    .nullable(),
  bridge: z
    .object({
      enabled: flag,
      started: flag,
      activeRequests: number,
      eventStreams: number,
      pendingPairings: number,
      pendingResumes: number,
      trustedBrowsers: number,
      authorizedSessions: number,
    })
    .nullable(),
  updater: z
    .object({
      phase: text,
      errorCode: nullableText,
      currentVersion: text,
      availableVersion: nullableText,
    })
    .nullable(),
  interfaceHealth: interfaceHealthSnapshotSchema.optional(),
  actions: z.object({ reloadInterface: flag.optional(), retryRuntime: flag, restartOpenCode: flag }),
  recentEvents: z.array(event).max(MAX_RUNTIME_EVENTS).readonly(),
});
export type RuntimeDiagnosticsSnapshot = z.infer<typeof RuntimeDiagnosticsSnapshotSchema>;
/**
 * Inferred from the looser `event`, so readers must allow for missing `attributes` and `runId`.
 */
export type RuntimeDiagnosticsEvent = z.infer<typeof event>;

export interface RuntimeDiagnosticsActionResult {
  readonly ok: boolean;
  readonly code: string;
}
