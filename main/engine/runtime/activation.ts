/*
 * Gathers what an engine needs before it can be launched and returns it as launch options together
 * with the later checks and the cleanup. Control runs in a fixed order: files on disk, then the
 * isolation lease, then the configuration, which is compiled for the platform the lease names. A
 * local request takes the same path but skips the compiler, the model catalogue and the gateway
 * destinations. The caller's progress object is updated in place along the way, so it stays
 * meaningful when a step throws. After the launch the caller runs confirm with the live connection
 * and calls scrub when the configuration should go.
 */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { ensurePrivateFolder } from '../../support/private-file.ts';
import { loadOpenCodeRuntimeArtifact, type OpenCodeRuntimeArtifact } from '../artifacts/engine.ts';
import { loadPythonRuntime, type PythonRuntime } from '../artifacts/python.ts';
import type { OpenCodeIsolationLease } from '../isolation/types.ts';
import { isLoopbackDestination } from '../isolation/user-mode.ts';
import {
  materializeOpenCodeConfiguration,
  scrubOpenCodeConfiguration,
} from '../private-files/configuration.ts';
import {
  sealGlobalDependencyInstallGuard,
  verifyGlobalDependencyInstallGuard,
} from '../private-files/install-guard.ts';
import { prepareOpenCodePrivateRuntime } from '../private-files/layout.ts';
import { CONFIG_FILE_NAME, type PrivateRuntimeLayout } from '../private-files/names.ts';
import { buildToolEnvironment, enginePythonEnvironment } from '../process/environment.ts';
import type { SidecarLaunchOptions } from '../process/launch-options.ts';
import type { SidecarConnection } from '../process/supervisor.ts';
import {
  compileRuntimeConfiguration,
  localOpenCodeConfiguration,
  requireTrustedPluginPath,
} from './configuration.ts';
import { DesktopOpenCodeRuntimeError } from './failures.ts';
import { runtimeModelCatalogPath } from './model-catalogue.ts';
import { prepareNativeSearch, verifyNativeSearch } from './native-search.ts';
import { privateRuntimeDirectory } from './scope.ts';
import { engineToolPolicy, unique } from './tool-policy.ts';
import type {
  ActivationRequest,
  BuiltinSkills,
  CompiledEngineConfig,
  DesktopOpenCodeRuntimeOptions,
  Environment,
  GovernedActivation,
  NativeToolStatus,
  OAuthProvider,
} from './types.ts';

/** Where a model is reached that the member pays for through their own OpenAI account. */
const OPENAI_ACCOUNT_ORIGINS = ['https://auth.openai.com', 'https://chatgpt.com'];

/** What the support window shows of an activation, also of one that fails half-way. */
export interface ActivationProgress {
  /**
   * Goes from checking to unverified once the search tool is prepared, and reaches ready only in
   * confirm, after the running engine has used it. A throw leaves the last value standing, which
   * shows how far the activation came.
   */
  nativeTools: NativeToolStatus;
  /**
   * Filled in as soon as the artifact has loaded, so a failure in any later step still shows which
   * versions were involved.
   */
  cliVersion: string | null;
  sdkVersion: string | null;
}

/**
 * Owned by the caller once returned: from then on, revoking the lease in the options and calling
 * scrub are no longer done here.
 */
export interface PreparedLaunch {
  readonly options: SidecarLaunchOptions;
  /** Null for the local engine. */
  readonly config: CompiledEngineConfig | null;
  readonly sdkVersion: string;
  /**
   * Empty unless a usable model signs in through an OpenAI account.
   */
  readonly oauthProviders: readonly OAuthProvider[];
  readonly pythonEnvironment: Environment;
  readonly toolEnvironment: Environment;
  /** The checks that need the running engine. */
  confirm(connection: SidecarConnection): Promise<void>;
  scrub(): Promise<void>;
}

type Options = DesktopOpenCodeRuntimeOptions;
type GovernedRequest = Extract<ActivationRequest, { mode: 'governed' }>;

/** Everything on disk that an engine runs with. */
interface Companions {
  readonly artifact: OpenCodeRuntimeArtifact;
  readonly ripgrep: string;
  readonly python: PythonRuntime | undefined;
  /**
   * Undefined as a whole without a Python runtime. With one, the root is known in every mode, but
   * the directory is set only when the gateway manages capabilities.
   */
  readonly pythonBase: { readonly root: string; readonly directory: string | undefined } | undefined;
  readonly layout: PrivateRuntimeLayout;
  readonly skills: Awaited<ReturnType<BuiltinSkills>> | undefined;
  /**
   * Undefined for the local engine, and also for a governed one when the catalogue has no snapshot
   * to offer.
   */
  readonly catalogPath: string | undefined;
}

/** All of an activation up to the launch. A failure leaves neither a lease nor a configuration behind. */
export async function prepareLaunch(
  options: Options,
  request: ActivationRequest,
  progress: ActivationProgress,
  signal: AbortSignal,
): Promise<PreparedLaunch> {
  const governed = request.mode === 'governed' ? request : null;
  // Comes before any file or lease is touched, so a bad plugin path fails with nothing to undo.
  if (governed) requireTrustedPluginPath(governed.context);
  // Requested here but awaited only when the launch options are built, so a slow lookup can
  // overlap with the preparation of the files.
  const hostEnvironment = options.hostEnvironment();
  const companions = await prepareCompanions(options, request, progress, signal);
  const { artifact, layout, python, pythonBase, catalogPath } = companions;
  // Stands outside the try block because a failure here has produced no lease to revoke and no
  // configuration to scrub. From the next step on, both may exist.
  const lease = await prepareIsolation(options, request, companions, signal);
  const scrub = () => scrubOpenCodeConfiguration(layout);
  try {
    // Null for a local request, which is what makes the launch below fall back to the fixed local
    // configuration and leave out the model catalogue.
    const compiled = governed && (await compile(options, governed, companions, lease));
    // Passes on how many tools were left out, not their names, and stays silent when there were
    // none.
    if (compiled?.omittedToolNames.length) options.onToolsOmitted(compiled.omittedToolNames.length);
    // The properties are evaluated from top to bottom, so the configuration is already on disk
    // when the catalogue is written and the host environment is awaited. If either of those fails,
    // the catch block has a file to remove.
    const launch: SidecarLaunchOptions = {
      executablePath: artifact.executablePath,
      workingDirectory: layout.homeDirectory,
      privateRuntimeDirectory: layout.runtimeDirectory,
      databasePath: layout.databasePath,
      configuration: await materializeOpenCodeConfiguration(
        layout,
        compiled?.json ?? localOpenCodeConfiguration(),
        signal,
      ),
      modelCatalogPath:
        compiled && catalogPath !== undefined
          ? await runtimeModelCatalogPath(
              catalogPath,
              compiled.config.enabled_providers,
              layout.runtimeDirectory,
              signal,
            )
          : undefined,
      // "~" in an agent's command must be the home whose key folders the tool policy protects.
      hostEnvironment: { ...(await hostEnvironment), HOME: options.homePath },
      nativeToolDirectory: path.dirname(companions.ripgrep),
      pythonRuntime: python,
      pythonBaseDirectory: pythonBase?.directory,
      privateEnvironment: governed?.context.privateEnvironment ?? {},
      privatePathPrefix: governed?.context.privatePathPrefix ?? layout.homeDirectory,
      expectedVersion: artifact.manifest.opencode_version,
      maxRestarts: options.maxRestarts,
      isolationLease: lease,
    };
    return {
      options: launch,
      config: compiled?.config ?? null,
      sdkVersion: artifact.manifest.sdk_version,
      oauthProviders:
        governed && usesOpenAiAccount(governed.configuration)
          ? [{ providerId: 'openai', methodIndex: 1 }]
          : [],
      pythonEnvironment: enginePythonEnvironment(python, pythonBase?.directory, layout.runtimeDirectory),
      toolEnvironment: buildToolEnvironment(launch),
      // The guard is sealed before the search tool is tried and verified after it, so the
      // verification also covers what happens during that trial. A throw from the search leaves
      // nativeTools at checking.
      async confirm(connection) {
        await sealGlobalDependencyInstallGuard(layout);
        progress.nativeTools = 'checking';
        await verifyNativeSearch(connection, layout.homeDirectory, signal);
        progress.nativeTools = 'ready';
        await verifyGlobalDependencyInstallGuard(layout);
      },
      scrub,
    };
  } catch (error) {
    // The lease goes first, so it is given up even if scrubbing hangs or fails. An error from
    // scrubbing is dropped so that the caller sees the one that caused the failure.
    lease.revoke();
    await scrub().catch(() => undefined);
    throw error;
  }
}

async function prepareCompanions(
  options: Options,
  request: ActivationRequest,
  progress: ActivationProgress,
  signal: AbortSignal,
): Promise<Companions> {
  const isGoverned = request.mode === 'governed';
  // Decides together about the Python base directory and the built-in skills. A local request
  // never manages capabilities.
  const managesCapabilities = isGoverned && request.configuration.gateway.capabilityManagement !== undefined;
  const artifact = await loadOpenCodeRuntimeArtifact(options, signal);
  progress.cliVersion = artifact.manifest.opencode_version;
  progress.sdkVersion = artifact.manifest.sdk_version;
  progress.nativeTools = 'checking';
  const ripgrep = await prepareNativeSearch(options, signal);
  progress.nativeTools = 'unverified';

  // Without a Python runtime the base folder is neither created nor started, and the engine runs
  // without one.
  const python = await loadPythonRuntime(options, signal);
  let pythonBase: Companions['pythonBase'];
  if (python) {
    await ensurePrivateFolder(options.pythonBase.root);
    // Resolving a path fails when it does not exist, so the folder has to be created first.
    const root = await realpath(options.pythonBase.root);
    pythonBase = {
      root,
      directory: managesCapabilities ? path.join(root, options.pythonBase.folderName(python)) : undefined,
    };
    if (isGoverned && !managesCapabilities) options.pythonBase.keepAccountBases();
    options.pythonBase.start(python);
  }

  // The isolation admits no path through a link, and the member's data folder may lie behind one.
  await ensurePrivateFolder(path.dirname(options.runtimeRootDirectory));
  // Only the parent is resolved, because the runtime root itself may not exist yet. With /data
  // linked to /real, a root of /data/harness/opencode becomes /real/harness/opencode. Layout and
  // skills are both built on the resolved path, so no link remains in the part above them.
  const harness = await realpath(path.dirname(options.runtimeRootDirectory));
  const runtimeRoot = path.join(harness, path.basename(options.runtimeRootDirectory));
  const layout = await prepareOpenCodePrivateRuntime(
    privateRuntimeDirectory(runtimeRoot, request.scope),
    signal,
    (reason) => options.onPrivateRuntimeDiagnostic({ code: 'private-runtime-repaired', reason }),
  );
  // Lies beside the runtime root, not inside a scope's own folder, so different accounts are given
  // the same skills location.
  const skills = managesCapabilities
    ? await options.builtinSkills(path.join(harness, 'skills'), signal)
    : undefined;
  const catalogPath = isGoverned ? (await options.modelCatalog.snapshot())?.path : undefined;
  return { artifact, ripgrep, python, pythonBase, layout, skills, catalogPath };
}

async function prepareIsolation(
  options: Options,
  request: ActivationRequest,
  companions: Companions,
  signal: AbortSignal,
): Promise<OpenCodeIsolationLease> {
  const { artifact, layout, ripgrep, skills } = companions;
  const governed = request.mode === 'governed' ? request : null;
  // A local request has no destinations, which leaves both URL lists in the lease request empty.
  const destinations = governed ? gatewayDestinations(governed.configuration) : [];
  // The destinations are split by one test, so each lands in exactly one list: a local model on a
  // loopback address is approved as loopback, a remote gateway as a gateway URL. Loopback
  // addresses from the context are added without passing that test.
  const lease = await options.hostIsolation.prepare({
    organizationId: request.scope?.organizationId ?? null,
    executablePath: artifact.executablePath,
    executableSha256: artifact.sha256,
    runtimeDirectory: layout.runtimeDirectory,
    workingDirectory: layout.homeDirectory,
    configurationDirectory: layout.configDirectory,
    configurationFilePath: path.join(layout.configDirectory, CONFIG_FILE_NAME),
    databasePath: layout.databasePath,
    appPrivateReadExecuteRoots: unique([
      ...applicationRoots(governed, companions),
      path.dirname(ripgrep),
      ...Object.values(skills ?? {}),
    ]),
    gatewayUrls: destinations.filter((url) => !isLoopbackDestination(url)),
    approvedLoopbackUrls: [
      ...(governed?.context.approvedLoopbackUrls ?? []),
      ...destinations.filter(isLoopbackDestination),
    ],
    signal,
  });
  // A missing lease stops the activation here, so the launch is never built without isolation.
  if (!lease) throw new DesktopOpenCodeRuntimeError('host-isolation-unavailable');
  return lease;
}

async function compile(
  options: Options,
  request: GovernedRequest,
  companions: Companions,
  lease: OpenCodeIsolationLease,
) {
  const { configuration, context, scope } = request;
  // Takes its application roots from the same helper as the isolation request, so the tool policy
  // and the isolation describe the same folders. A new root belongs in that helper; added in just
  // one place, the two would disagree.
  const toolPolicy = await engineToolPolicy({
    runtimeRootDirectory: options.runtimeRootDirectory,
    runtimeDirectory: companions.layout.runtimeDirectory,
    homePath: options.homePath,
    ripgrepExecutable: companions.ripgrep,
    organizationId: scope.organizationId,
    accountId: scope.accountId,
    approvedWorkspaceRoots: context.approvedWorkspaceRoots,
    applicationRoots: applicationRoots(request, companions),
    programDirectory: options.programDirectory,
    platform: options.platform,
    commandSandbox: options.commandSandbox,
  });
  // The conditional spreads leave a key out altogether when its value is absent. Computer use
  // needs both the application's option and a gateway that manages capabilities; either alone adds
  // nothing.
  return compileRuntimeConfiguration(
    {
      ...configuration,
      ...(companions.skills && { builtinSkillDirectories: companions.skills }),
      ...(options.computerUse && configuration.gateway.capabilityManagement && { computerUse: true }),
      trustedPluginPath: path.resolve(context.trustedPluginPath),
      toolPolicy,
    },
    companions.artifact.manifest,
    lease.platform,
  );
}

/**
 * Works for a local request too, where only the Python folders can be present. The Python base is
 * listed by its root because its directory may be undefined.
 */
function applicationRoots(
  request: GovernedRequest | null,
  { python, pythonBase, catalogPath }: Companions,
): string[] {
  // The containing folder, since the roots are directories and the catalogue is a single file.
  const catalog = catalogPath && path.dirname(catalogPath);
  return unique([
    python?.directory,
    pythonBase?.root,
    catalog,
    ...(request?.context.appPrivateReadExecuteRoots ?? []),
  ]);
}

/**
 * A model counts only if it is both enabled and permitted. With a enabled, b disabled and c
 * enabled, and permission for a and b, only a remains.
 */
function runtimeModels({ models, effectiveConfiguration }: GovernedActivation) {
  const permitted = new Set<string>(effectiveConfiguration.permissions.modelIds);
  return models.filter(({ id, enabled }) => enabled && permitted.has(id));
}

/**
 * The two gateway URLs are always included. An oauth model adds both account origins and a local
 * model its own base URL, if it has one; other models add nothing. One oauth and one local model
 * thus give five entries, and a second oauth model repeats the origins, which unique then merges.
 */
function gatewayDestinations(configuration: GovernedActivation): string[] {
  const direct = runtimeModels(configuration).flatMap(({ authenticationMode, baseUrl }) => {
    if (authenticationMode === 'oauth') return OPENAI_ACCOUNT_ORIGINS;
    return authenticationMode === 'local' && baseUrl !== null ? [baseUrl] : [];
  });
  return unique([configuration.gateway.llmBaseUrl, configuration.gateway.mcpBaseUrl, ...direct]);
}

/**
 * All three fields must match on the same model, and it must be usable: a disabled or unpermitted
 * OpenAI model does not bring up the account sign-in.
 */
function usesOpenAiAccount(configuration: GovernedActivation): boolean {
  return runtimeModels(configuration).some(
    (model) =>
      model.authenticationMode === 'oauth' &&
      model.providerKey === 'openai' &&
      model.providerKind === 'openai',
  );
}
