/*
 * Builds the repositories for the backend's areas from one set of options. Most of them share a
 * single transport, while search, achievements and desktop pairing receive connection options
 * instead. The constructor first checks the key, then creates the transport, then the repositories
 * that live as long as the client. The getters at the end build theirs on demand from the options
 * and transport kept in private fields. A new area therefore belongs in the constructor if each
 * start needs it, and in a getter if it does not.
 */
import {
  CacheFeedV6Repository,
  CacheRefreshRepository,
  CacheRefreshV5Repository,
} from '../cloud/cache-protocol.ts';
import { assertUnprivilegedSupabaseCredential } from '../cloud/http.ts';
import { AuthRepository } from '../cloud/sign-in.ts';
import { CatalogRepository } from '../repositories/catalogue.ts';
import { CollaborationRepository } from '../repositories/collaboration.ts';
import { ConnectionsRepository } from '../repositories/connections.ts';
import { DesktopPairingRepository } from '../repositories/desktop-pairing.ts';
import { LibraryRepository, type LibraryUsageOutbox } from '../repositories/library.ts';
import { LocalConnectorsRepository } from '../repositories/local-connectors.ts';
import { ManagedPolicyRepository } from '../repositories/managed-policy.ts';
import { McpOAuthRepository } from '../repositories/mcp-oauth.ts';
import { OrganizationsRepository } from '../repositories/organizations.ts';
import { ConnectorOutgoingFilesRepository } from '../repositories/outgoing-files.ts';
import { PolicyGroupMcpRepository } from '../repositories/policy-group-tools.ts';
import { CloudProductMcpRepository } from '../repositories/product-tools.ts';
import { ProjectsRepository } from '../repositories/projects.ts';
import { ResourceControlRepository } from '../repositories/resource-control.ts';
import { TelemetryRepository } from '../repositories/telemetry.ts';
import { LibraryUsageIngestorRepository, PlanProviderRepository } from '../repositories/usage.ts';
import {
  AchievementSyncRepository,
  SearchCapabilityEdgeRepository,
  TemplateAuthoringRepository,
  WorkflowBoardsRepository,
  type SearchDiagnosticEvent,
} from '../cloud/edge.ts';
import { FetchCloudTransport, type FetchCloudTransportOptions } from '../cloud/transport.ts';
import type { Clock } from '../support/clock.ts';

interface CloudSupabaseClientOptions extends FetchCloudTransportOptions {
  /**
   * Passed to the auth repository alone; the transport and the other repositories are not given it
   * by name.
   */
  readonly authClock?: Clock | undefined;
  readonly libraryUsageOutbox?: LibraryUsageOutbox | undefined;
  readonly onSearchDiagnostic?: ((event: SearchDiagnosticEvent) => void) | undefined;
}

/** The runtime's one way to the backend: each field speaks for one area of it, all over the same transport. */
export class CloudSupabaseClient {
  /**
   * Kept for the getters, which run long after the constructor's own variables are gone.
   */
  readonly #options: CloudSupabaseClientOptions;
  readonly #transport: FetchCloudTransport;
  readonly auth: AuthRepository;
  readonly cacheRefresh: CacheRefreshRepository;
  readonly cacheRefreshV5: CacheRefreshV5Repository;
  readonly cacheFeedV6: CacheFeedV6Repository;
  readonly organizations: OrganizationsRepository;
  readonly collaboration: CollaborationRepository;
  readonly productMcp: CloudProductMcpRepository;
  readonly workflowBoards: WorkflowBoardsRepository;
  readonly templateAuthoring: TemplateAuthoringRepository;
  readonly search: SearchCapabilityEdgeRepository;
  readonly achievements: AchievementSyncRepository;
  readonly projects: ProjectsRepository;
  readonly library: LibraryRepository;
  readonly catalogs: CatalogRepository;
  readonly connections: ConnectionsRepository;
  readonly connectorOutgoingFiles: ConnectorOutgoingFilesRepository;
  readonly libraryUsage: LibraryUsageIngestorRepository;
  readonly planProviders: PlanProviderRepository;
  readonly localConnectors: LocalConnectorsRepository;
  readonly managedPolicy: ManagedPolicyRepository;
  readonly mcpOAuth: McpOAuthRepository;
  readonly resourceControl: ResourceControlRepository;

  constructor(options: CloudSupabaseClientOptions) {
    // Comes first, so that a key the check rejects stops construction before a transport or
    // repository has received it.
    assertUnprivilegedSupabaseCredential(options.publishableKey);
    const transport = new FetchCloudTransport(options);
    this.#options = options;
    this.#transport = transport;
    this.auth = new AuthRepository(transport, options.authClock);
    // Members' achievements come another way than the rest.
    const memberSurface = options.memberSurface === true;
    // Both flags follow the same option. Comparing with true turns a missing memberSurface into
    // false, so a client that does not ask for the member surface does not get it.
    this.cacheRefresh = new CacheRefreshRepository(transport, memberSurface, memberSurface);
    this.cacheRefreshV5 = new CacheRefreshV5Repository(transport);
    this.cacheFeedV6 = new CacheFeedV6Repository(transport);
    this.organizations = new OrganizationsRepository(transport);
    this.collaboration = new CollaborationRepository(transport);
    this.productMcp = new CloudProductMcpRepository(transport);
    this.workflowBoards = new WorkflowBoardsRepository(transport);
    this.templateAuthoring = new TemplateAuthoringRepository(transport);
    // Takes the options themselves, with two of them under other names: fetch becomes fetcher, and
    // onSearchDiagnostic becomes onDiagnostic. The spread must stay first, so that the entries
    // after it win over options of the same name.
    this.search = new SearchCapabilityEdgeRepository({
      ...options,
      fetcher: options.fetch,
      onDiagnostic: options.onSearchDiagnostic,
      // Getting no token is turned into an error here. If getAccessToken resolves to null or an
      // empty string, the search repository sees a rejected promise and never an empty token.
      async accessToken() {
        const token = await options.getAccessToken();
        if (token) return token;
        throw new Error('Search authentication is unavailable');
      },
    });
    // Unlike search, this one is handed getAccessToken as it is, so an absent token arrives here
    // as the value itself and not as an error.
    this.achievements = new AchievementSyncRepository({
      supabaseUrl: options.supabaseUrl,
      accessToken: options.getAccessToken,
      fetcher: options.fetch,
    });
    this.projects = new ProjectsRepository(transport);
    // Without an outbox in the options the library repository is still built, with undefined in
    // its place.
    this.library = new LibraryRepository(transport, options.libraryUsageOutbox);
    this.catalogs = new CatalogRepository(transport);
    this.connections = new ConnectionsRepository(transport);
    this.connectorOutgoingFiles = new ConnectorOutgoingFilesRepository(transport);
    this.libraryUsage = new LibraryUsageIngestorRepository(transport);
    this.planProviders = new PlanProviderRepository(transport);
    this.localConnectors = new LocalConnectorsRepository(transport);
    this.managedPolicy = new ManagedPolicyRepository(transport);
    this.mcpOAuth = new McpOAuthRepository(transport);
    this.resourceControl = new ResourceControlRepository(transport);
  }
  // Only administrators' tools ask for these, so a member's start does not build them.

  get desktopPairing() {
    // Each access makes another repository, here and in the two getters below. Code that needs the
    // same instance twice, for instance because it holds state, must keep the first one in a
    // variable.
    return new DesktopPairingRepository(this.#options);
  }

  get policyGroupMcp() {
    // Goes over the shared transport, as telemetry does, whereas pairing above starts from the
    // options.
    return new PolicyGroupMcpRepository(this.#transport);
  }

  get telemetry() {
    return new TelemetryRepository(this.#transport);
  }
}
