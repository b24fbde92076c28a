import { OPENCODE_CLI_VERSION, OPENCODE_SDK_VERSION } from '../../contracts/harness/capabilities.ts';
import { OpenCodeHarnessError, OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import type { OpenCodeHarnessAdapterOptions } from '../ports.ts';

export function assertVersions({ versions }: OpenCodeHarnessAdapterOptions): void {
  if (versions.cli !== OPENCODE_CLI_VERSION || versions.sdk !== OPENCODE_SDK_VERSION) {
    throw new OpenCodeHarnessError('runtime_incompatible');
  }
}

export function assertOrganization(
  own: { readonly organizationId: string },
  other: { readonly organizationId: string },
): void {
  if (own.organizationId !== other.organizationId) throw new OpenCodeHarnessError('permission_denied');
}

/** For what the engine or a port must have answered. */
export function assertBoundary(holds: unknown): asserts holds {
  if (!holds) throw new OpenCodeHarnessError('invalid_boundary_data');
}

export function assertInChat(sessionId: string, records: readonly { readonly sessionId: string }[]): void {
  assertBoundary(records.every((record) => record.sessionId === sessionId));
}

/** Null when the engine or the local state says that there is no such thing. */
export async function unlessNotFound<Value>(read: Promise<Value>): Promise<Value | null> {
  try {
    return await read;
  } catch (error) {
    const isCoded = error instanceof OpenCodeTransportError || error instanceof OpenCodeHarnessError;
    if (isCoded && error.code === 'not_found') return null;
    throw error;
  }
}

/** An observer's failure never changes an operation. */
export function notify<Value>(observer: ((value: Value) => void) | undefined, value: Value): void {
  try {
    observer?.(value);
  } catch {
    // The observer's own fault.
  }
}
