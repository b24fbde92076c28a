/*
 * Opens product tool servers for one member and organization and wires them to the services they
 * call. The factory normalizes the scope, builds a host for it and passes both on, together with
 * callbacks that re-read permissions and report problems as warnings. Its resolver is a separate
 * slot that outlives single generations: opening one does not fill the slot, so the caller has to
 * put it there before the catalogue can resolve the server.
 */
import { normalizeScope, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import type { DiagnosticAttributes, RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import { BoundedSet } from '../contracts/values/recent-map.ts';
import type { ManagedLocalMcpResolver, ManifestTool, RuntimeMcpServer } from '../governance/catalogue.ts';
import type { ProductHostPorts } from '../product-tools/ports.ts';
import type { CloudProductMcpRepository } from '../repositories/product-tools.ts';
import { systemClock, type Clock } from '../support/clock.ts';
import { emitOperationDiagnostic } from '../support/request-diagnostics.ts';
import type { ChatValidator } from './product-session/call-contexts.ts';
import {
  OwnedDesktopProductMcpGeneration,
  type ProductToolPermissions,
} from './product-session/generation.ts';
import { productWorkPorts } from './product-work/adapter.ts';
import type { ProductWorkHost } from './product-work/context.ts';

export type { OwnedDesktopProductMcpGeneration } from './product-session/generation.ts';

/**
 * Bounds the memory spent on remembering reports, as each new catalogue revision brings new keys.
 */
const MAX_REPORTED_TOOLS = 1024;

/** What the product tools ask of the other services on this computer, bound to one member and organization. */
export interface ProductToolHost extends ProductHostPorts, ProductWorkHost {
  readonly validateProductSession: ChatValidator;
}

interface FactoryOptions {
  readonly cloud: CloudProductMcpRepository;
  readonly host: (scope: LocalDataScope) => ProductToolHost;
  readonly appVersion: string;
  readonly record: RecordDiagnostic;
  readonly now?: Clock;
}

interface ProductGenerationInput {
  readonly scope: LocalDataScope;
  readonly effectiveConfiguration: { readonly permissions: ProductToolPermissions };
  /** The current catalogue, after an authority check. */
  readonly readAuthority: (
    signal: AbortSignal,
  ) => Promise<{ readonly effectiveConfiguration: { readonly permissions: ProductToolPermissions } }>;
}

/** Lets the catalogue describe the product tool server of whichever generation is being assembled or runs. */
class RotatingManagedLocalMcpResolver implements ManagedLocalMcpResolver {
  /**
   * Starts empty and can be emptied again by replacing with null; resolving throws in both cases.
   */
  #current: OwnedDesktopProductMcpGeneration | null = null;

  /** Returns the previous one. */
  replace(next: OwnedDesktopProductMcpGeneration | null): OwnedDesktopProductMcpGeneration | null {
    // The previous generation is handed back and not closed here, so its disposal is up to the
    // caller.
    const previous = this.#current;
    this.#current = next;
    return previous;
  }

  resolve(server: RuntimeMcpServer, tools: readonly ManifestTool[]) {
    if (!this.#current) throw new Error('Local product MCP is not ready.');
    return this.#current.resolve(server, tools);
  }
}

export class ProductionDesktopProductMcpGenerationFactory {
  readonly resolver = new RotatingManagedLocalMcpResolver();
  readonly #options: FactoryOptions;
  /**
   * Kept on the factory and not on a generation, so opening the next generation does not repeat
   * the same warnings.
   */
  readonly #reportedTools = new BoundedSet<string>(MAX_REPORTED_TOOLS);

  constructor(options: FactoryOptions) {
    this.#options = options;
  }

  open(input: ProductGenerationInput, signal: AbortSignal): Promise<OwnedDesktopProductMcpGeneration> {
    const { cloud, appVersion, now = systemClock } = this.#options;
    const scope = normalizeScope(input.scope);
    // One host serves the whole generation, both directly and through the product work ports.
    // Those are spread after it below, so they win where both define the same name.
    const host = this.#options.host(scope);
    return OwnedDesktopProductMcpGeneration.open(
      {
        scope,
        now,
        permissions: input.effectiveConfiguration.permissions,
        // The `permissions` above are fixed at opening. This callback goes through `readAuthority`
        // each time it is called, so a grant changed since then is seen, and a failed authority
        // check rejects instead of falling back on the old permissions.
        readPermissions: async (callSignal) =>
          (await input.readAuthority(callSignal)).effectiveConfiguration.permissions,
        ports: { ...host, ...productWorkPorts({ cloud, scope, host, now }) },
        validateProductSession: host.validateProductSession,
        // The error is reduced to its details before it is recorded, and the tool's name says
        // where it arose.
        onInternalFailure: (toolName, error) =>
          this.#warn('tool.failed', { toolName, ...safeErrorDetails(error) }),
        onRejectedTool: (tool, catalogRevision) => {
          // The same tool is reported again when the revision or the reason changes. Under
          // revision 7, a missing tool `a` has the key '7:a:missing_tool', and a second report
          // with that key is dropped.
          const key = `${catalogRevision}:${tool.toolId}:${tool.reason}`;
          if (this.#reportedTools.has(key)) return;
          this.#reportedTools.add(key);
          this.#warn('tool.compatibility-rejected', { ...tool, catalogRevision, appVersion });
        },
      },
      signal,
    );
  }

  #warn(code: string, attributes: DiagnosticAttributes): void {
    emitOperationDiagnostic(this.#options.record, {
      level: 'warning',
      component: 'product-mcp',
      code,
      attributes,
    });
  }
}
