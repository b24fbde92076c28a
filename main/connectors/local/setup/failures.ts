/*
 * Translates errors from the network, the API layer and the cloud into the few codes that the
 * connector setup can show. All of it ends in `fail`, which throws, so the handlers never return a
 * value. Errors that already carry a setup code pass through untouched, which lets an inner step
 * decide the code even when an outer handler catches it.
 */
import { CloudSupabaseError, type CloudErrorCode } from '../../../cloud/errors.ts';
import { capabilityDiagnosticCause } from '../../../contracts/agents/failures.ts';
import {
  LocalConnectorSetupError,
  type LocalConnectorSetupFailure,
} from '../../../contracts/ipc/connector-setup.ts';
import { ApiConnectorError, ApiImportError } from '../../api/errors.ts';
import { LocalConnectorNetworkError } from '../network/destination.ts';

/**
 * Returns `never`, so it can stand as the last resort in an expression such as `value ??
 * fail(code)`, and the compiler then treats the value as present.
 */
export function fail(code: LocalConnectorSetupFailure, issue: string | null = null): never {
  throw new LocalConnectorSetupError(code, issue);
}

const SERVICE_FAILURES: Readonly<Record<string, LocalConnectorSetupFailure>> = {
  destination_unresolved: 'address_not_found',
  destination_denied: 'address_not_allowed',
  connect_failed: 'unreachable',
  certificate_untrusted: 'certificate_untrusted',
  response_too_large: 'too_large',
  document_too_large: 'too_large',
  unsupported_server: 'address_invalid',
  invalid_document: 'not_odata',
  no_operations: 'not_odata',
};

export function networkFailure(error: unknown): never {
  if (error instanceof LocalConnectorSetupError) throw error;
  const hasCode =
    error instanceof LocalConnectorNetworkError ||
    error instanceof ApiImportError ||
    error instanceof ApiConnectorError;
  // "connect_failed" becomes "unreachable"; a code absent from the table becomes
  // "unexpected_status".
  if (hasCode) fail(SERVICE_FAILURES[error.code] ?? 'unexpected_status');
  // Errors without a code of these classes are judged by their cause: a call that was cut off
  // counts as an unreachable service.
  const isCutOff = ['cancelled', 'network', 'timeout'].includes(capabilityDiagnosticCause(error));
  fail(isCutOff ? 'unreachable' : 'unexpected_status');
}

/** A handler for failed cloud calls. A refusal of the member is "not_permitted" in every step. */
export function cloudFailure(
  otherwise: LocalConnectorSetupFailure,
  special: Partial<Record<CloudErrorCode, LocalConnectorSetupFailure>> = {},
) {
  return (error: unknown): never => {
    if (error instanceof LocalConnectorSetupError) throw error;
    if (!(error instanceof CloudSupabaseError)) fail(otherwise);
    const isRefused = error.code === 'permission_denied' || error.code === 'unauthenticated';
    // The refusal is tested first, so an entry in `special` cannot override it.
    fail(isRefused ? 'not_permitted' : (special[error.code] ?? otherwise));
  };
}
