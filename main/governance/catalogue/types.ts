import type { ToolIconName } from '../../contracts/chat/tool-display.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { GovernedSkill as GovernedSkillRow, LibraryRepository } from '../../repositories/library.ts';
import type { GovernedRuntimeCatalogue, ManagedPolicyRepository } from '../../repositories/managed-policy.ts';
import type { EffectiveUserConfiguration } from '../records/effective-configuration.ts';
import type { GovernedModelRoute } from '../records/models.ts';
import type { GovernedLocalMcp, GovernedMcp, GovernedMcpTool } from '../records/servers.ts';
import type { GovernedSkill } from '../records/skills.ts';

export type RuntimeMcpServer = GovernedRuntimeCatalogue['mcpServers'][number];
export type RuntimeLocalMcpServer = GovernedRuntimeCatalogue['localMcpServers'][number];
export type PlanProviderKey = GovernedRuntimeCatalogue['planModels'][number]['providerKey'];

type CloudConnectionState = GovernedRuntimeCatalogue['connectionStates'][number];
export interface ConnectionState extends Omit<CloudConnectionState, 'authenticationStrategy'> {
  readonly authenticationStrategy:
    | CloudConnectionState['authenticationStrategy']
    | RuntimeLocalMcpServer['authenticationStrategies'][number];
}

export type CatalogueFreshness = 'cached' | 'refresh';

export interface ManifestTool {
  /** Only in the product tool server's manifest; 0 for one that is no version. */
  readonly contractVersion?: number;
  readonly icon?: ToolIconName;
  readonly inputSchema?: Record<string, unknown>;
  readonly id: string;
  readonly name: string;
  readonly risk?: NonNullable<GovernedMcpTool['risk']>;
  readonly description: string;
}

export interface ToolManifest {
  readonly exposure: 'listed' | 'all';
  readonly tools: readonly ManifestTool[];
}

/** What the catalogue must know of a connector that runs on this computer. */
export interface LocalToolset {
  readonly deadlineMs: number;
  readonly authentication: { readonly kind: string };
  readonly tools: readonly Required<Omit<GovernedMcpTool, 'icon'>>[];
}

/** A model that runs on the member's own plan, outside the engine. */
export interface PlanModelEntry {
  readonly id: string;
  readonly providerKey: PlanProviderKey;
  readonly upstreamModelId: string;
  readonly displayName: string;
  readonly contextTokenLimit: number;
}

export interface ResolvedSkill extends GovernedSkill {
  readonly lineageRootId: string;
  readonly revision: number;
  readonly contentHash: string;
  readonly label: string;
  readonly description: string;
  /** A newer version of the same family is installed too. */
  readonly superseded?: true;
}

export type AwaitedSkill = Pick<ResolvedSkill, 'id' | 'lineageRootId' | 'revision' | 'contentHash' | 'label'>;

/** Everything that one member's agents may use. */
export interface ResolvedHarnessCatalog {
  /** Reduced to what is usable below; plan models are not among its ids. */
  readonly effectiveConfiguration: EffectiveUserConfiguration;
  readonly models: readonly GovernedModelRoute[];
  readonly planModels: readonly PlanModelEntry[];
  readonly mcpServers: readonly GovernedMcp[];
  /** All of `mcpServers` but the product tool server. */
  readonly connectorServerIds: ReadonlySet<string>;
  readonly policyPermissions?: NonNullable<GovernedRuntimeCatalogue['policyPermissions']>;
  readonly connectorBranding: ReadonlyMap<
    string,
    { readonly label: string; readonly faviconUrl: string | null }
  >;
  readonly localConnectors?: ReadonlyMap<
    string,
    { readonly server: RuntimeLocalMcpServer; readonly toolset: LocalToolset }
  >;
  readonly connectionStates: readonly ConnectionState[];
  readonly oauthClients: GovernedRuntimeCatalogue['oauthClients'];
  readonly runtimeMcpServers: readonly RuntimeMcpServer[];
  readonly skills: readonly ResolvedSkill[];
  /** Permitted too, but still being downloaded. */
  readonly awaitedSkills: readonly AwaitedSkill[];
}

export interface SkillRequest extends Omit<GovernedSkillRow, 'compatibility' | 'description'> {
  readonly scope: LocalDataScope;
  readonly onDownload: () => void;
  /** Called before a downloaded package is installed; rejects when policy or package changed meanwhile. */
  readonly authorize: () => Promise<void>;
}

export interface SkillLease {
  readonly directory: string;
  release(): void;
}

/** Installs skill packages. A failure whose `context.resourceLocal` is true concerns only this device's copy. */
export interface SkillPackageResolver {
  /** The folder is not pruned before `release`. */
  acquire(request: SkillRequest): Promise<SkillLease>;
  retain(directories: readonly string[]): () => void;
  isDirectoryInvalid(directory: string): boolean;
}

export interface ManagedLocalMcpResolver {
  /** The product tool server of the current engine generation. */
  resolve(
    server: RuntimeMcpServer,
    tools: readonly ManifestTool[],
    signal: AbortSignal,
  ): Promise<GovernedLocalMcp> | GovernedLocalMcp;
}

export interface PlanModelAvailability {
  /** The provider's tool is installed and signed in. */
  isAvailable(provider: PlanProviderKey): boolean;
  /** Settles once `isAvailable` is known. */
  read(provider: PlanProviderKey): Promise<unknown>;
}

export interface LocalConnectorSupport {
  /** Throws for a definition that cannot be used. */
  toolset(server: RuntimeLocalMcpServer, tools: readonly ManifestTool[]): LocalToolset;
  /** Lets credentials of connectors that are no longer permitted be removed. */
  onResolved(
    scope: LocalDataScope,
    permittedIds: ReadonlySet<string>,
    sharedLoginVersions: ReadonlyMap<string, string>,
  ): void;
}

export interface CatalogueOptions {
  readonly cloud: {
    readonly managedPolicy: Pick<
      ManagedPolicyRepository,
      | 'checkEffectiveConfigurationRevision'
      | 'loadEffectiveConfiguration'
      | 'loadRuntimeCatalog'
      | 'readUsageQuotas'
    >;
    readonly library: Pick<LibraryRepository, 'loadGovernedSkills' | 'loadBranchCreationTimes'>;
  };
  readonly localMcp: ManagedLocalMcpResolver;
  readonly skills: SkillPackageResolver;
  readonly localConnectors: LocalConnectorSupport;
  readonly catalogueWebOrigin: string | null;
  readonly faviconService: string;
  readonly onDiagnostic?: RecordDiagnostic | undefined;
}
