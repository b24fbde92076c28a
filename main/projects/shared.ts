/** Folders that members share through their own drives, recognised on every computer by a marker file. */
export { sharedWorkspaceFiles } from './markers/file-port.ts';
export type { FolderRequest } from './shared/options.ts';
export { SharedWorkspaceService } from './shared/service.ts';
export type { WorkspaceTask } from './shared/task-folders.ts';
