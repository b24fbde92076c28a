/** What a received task, workflow or Library item needs on its recipient's side, and setting that up. */
export type { DependencyCatalogue, DependencyWorkspaces } from './dependencies/check.ts';
export { DependencySetupIncompleteError, ReceivedDependencyService } from './dependencies/service.ts';
