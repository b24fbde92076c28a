/*
 * Builds the OpenCode runtime with its sidecar supervisor and the ports it needs, and turns their
 * events into diagnostic records. The model catalogue waits: its module is imported and its cache
 * created when a snapshot is first asked for, and later snapshots share that result. The abort
 * signal reaches both the startup watch and the catalogue.
 */
import path from 'node:path';
import process from 'node:process';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import type { DiagnosticLevel } from '../contracts/diagnostics/events.ts';
import { startupWatchAfterwards } from '../engine/policy-roots.ts';
import { DesktopOpenCodeRuntime } from '../engine/runtime.ts';
import {
  OpenCodeSidecarSupervisor,
  ProcessSidecarLauncher,
  UserModeOpenCodeHostIsolation,
  type SidecarEvent,
} from '../engine/supervision.ts';
import { once } from '../support/once.ts';
import type { ProductionApplicationOptions } from './options.ts';
import { createOfficePorts, type OfficeOptions } from './office.ts';

const MAX_RESTARTS = 1;

interface EngineOptions extends OfficeOptions {
  readonly appVersion: string;
  readonly homePath: string;
  readonly modelCatalogueUrl: string | undefined;
  readonly hostEnvironment: ProductionApplicationOptions['hostEnvironment'];
}

/** Starts no program: the login shell, the model catalogue and the engine's code are asked for at the first activation. */
export function createEngineRuntime(options: EngineOptions, signal: AbortSignal): DesktopOpenCodeRuntime {
  const { artifactPlatform: platform, record } = options;
  // Two systems are told apart: `windows-x64` is Windows, and any other artifact platform counts
  // as macOS.
  const system = platform === 'windows-x64' ? 'windows' : 'macos';
  const modelCatalog = once(() => createModelCatalogue(options, signal));
  const component = 'opencode-harness';
  const sidecar = new OpenCodeSidecarSupervisor({
    launcher: new ProcessSidecarLauncher(system),
    // `state` comes after the spread, so the event's own state wins over a detail of the same
    // name.
    record: (event) =>
      record({
        level: levelOf(event),
        component: 'opencode-sidecar',
        code: event.event,
        attributes: { ...event.detail, state: event.state },
      }),
  });
  // A command can halt or kill the engine, which watches over startup files while commands run.
  void startupWatchAfterwards(options.userDataPath, options.homePath).standBy(signal);
  return new DesktopOpenCodeRuntime({
    ...options.harnessResourcePaths,
    platform,
    desktopVersion: options.appVersion,
    homePath: options.homePath,
    commandSandbox: process.env['OSTREL_BUBBLEWRAP'],
    maxRestarts: MAX_RESTARTS,
    sidecar,
    hostIsolation: new UserModeOpenCodeHostIsolation(system),
    hostEnvironment: options.hostEnvironment,
    modelCatalog: { snapshot: async () => (await modelCatalog())?.snapshot() ?? null },
    ...createOfficePorts(options),
    onPrivateRuntimeDiagnostic: ({ code, reason }) =>
      record({
        level: code === 'private-runtime-invalid' ? 'error' : 'warning',
        component,
        code,
        attributes: { reason },
      }),
    onActivationFailure: (cause) =>
      record({ level: 'error', component, code: 'activation-failed', attributes: safeErrorDetails(cause) }),
    onToolsOmitted: (count) =>
      record({ level: 'warning', component, code: 'connector-tools-omitted', attributes: { count } }),
  });
}

async function createModelCatalogue(
  { modelCatalogueUrl: url, userDataPath, record }: EngineOptions,
  signal: AbortSignal,
) {
  // Without an address there is no catalogue. The snapshot port above turns this null into a null
  // snapshot, so a missing address is not a failure.
  if (url === undefined) return null;
  const { DesktopModelCatalogCache } = await import('../governance/public-models.ts');
  return new DesktopModelCatalogCache({
    path: path.join(userDataPath, 'model-catalog', 'models.json'),
    url,
    signal,
    // The code is taken out of the attributes and doubles as the test for severity: one that ends
    // in `failed` is an error, the rest are information.
    onDiagnostic: ({ code, ...attributes }) =>
      record({
        level: code.endsWith('failed') ? 'error' : 'info',
        component: 'model-catalog',
        code,
        attributes,
      }),
  });
}

function levelOf({ event, detail }: SidecarEvent): DiagnosticLevel {
  // An exit counts as a crash unless `expected` is exactly true, so a detail without that field
  // gives an error too. An expected exit with `forced` true gives a warning, and without it
  // information.
  const isCrash = event === 'exited' && detail['expected'] !== true;
  if (isCrash || event === 'startup-failed' || event === 'stop-abandoned') return 'error';
  return detail['forced'] === true ? 'warning' : 'info';
}
