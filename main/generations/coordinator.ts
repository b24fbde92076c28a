/** When and how the agent engine runs for the signed-in member. */
export { DesktopGovernedHarnessCoordinator } from './coordinator/coordinator.ts';
export type { CoordinatorOptions } from './coordinator/options.ts';
export { DesktopGovernedHarnessCoordinatorError } from './errors.ts';
