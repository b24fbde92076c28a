/*
 * Turns whatever a backend call throws into a ProductMcpApplicationError that carries a code,
 * details and word on whether a write may have taken effect. applicationError is the general
 * route: it passes finished errors through, gives project role refusals their own sentence and
 * translates a CloudSupabaseError, asking possiblyCommitted for the commit state. read sends the
 * failure of a promise along the same route and then fixes the commit state.
 */
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { roleRefusalSentence, type RoleRefusalAction } from '../../contracts/product/role-refusal.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import {
  NOT_COMMITTED_CODES,
  ProductMcpApplicationError,
  type FailureDetails,
} from '../../product-tools/errors.ts';
import { knownTaskReasons } from '../../product-tools/remedies.ts';
import { projectRoleRefusal } from '../../repositories/projects.ts';
import type { TaskRecord } from '../../repositories/records.ts';

/** For a failure after the write was handed over. Only a refusal proves anything; an abort does not. */
export function possiblyCommitted(error: unknown): boolean {
  // Both classes carry a code. Anything else, such as a plain Error from an abort, has none and so
  // counts as possibly committed.
  const hasCode = error instanceof CloudSupabaseError || error instanceof ProductMcpApplicationError;
  return !(hasCode && NOT_COMMITTED_CODES.has(error.code));
}

export function roleRefusalError(sentence: string, action: RoleRefusalAction): ProductMcpApplicationError {
  return new ProductMcpApplicationError('permission_denied', {
    details: { reason: 'project_role_refused', refused_action: action, message: cutWhole(sentence, 512) },
  });
}

export function applicationError(
  error: unknown,
  {
    details,
    currentTask,
  }: { readonly details?: FailureDetails; readonly currentTask?: TaskRecord | undefined } = {},
): ProductMcpApplicationError {
  // An error that is already translated is handed on as it is, with its own commit state and
  // issues; the details and currentTask given here are then not used.
  if (error instanceof ProductMcpApplicationError) return error;
  const refused = projectRoleRefusal(error);
  if (refused) return roleRefusalError(roleRefusalSentence(refused), refused.action);
  if (!(error instanceof CloudSupabaseError))
    return new ProductMcpApplicationError('internal', { cause: error });
  const { code, message, retryAfterMilliseconds } = error;
  return new ProductMcpApplicationError(code, {
    cause: error,
    currentTask,
    commitState: possiblyCommitted(error) ? 'unknown' : 'not_committed',
    details: {
      ...details,
      ...(knownTaskReasons.has(message) && {
        reason: message === 'task_run_superseded' ? 'superseded' : message,
      }),
      ...(retryAfterMilliseconds !== null && { retry_after_ms: retryAfterMilliseconds }),
    },
  });
}

/** A backend read. Its failure says "not committed", also when it comes before a tool's write. */
export async function read<Value>(reply: Promise<Value>): Promise<Value> {
  try {
    return await reply;
  } catch (error) {
    // applicationError may call the outcome unknown, which suits a write but not a read, so a new
    // error is built with the commit state set.
    const { code, details, cause } = applicationError(error);
    throw new ProductMcpApplicationError(code, { details, cause, commitState: 'not_committed' });
  }
}

/** The backend answered with another record than the one asked for. */
export function assertReply(holds: boolean): asserts holds {
  if (!holds) throw new ProductMcpApplicationError('internal');
}
