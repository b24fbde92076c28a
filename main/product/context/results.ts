/*
 * Runs a product operation and turns whatever it throws into a failure that the member can read,
 * while the cause goes to the diagnostics. The operation runs in a state of its own that gathers
 * what its lists could not read or left out, and a success carries that along. A throw goes
 * through a chain of checks that ends in the table of cloud codes, so the order of those checks
 * decides which sentence wins.
 */
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { safeErrorDetails } from '../../contracts/diagnostics/error-details.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { OBSTACLE_MESSAGES } from '../../contracts/product/local-obstacles.ts';
import {
  AUTH_REQUIRED,
  PRODUCT_DATA_UNAVAILABLE,
  TASK_SUPERSEDED,
  archiveRecoveryMessages,
} from '../../contracts/product/messages.ts';
import {
  MAX_UNREADABLE_ENTRIES,
  productCancelled,
  productOk,
  type ProductFailure,
  type ProductIssue,
  type ProductResult,
} from '../../contracts/product/result.ts';
import { roleRefusalSentence } from '../../contracts/product/role-refusal.ts';
import { CloudSupabaseError, type CloudErrorCode } from '../../cloud/errors.ts';
import { DesktopSessionControllerError } from '../../cloud/session.ts';
import { localObstacle } from '../../local-data/runtime.ts';
import { skillPackageFailureMessage } from '../../skills/failures.ts';
import { isCancellation, operationFailure } from '../../support/operation-failure.ts';
import { followUnreadableEntries } from '../../support/readable-entries.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { projectRoleRefusal } from '../../repositories/projects.ts';
import { operationState, withOperationState } from './operation-state.ts';

/**
 * The record type asks for an entry for each code, so a new cloud code does not compile until it
 * has an answer. Whether a retry makes sense comes from the error, not from here.
 */
const CLOUD_FAILURES: Readonly<Record<CloudErrorCode, readonly [ProductIssue, string]>> = {
  unauthenticated: ['auth_expired', AUTH_REQUIRED],
  permission_denied: ['forbidden', 'This action is not authorized.'],
  conflict: ['conflict', 'This item changed. Refresh it before trying again.'],
  stale_revision: ['conflict', 'This item changed. Refresh it before trying again.'],
  rate_limited: ['offline', PRODUCT_DATA_UNAVAILABLE],
  unavailable: ['offline', PRODUCT_DATA_UNAVAILABLE],
  failed_precondition: [
    'failed_precondition',
    'This action cannot be completed in the item’s current state. Refresh it and review its dependencies.',
  ],
  invalid_argument: ['invalid_argument', 'Some values are invalid. Check the fields and try again.'],
  not_found: ['not_found', 'This item is no longer available. Refresh the list.'],
};

/** Runs an operation and answers its failure as the member reads it. What caused it goes to the diagnostics only. */
export async function runProductOperation<Value>(
  operation: () => Promise<Value>,
  record?: RecordDiagnostic,
): Promise<ProductResult<Value>> {
  // Its identity marks this operation, so it must be a new object on each call.
  const missing = { unreadable: new Set<string>(), cut: 0 };
  // Operations can run side by side. A report counts only if the state it arrives in holds this
  // very object, and the set drops an entry that is reported twice.
  const stop = followUnreadableEntries(({ list, id }) => {
    if (operationState().missing === missing) missing.unreadable.add(`${list} ${id}`);
  });
  try {
    // Only `missing` is replaced: the command, the reads and the commit of the surrounding
    // operation stay in reach.
    const value = await withOperationState({ missing }, operation);
    const unreadable = [...missing.unreadable].slice(0, MAX_UNREADABLE_ENTRIES);
    const { cut } = missing;
    // Missing entries do not make a failure. The value is still answered, with a note of what it
    // lacks.
    return unreadable.length === 0 && cut === 0
      ? productOk(value)
      : { ok: true, value, missing: { unreadable, cut } };
  } catch (error) {
    const cancelled = isCancellation(error);
    // A cancellation is logged as information, and its `reason` is spread last so that no other
    // detail replaces it.
    emitOperationDiagnostic(record, {
      component: 'product',
      code: cancelled ? 'operation.cancelled' : 'operation.failed',
      level: cancelled ? 'info' : 'error',
      attributes: {
        ...(cancelled ? {} : operationFailure(error)),
        ...safeErrorDetails(error),
        ...(cancelled ? { reason: 'cancelled' } : {}),
      },
    });
    return productResultFromError(error);
  } finally {
    // Also runs after a failure, or the listener would outlive its operation.
    stop();
  }
}

export function productResultFromError(error: unknown): ProductFailure {
  if (isCancellation(error)) return productCancelled();
  // These errors already carry a sentence meant for the member, so it passes through unchanged.
  if (error instanceof ProductBoundaryError) return failure(error.issue, error.message, error.retryable);
  // The sign-in could not be confirmed for now, which another try may find mended.
  if (error instanceof DesktopSessionControllerError && error.code === 'cloud_unavailable')
    return failure('offline', PRODUCT_DATA_UNAVAILABLE, true);
  const skillRefusal = skillPackageFailureMessage(error);
  if (skillRefusal) return failure('invalid_argument', skillRefusal);
  // The text of an unexpected error is never shown. It becomes the sentence of a known local
  // obstacle or the general one.
  if (!(error instanceof CloudSupabaseError)) {
    const obstacle = localObstacle(error);
    return failure('unknown', obstacle ? OBSTACLE_MESSAGES[obstacle] : PRODUCT_DATA_UNAVAILABLE);
  }
  const { code, message, retryable } = error;
  if (code === 'failed_precondition' && archiveRecoveryMessages.has(message)) return failure(code, message);
  if (message === 'task_superseded') return failure('failed_precondition', TASK_SUPERSEDED);
  // Must come before the table, whose general sentence would hide the role and the people to ask.
  const refusal = projectRoleRefusal(error);
  if (refusal) return failure('forbidden', roleRefusalSentence(refusal));
  const [issue, sentence] = CLOUD_FAILURES[code];
  return failure(issue, sentence, retryable);
}

function failure(issue: ProductIssue, message: string, retryable = false): ProductFailure {
  return { ok: false, issue, message, retryable };
}
