/**
 * Two failures of the engine process, each with a fixed name and code by which callers can tell
 * them apart.
 */
export class SidecarStartupError extends Error {
  override readonly name = 'SidecarStartupError';
  readonly code = 'sidecar-startup-failed';
}

export class SidecarRestartBudgetError extends Error {
  override readonly name = 'SidecarRestartBudgetError';
  readonly code = 'sidecar-restart-budget-exhausted';

  constructor() {
    super('OpenCode sidecar restart budget is exhausted');
  }
}
