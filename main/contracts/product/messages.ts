export const PRODUCT_DATA_UNAVAILABLE = 'Product data is temporarily unavailable.';
export const AUTH_REQUIRED = 'Sign in and select an organization to continue.';
export const STALE_AFTER_WRITE = 'The change was saved, but local product data could not be refreshed.';
export const REQUEST_CANCELLED = 'The request was cancelled.';
export const TASK_SUPERSEDED =
  "This task ran again when its stage was repeated, so this earlier run can't change. Open its item to work on the current task.";

/** The backend's refusals of an archive that tell the member what to do, and so are shown as they are. */
export const archiveRecoveryMessages: ReadonlySet<string> = new Set([
  'Stop the running task before archiving it.',
  'Stop the running tasks before archiving this workflow.',
  'Resolve the pending task share before archiving.',
  'Archive or restore this task through its workflow.',
]);
