/*
 * Settles what a run stands on before the application is built: its settings, its data folder, the
 * member's preferences and the diagnostics. The settings come first, because the other functions
 * take their paths from `userDataPath` in them. Diagnostics send each event to a bounded timeline
 * and the failures to a file of their own as well, while health samples have a separate recorder.
 */
import { chmodSync, mkdirSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import {
  DEVELOPMENT_AUTH_EMAIL_ENVIRONMENT_KEY,
  DEVELOPMENT_AUTH_PASSWORD_ENVIRONMENT_KEY,
  readDesktopApplicationEnvironment,
  readEmbeddedDesktopPublicEnvironment,
  type DesktopEnvironment,
  type DesktopMode,
} from '../../cloud/configuration.ts';
import { privateSessionFile } from '../../cloud/private-session-file.ts';
import type { DiagnosticEvent } from '../../contracts/diagnostics/events.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import type { Platform } from '../../../platform/ports.ts';
import { startLocalCrashReporter } from '../diagnostics/crash-capture.ts';
import { createBoundedDiagnosticFileSink } from '../diagnostics/file-sink.ts';
import { InterfaceHealthMonitor } from '../diagnostics/interface-health.ts';
import { readDiagnosticFailures } from '../diagnostics/previous-failures.ts';
import { DiagnosticRecorder } from '../diagnostics/recorder.ts';
import { createWatchedOutput } from '../diagnostics/watched-output.ts';
import { readDesktopIdentity, type DesktopIdentity } from '../identity/desktop-identity.ts';
import { resolveRuntimeUserDataPath } from '../identity/user-data-path.ts';
import { FileDesktopLocalePreferenceStore } from '../member/locale-preference.ts';
import { FilePalettePreferenceStore } from '../member/palette-preference.ts';
import { FileAuthEmailPreferenceStore } from '../member/sign-in-email.ts';
import { APPLICATION_SCHEMES } from '../window/app-scheme.ts';

const MEBIBYTE = 1024 * 1024;
/**
 * Used when the configuration names no service of its own.
 */
const FAVICON_SERVICE = 'https://t1.gstatic.com/faviconV2';

/** How this process was started; read once. */
export interface RunSettings {
  readonly mode: DesktopMode;
  /**
   * Can be true only in a packaged application.
   */
  readonly smoke: boolean;
  /** A smoke run that also shows its window. */
  readonly interactiveSmoke: boolean;
  /**
   * Undefined in a packaged application, whatever its environment says.
   */
  readonly testDataPath: string | undefined;
  readonly identity: DesktopIdentity;
  /** The public configuration of the build, in development the whole environment. */
  readonly environment: DesktopEnvironment;
  /**
   * The folder under which logs, crash dumps and private files of this run lie.
   */
  readonly userDataPath: string;
  /** Where the member's project folders lie. A test or smoke run has one of its own. */
  readonly homePath: string;
  /** Where the icons of connectors come from. */
  readonly faviconService: string;
  /** Serves the page in place of the built one, in development only. */
  readonly developmentPageUrl: string | undefined;
  readonly measuresPerformance: boolean;
}

export function readRunSettings({ host, places }: Platform): RunSettings {
  const { env } = process;
  const mode = host.packaged ? 'production' : 'development';
  const smoke = host.packaged && env['OSTREL_PACKAGED_STARTUP_SMOKE'] === '1';
  const configuration = readDesktopApplicationEnvironment({
    mode,
    runtimeEnvironment: env,
    embeddedEnvironment: readEmbeddedDesktopPublicEnvironment(places.application),
  });
  const identity = readDesktopIdentity(configuration);
  const smokeDataPath = env['OSTREL_PACKAGED_STARTUP_SMOKE_USER_DATA_PATH'];
  const testDataPath = host.packaged ? undefined : env['OSTREL_DEVELOPMENT_TEST_USER_DATA_PATH'];
  // The two optional paths are left out when their variables are not set: spreading `false` adds
  // no key.
  const userDataPath = resolveRuntimeUserDataPath({
    appDataPath: places.applicationData,
    directoryName: identity.userDataDirectoryName,
    packaged: host.packaged,
    packagedStartupSmoke: smoke,
    ...(smokeDataPath !== undefined && { packagedStartupSmokeUserDataPath: smokeDataPath }),
    ...(testDataPath !== undefined && { developmentTestUserDataPath: testDataPath }),
  });
  // `homePath` depends on the kind of run. With a `userDataPath` of /t/a, a test run lives in
  // /t/a.home beside it and a smoke run in /t/a/home inside it; otherwise it is the member's real
  // home. A test path and a smoke run cannot meet, since one needs an unpackaged application and
  // the other a packaged one.
  return {
    mode,
    smoke,
    interactiveSmoke: smoke && env['OSTREL_PACKAGED_STARTUP_SMOKE_WINDOW'] === 'interactive',
    testDataPath,
    identity,
    environment: withDevelopmentSignIn(configuration, identity),
    faviconService: configuration['OSTREL_FAVICON_SERVICE_URL'] ?? FAVICON_SERVICE,
    userDataPath,
    homePath:
      testDataPath !== undefined
        ? `${userDataPath}.home`
        : smoke
          ? path.join(userDataPath, 'home')
          : places.home,
    developmentPageUrl: env['SHELL_RENDERER_URL'],
    measuresPerformance: env['OSTREL_QA_PERFORMANCE'] === '1',
  };
}

/** Only the flavour that developers run against a local backend may sign in by itself. */
function withDevelopmentSignIn(
  configuration: DesktopEnvironment,
  identity: DesktopIdentity,
): DesktopEnvironment {
  if (identity.buildFlavor !== 'semilocal') return configuration;
  const keys = [DEVELOPMENT_AUTH_EMAIL_ENVIRONMENT_KEY, DEVELOPMENT_AUTH_PASSWORD_ENVIRONMENT_KEY];
  // The two sign-in values come from the process environment and replace those of the
  // configuration. A variable that is not set gives undefined, even where the configuration had a
  // value.
  return Object.freeze({
    ...configuration,
    ...Object.fromEntries(keys.map((key) => [key, process.env[key]])),
  });
}

/** Everything that the shell must know before it is ready. */
export function prepareShell({ life, sessions }: Platform, { identity, userDataPath }: RunSettings): void {
  // The mode given here counts only for folders that this call creates.
  mkdirSync(userDataPath, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  // A folder that exists keeps its mode, and whoever can enter it can drive the window.
  chmodSync(userDataPath, PRIVATE_FOLDER_MODE);
  // The folder exists and has its mode before the platform is told to use it.
  life.useDataFolder(userDataPath);
  life.useName(identity.safeStorageName);
  life.sandboxAllRenderers();
  sessions.declareSchemes(APPLICATION_SCHEMES);
}

export interface MemberPreferences {
  readonly locale: FileDesktopLocalePreferenceStore;
  readonly palette: FilePalettePreferenceStore;
  readonly email: FileAuthEmailPreferenceStore;
}

export function createMemberPreferences({ userDataPath }: RunSettings): MemberPreferences {
  const file = (name: string) => path.join(userDataPath, 'private', name);
  return {
    locale: new FileDesktopLocalePreferenceStore(file('locale-preference-v1.json')),
    palette: new FilePalettePreferenceStore(file('palette-preference-v1.json')),
    email: new FileAuthEmailPreferenceStore(privateSessionFile(file('auth-email-preference-v1.json'))),
  };
}

/**
 * Follows from what `createDiagnostics` returns, so a part added there appears here without a
 * second declaration.
 */
export type Diagnostics = ReturnType<typeof createDiagnostics>;

export function createDiagnostics(platform: Platform, { userDataPath }: RunSettings) {
  // Whoever read the output may go first, and that must not end the runtime.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
  const file = (name: string) => path.join(userDataPath, 'logs', name);
  const timeline = createBoundedDiagnosticFileSink({
    filePath: file('diagnostics.jsonl'),
    maxBytes: 4 * MEBIBYTE,
  });
  // Read before this run writes its own.
  const previousFailures = readDiagnosticFailures(file('failures.jsonl'));
  // A file apart from the timeline, so that a flood of ordinary events cannot use up the room for
  // failures. It holds 1 MiB, the timeline 4 MiB, which is 4,194,304 bytes.
  const failures = createBoundedDiagnosticFileSink({ filePath: file('failures.jsonl'), maxBytes: MEBIBYTE });
  const watched = createWatchedOutput(process.stdout);
  const recorder = new DiagnosticRecorder({
    capacity: 200,
    // The timeline gets every event. Ordinary ones then go to the watched standard output, while
    // errors and warnings go to the failure file and, as one line of JSON, to standard error.
    sink: (event) => {
      timeline(event);
      if (!isFailure(event)) return watched(event);
      failures(event);
      process.stderr.write(`${JSON.stringify(event)}\n`);
    },
  });

  // Needs the recorder to exist, because the crash reporter is given the id of this run.
  const crashDumpsEnabled = startLocalCrashReporter(platform.crashes, file('crashes'), recorder.runId);
  // Health reports have their own recorder and file, so that regular samples do not take up the
  // 200 places of the main one.
  const interfaceRecorder = new DiagnosticRecorder({
    capacity: 120,
    sink: createBoundedDiagnosticFileSink({ filePath: file('interface-health.jsonl'), maxBytes: MEBIBYTE }),
  });
  const interfaceHealth = new InterfaceHealthMonitor({
    crashDumpsEnabled,
    power: platform.power,
    readMetrics: () => platform.metrics.processes(),
    record: (request) => {
      interfaceRecorder.record(request);
      // Samples stay in the health file; any other health report goes to the main recorder too,
      // and from there to the timeline.
      if (request.code !== 'resource-sample') recorder.record(request);
    },
  });
  // The recorder exists before crash capture is tried, so the outcome can be told here. Capture
  // that is unavailable is a warning and therefore lands among the failures.
  recorder.record({
    level: crashDumpsEnabled ? 'info' : 'warning',
    component: 'interface-health',
    code: crashDumpsEnabled ? 'local-crash-capture-enabled' : 'local-crash-capture-unavailable',
  });
  return { recorder, interfaceHealth, previousFailures, timeline, failures };
}

function isFailure({ level }: DiagnosticEvent): boolean {
  // Warnings count as failures too, which decides what the next run reads back as
  // `previousFailures`.
  return level === 'error' || level === 'warning';
}
