/*
 * Runs a loopback MCP server for one engine generation and supplies the address, bearer and
 * one-use contexts needed to call it. Opening creates the contexts, starts the server and then
 * opens its single session; until the engine configuration has been resolved, no tool is
 * available. A call is then checked against two things: the tools last offered, and the
 * permissions read afresh at that moment. One abort signal ties the contexts and this object
 * together, so closing stops both.
 */
import {
  PRODUCT_MCP_SERVER_ID,
  PRODUCT_MCP_SERVER_KEY,
  PRODUCT_TOOLS,
  PRODUCT_TOOLS_BY_ID,
  type ProductMcpToolName,
} from '../../contracts/agents/product-tools.ts';
import type { TaskCompletionContextRequest } from '../../contracts/agents/task-completion.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { ManifestTool, RuntimeMcpServer } from '../../governance/catalogue.ts';
import type { GovernedLocalMcp } from '../../governance/records.ts';
import type { ProductLoopbackAccess } from '../../product-tools/client.ts';
import { ProductMcpApplicationError } from '../../product-tools/errors.ts';
import type { ProductHostPorts, ProductWorkPorts } from '../../product-tools/ports.ts';
import {
  MAX_CAPABILITY_LIFETIME_SECONDS,
  PRODUCT_MCP_STREAMABLE_HTTP_PATH,
  ProductMcpLoopbackServer,
  REQUEST_DEADLINE_MS,
  type SessionLease,
} from '../../product-tools/server.ts';
import type { Clock } from '../../support/clock.ts';
import { ProductCallContexts, type ChatValidator } from './call-contexts.ts';
import { compatibleTools, type RejectedTool } from './catalogue-entry.ts';
import { TaskCompletionContexts } from './completion-contexts.ts';

const HARNESS_PRODUCT_MCP_SESSION_ID = 'harness-generation';

/** The engine must outwait the server: a bare timeout makes the model write again, the server's answer does not. */
const ENGINE_REQUEST_TIMEOUT_MS = REQUEST_DEADLINE_MS + 5000;

/**
 * `transport_unavailable` means that the server could not start. `session_inactive` covers a
 * closed generation as well as a catalogue entry that is not the product server.
 */
export class DesktopProductMcpRuntimeError extends Error {
  override readonly name = 'DesktopProductMcpRuntimeError';
  readonly code: 'transport_unavailable' | 'session_inactive';

  constructor(code: DesktopProductMcpRuntimeError['code'], cause?: unknown) {
    super('The local Ostrel product MCP is unavailable.', { cause });
    this.code = code;
  }
}

/** The part of an effective configuration that decides about product tools. */
export interface ProductToolPermissions {
  readonly mcpServerIds: readonly string[];
  readonly mcpToolIds: readonly string[];
}

interface GenerationOptions {
  readonly scope: LocalDataScope;
  /** As they were when the generation opened. */
  readonly permissions: ProductToolPermissions;
  /** As they are now; asked before every call. */
  readonly readPermissions: (signal: AbortSignal) => Promise<ProductToolPermissions>;
  readonly ports: ProductWorkPorts & ProductHostPorts;
  readonly validateProductSession: ChatValidator;
  readonly now: Clock;
  /**
   * Called for each incompatible tool on each `resolve`, with the active revision of the server
   * entry.
   */
  readonly onRejectedTool: (tool: RejectedTool, catalogRevision: number) => void;
  readonly onInternalFailure: (toolName: ProductMcpToolName, error: unknown) => void;
}

/** The product tool server of one engine generation, with its one session. Closing it ends its bearer and contexts. */
export class OwnedDesktopProductMcpGeneration {
  readonly #options: GenerationOptions;
  /**
   * Aborted once, by `close`, and never replaced: a closed generation cannot be reopened.
   */
  readonly #lifetime = new AbortController();
  readonly #lease: SessionLease;
  readonly #permittedTools: readonly ProductMcpToolName[];
  readonly #callContexts: ProductCallContexts;
  readonly #completionContexts: TaskCompletionContexts;
  /** What the latest engine configuration offers. */
  #availableTools: ReadonlySet<ProductMcpToolName> = new Set();
  /**
   * Set by `#listen`, not by the constructor. The constructor is private and `open` awaits
   * `#listen`, so callers never hold an instance without a server and capability.
   */
  #server!: ProductMcpLoopbackServer;
  /**
   * Only the expiry can change; `renew` writes it in place and leaves the bearer alone.
   */
  #capability!: { readonly bearerToken: string; expiresAtEpochSeconds: number };

  private constructor(options: GenerationOptions) {
    const { scope, permissions, ports, now } = options;
    const closed = this.#lifetime.signal;
    this.#options = options;
    this.#lease = {
      applicationSession: {
        localSessionId: HARNESS_PRODUCT_MCP_SESSION_ID,
        organizationId: scope.organizationId,
        actorUserId: scope.accountId,
      },
      lifetimeSeconds: MAX_CAPABILITY_LIFETIME_SECONDS,
    };
    // Ids that name no product tool are dropped: the empty array adds nothing to the result. With
    // two ids of which one is unknown, one name remains.
    this.#permittedTools = permissions.mcpToolIds.flatMap((id) => PRODUCT_TOOLS_BY_ID.get(id)?.name ?? []);
    this.#callContexts = new ProductCallContexts(options.validateProductSession, now, closed);
    // `allowed` is fixed here from the permissions at opening. A later change of permissions does
    // not reach this flag; `authorizeTool` is what notices it on a call.
    this.#completionContexts = new TaskCompletionContexts({
      actorUserId: scope.accountId,
      queries: ports.queries,
      resolveExecution: ports.resolveTaskExecution,
      allowed: this.#permittedTools.includes('tasks.finish'),
      now,
      closed,
    });
  }

  static async open(
    options: GenerationOptions,
    signal: AbortSignal,
  ): Promise<OwnedDesktopProductMcpGeneration> {
    signal.throwIfAborted();
    const generation = new OwnedDesktopProductMcpGeneration(options);
    await generation.#listen();
    // The signal may abort while the server is starting. The server is running by then and the
    // caller will never receive the generation, so it has to be closed here before the throw.
    if (signal.aborted) await generation.close();
    signal.throwIfAborted();
    return generation;
  }

  get expiresAtEpochSeconds(): number {
    return this.#capability.expiresAtEpochSeconds;
  }

  /** Returns the new expiry. The bearer stays the same, so the engine need not restart. */
  renew(): number {
    this.#assertActive();
    // Uses the same lease that opened the session.
    this.#capability.expiresAtEpochSeconds = this.#server.renewSession(this.#lease);
    return this.expiresAtEpochSeconds;
  }

  /** The engine configuration's entry for this server. From now on only the tools in it can be called. */
  resolve(server: RuntimeMcpServer, listed: readonly ManifestTool[]): GovernedLocalMcp {
    // Also throws if the generation is closed, before anything is reported or changed.
    const { origin, bearerToken } = this.productLoopback();
    // All four must match. An entry with the right id but an organization of its own is refused,
    // so the bearer is not handed out under it.
    const isOurs =
      server.id === PRODUCT_MCP_SERVER_ID &&
      server.organizationId === null &&
      server.serverKey === PRODUCT_MCP_SERVER_KEY &&
      server.sourceKind === 'ostrel_product';
    if (!isOurs) throw new DesktopProductMcpRuntimeError('session_inactive');
    const { compatible, rejected } = compatibleTools(listed);
    for (const tool of rejected) this.#options.onRejectedTool(tool, server.activeRevision);
    // A tool must be both compatible and permitted at opening. If A, B and C are listed, C is
    // incompatible and B is not permitted, only A is offered.
    const offered = compatible.filter(({ name }) => this.#permittedTools.includes(name));
    // Replaces the earlier set instead of adding to it: a tool missing from this configuration
    // stops being callable, even if an earlier one offered it.
    this.#availableTools = new Set(offered.map(({ name }) => name));
    return {
      type: 'local',
      id: PRODUCT_MCP_SERVER_ID,
      organizationId: null,
      name: PRODUCT_MCP_SERVER_KEY,
      enabled: true,
      tools: offered.map(({ mcpToolId: id, name, icon, risk }) =>
        icon ? { id, name, icon, risk } : { id, name, risk },
      ),
      url: origin + PRODUCT_MCP_STREAMABLE_HTTP_PATH,
      bearerToken,
      requestTimeoutMs: ENGINE_REQUEST_TIMEOUT_MS,
    };
  }

  /** Returns the one-use context for exactly these arguments. */
  prepareProductCall(
    sessionId: string,
    toolName: string,
    input: unknown,
    signal: AbortSignal,
  ): Promise<string> {
    return this.#callContexts.issue(sessionId, toolName, input, signal);
  }

  prepareTaskCompletion(
    request: TaskCompletionContextRequest,
    signal: AbortSignal,
  ): Promise<{ context: string }> {
    return this.#completionContexts.issue(request, signal);
  }

  /** For the desktop's own calls, through `ProductMcpLoopbackClient`. */
  productLoopback(): ProductLoopbackAccess {
    this.#assertActive();
    return { origin: this.#server.origin, bearerToken: this.#capability.bearerToken };
  }

  close(): Promise<void> {
    // Aborts before the server has finished closing, so contexts and further use of this object
    // are refused while the close is still pending.
    this.#lifetime.abort();
    return this.#server.close();
  }

  async #listen(): Promise<void> {
    const { ports, readPermissions, now, onInternalFailure } = this.#options;
    this.#server = await ProductMcpLoopbackServer.listen({
      now,
      onInternalFailure,
      ports: {
        ...ports,
        callContext: this.#callContexts,
        completionContext: this.#completionContexts,
        // Looks the field up on each call, because `resolve` swaps the whole set while the server
        // is running. Passing the set itself would freeze it at its empty start.
        isToolAvailable: (name) => this.#availableTools.has(name),
        // Needs both the server and the tool in the current permissions. If they cannot be read,
        // the rejection passes on and the call is not authorized.
        async authorizeTool(name, signal) {
          const { mcpServerIds, mcpToolIds } = await readPermissions(signal);
          if (
            mcpServerIds.includes(PRODUCT_MCP_SERVER_ID) &&
            mcpToolIds.includes(PRODUCT_TOOLS[name].mcpToolId)
          )
            return;
          throw new ProductMcpApplicationError('permission_denied');
        },
      },
    }).catch((cause: unknown) => {
      throw new DesktopProductMcpRuntimeError('transport_unavailable', cause);
    });
    // The session gets the tools permitted at opening. The narrower set from `resolve` is applied
    // separately, through `isToolAvailable`.
    this.#capability = this.#server.openSession(this.#lease, this.#permittedTools);
  }

  #assertActive(): void {
    if (this.#lifetime.signal.aborted) throw new DesktopProductMcpRuntimeError('session_inactive');
  }
}
