import { CapabilityFailure } from '../../contracts/agents/failures.ts';

const HANDLER = { origin: 'capability_bridge', stage: 'capability_handler' } as const;
const INSPECT = { ...HANDLER, recovery: 'inspect_operation_status' } as const;

/** Ends an operation when the member takes over or does something else. Its page goes on loading. */
export const SUPERSEDED = new DOMException('Another operation followed.', 'AbortError');

export function tabUnavailable(): CapabilityFailure {
  return new CapabilityFailure('browser_tab_unavailable', {
    ...HANDLER,
    cause: 'missing',
    execution: 'not_started',
    recovery: 'do_not_replay',
  });
}

/** What an agent is told when a tab operation fails. `bounded` is the caller's signal joined with the deadline. */
export function browserOperationFailure(error: unknown, caller: AbortSignal, bounded: AbortSignal): unknown {
  if (error instanceof CapabilityFailure || caller.aborted) return error;
  if (bounded.reason instanceof Error && bounded.reason.name === 'TimeoutError') {
    return new CapabilityFailure('browser_page_timeout', {
      ...INSPECT,
      cause: 'timeout',
      execution: 'unknown',
    });
  }
  const { code, errno } = (error ?? {}) as { code?: unknown; errno?: unknown };
  if (typeof code === 'string' && /^ERR_[A-Z\d_]+$/.test(code) && typeof errno === 'number') {
    return new CapabilityFailure('browser_page_load_failed', {
      ...INSPECT,
      cause: 'network',
      execution: 'failed',
    });
  }
  return error;
}
