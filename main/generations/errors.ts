import { CapabilityFailure } from '../contracts/agents/failures.ts';
import { operationFailure, type OperationFailureReason } from '../support/operation-failure.ts';

export type GenerationFailureCode =
  | 'closed'
  | 'scope_mismatch'
  | 'not_ready'
  | 'model_not_configured'
  | 'catalog_unavailable'
  | 'workspace_roots_unavailable'
  | 'gateway_capability_unavailable'
  | 'runtime_activation_failed'
  | 'mcp_origin_invalid'
  | 'agent_data_origin_invalid';

export class DesktopGovernedHarnessCoordinatorError extends Error {
  override readonly name = 'DesktopGovernedHarnessCoordinatorError';
  readonly code: GenerationFailureCode;

  constructor(code: GenerationFailureCode, options?: ErrorOptions) {
    super('The governed desktop harness composition is unavailable.', options);
    this.code = code;
  }
}

/** What the engine was configured with is no longer what the organization grants. */
export class GatewayAuthorityChangedError extends Error {
  override readonly name = 'GatewayAuthorityChangedError';
  readonly code = 'runtime_configuration_changed';
  readonly reason: 'authority-raced' | 'catalog-changed' | 'revoked';

  constructor(reason: GatewayAuthorityChangedError['reason']) {
    super('The running model or tool configuration changed.');
    this.reason = reason;
  }
}

/** Names the stage of a replacement in which `work` failed. */
export function generationStage<Value>(code: GenerationFailureCode, work: Promise<Value>): Promise<Value> {
  return work.catch((cause: unknown) => {
    throw new DesktopGovernedHarnessCoordinatorError(code, { cause });
  });
}

const UNREACHABLE: readonly OperationFailureReason[] = ['timeout', 'network', 'dns', 'upstream-unavailable'];

/** An outage says nothing about the member's rights, so it does not void the last confirmation. A refusal does. */
export function cloudUnreachable(error: unknown): boolean {
  const ours =
    error instanceof CapabilityFailure ||
    error instanceof GatewayAuthorityChangedError ||
    error instanceof DesktopGovernedHarnessCoordinatorError;
  return !ours && UNREACHABLE.includes(operationFailure(error).reason);
}

const MAX_CAUSE_DEPTH = 6;
const MAX_FAILURE_CODE_LENGTH = 64;

/** The two innermost identifiers of a failure, in the form that the engine runtime accepts as a reason code. */
export function diagnosticFailureCode(error: unknown): string {
  const identifiers: string[] = [];
  let current = error;
  for (let depth = 0; depth < MAX_CAUSE_DEPTH && typeof current === 'object' && current !== null; depth++) {
    const { code, name, cause } = current as { code?: unknown; name?: unknown; cause?: unknown };
    const text = typeof code === 'string' ? code : typeof name === 'string' ? name : 'unknown';
    const identifier = (text.toLowerCase().match(/[a-z0-9]+/g) ?? []).join('-');
    if (identifier !== '' && identifier !== identifiers.at(-1)) identifiers.push(identifier);
    current = cause;
  }
  return identifiers.slice(-2).join('.').slice(0, MAX_FAILURE_CODE_LENGTH).replace(/[.-]$/, '') || 'unknown';
}
