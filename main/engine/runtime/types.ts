import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { compileGovernedOpenCodeConfiguration } from '../../governance/configuration.ts';
import type { CompileGovernedOpenCodeConfigurationRequest } from '../../governance/records.ts';
import type { Clock } from '../../support/clock.ts';
import type { ArtifactPlatform, OpenCodeDesktopResourcePaths } from '../resources.ts';
import type { PythonRuntime } from '../artifacts/python.ts';
import type { OpenCodeHostIsolation } from '../isolation/types.ts';
import type { SidecarHostEnvironment } from '../process/host-environment.ts';
import type { OpenCodeSidecarSupervisor } from '../process/supervisor.ts';

export type Environment = Readonly<Record<string, string>>;
export type NativeToolStatus = 'unverified' | 'checking' | 'ready' | 'failed';

/** The compile request without what only the engine runtime knows. */
export type GovernedActivation = Omit<
  CompileGovernedOpenCodeConfigurationRequest,
  | 'builtinSkillDirectories'
  | 'compatibility'
  | 'computerUse'
  | 'toolPolicy'
  | 'trustedMetadataPluginPath'
  | 'trustedPluginPath'
>;

export interface ActivationContext {
  readonly approvedWorkspaceRoots: readonly string[];
  /** Origins of local MCP servers and of the agent data broker. */
  readonly approvedLoopbackUrls: readonly string[];
  /** Folders of the application's own agent tools; one of them holds the plugin. */
  readonly appPrivateReadExecuteRoots: readonly string[];
  /** The origin and the capability of the agent data broker. */
  readonly privateEnvironment: Environment;
  readonly privatePathPrefix: string;
  readonly trustedPluginPath: string;
}

export type ActivationRequest =
  | { readonly mode: 'local'; readonly scope: LocalDataScope | null }
  | {
      readonly mode: 'governed';
      readonly scope: LocalDataScope;
      readonly configuration: GovernedActivation;
      readonly context: ActivationContext;
    };

export interface OAuthProvider {
  readonly providerId: 'openai';
  readonly methodIndex: 1;
}

/** Holds the engine's password: for the main process only, never for a channel or a log. */
export interface MainEngineConnection {
  readonly schemaVersion: 1;
  readonly generation: number;
  readonly organizationId: string;
  readonly endpoint: string;
  readonly authorizationHeader: string;
  readonly cliVersion: string;
  readonly sdkVersion: string;
  readonly oauthProviders: readonly OAuthProvider[];
}

export type CompiledEngineConfig = ReturnType<typeof compileGovernedOpenCodeConfiguration>['config'];

export interface GovernedEngineConfiguration {
  readonly generation: number;
  readonly organizationId: string;
  readonly config: CompiledEngineConfig;
  readonly pythonEnvironment: Environment;
  /** The engine's environment without its own variables. */
  readonly toolEnvironment: Environment;
}

interface ModelCatalogueSource {
  snapshot(): Promise<{ readonly path: string; readonly revision: string } | null>;
}

/** The Python environment with the Office packages that all chats share. */
interface PythonBase {
  readonly root: string;
  folderName(runtime: PythonRuntime): string;
  keepAccountBases(): void;
  start(runtime: PythonRuntime): void;
  ready(runtime: PythonRuntime, signal: AbortSignal): Promise<void>;
  stop(): Promise<void>;
}

interface ComputerUseDriver {
  start(signal: AbortSignal): Promise<unknown>;
  access(): string;
  stop(): Promise<void>;
}

/** Installs the packages below the root and returns one folder for each skill that is intact. */
export type BuiltinSkills = (
  skillsRoot: string,
  signal: AbortSignal,
) => Promise<NonNullable<CompileGovernedOpenCodeConfigurationRequest['builtinSkillDirectories']>>;

export interface DesktopOpenCodeRuntimeOptions extends OpenCodeDesktopResourcePaths {
  readonly sidecar: OpenCodeSidecarSupervisor;

  readonly hostIsolation: OpenCodeHostIsolation;
  readonly hostEnvironment: () => Promise<SidecarHostEnvironment>;
  readonly maxRestarts: number;
  readonly platform: ArtifactPlatform;
  readonly desktopVersion: string;
  readonly homePath: string;
  /** A program in place of the system's own sandbox for commands. */
  readonly commandSandbox?: string | undefined;
  readonly modelCatalog: ModelCatalogueSource;
  readonly builtinSkills: BuiltinSkills;
  readonly pythonBase: PythonBase;
  /** Undefined on a system for which no driver is bundled. */
  readonly computerUse: ComputerUseDriver | undefined;
  readonly onPrivateRuntimeDiagnostic: (event: {
    readonly code: 'private-runtime-repaired' | 'private-runtime-invalid';
    readonly reason: string;
  }) => void;
  /** Hears why an activation failed; snapshots carry only a reason code. */
  readonly onActivationFailure: (cause: unknown) => void;
  /** Connector tools whose names collide are left out of the configuration. */
  readonly onToolsOmitted: (count: number) => void;
  readonly now?: Clock;
}
