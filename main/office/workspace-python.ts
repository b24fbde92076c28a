// The Python that a chat's commands run with.
export { Preparations } from './python/preparations.ts';
export { WorkspacePython } from './python/workspace.ts';
