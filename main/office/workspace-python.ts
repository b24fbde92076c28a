// The Python that a chat's commands run with.
export { Preparations } from './python/preparations.ts';
export type { Confine } from './python/steps.ts';
export { WorkspacePython } from './python/workspace.ts';
