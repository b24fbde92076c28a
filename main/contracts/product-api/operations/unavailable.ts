/*
 * Builds the failure results that operations give when their service is missing. They are created
 * once at load time and shared by all callers, so a caller must not change one in place. Some come
 * straight from productUnavailable, while those made by forNow are marked as worth trying again.
 */
import { productUnavailable, type ProductFailure } from '../../product/result.ts';

export const PRODUCT_UNAVAILABLE = 'Product services are unavailable in this desktop build.';

function forNow(message: string): ProductFailure {
  // The flag has to follow the spread so that it wins over any retryable value already in the
  // result.
  return { ...productUnavailable(message), retryable: true };
}

/** The answers of operations whose service this build, or this moment, lacks. */
export const unavailable = productUnavailable(PRODUCT_UNAVAILABLE);
export const productUnavailableResult = productUnavailable('This feature is unavailable.');
export const unavailableChecks = productUnavailable(
  'Automation checks are unavailable in this desktop build.',
);
export const unavailableProjects = productUnavailable('Projects are unavailable in this desktop build.');
export const unavailableWorkflowHistory = productUnavailable(
  'Item history is unavailable in this desktop build.',
);
/**
 * This and the next two may succeed on a later try, so they go through forNow.
 */
export const unavailableTaskExecutor = forNow('The task execution service is unavailable.');
export const unavailableSharedWorkspaces = forNow('Shared workspaces are unavailable.');
export const unavailableAchievements = forNow('Achievements are unavailable.');
