/** Where each project's folder is on this computer, and what is done in it. */
export type { MoveCopy } from './folders/move-copy.ts';
export type { SystemActions } from './folders/options.ts';
export { DesktopProjectWorkspaces } from './folders/service.ts';
export type { FolderTask } from './folders/task-folders.ts';
export { PrivateProjectFolders } from './private/private-folders.ts';
