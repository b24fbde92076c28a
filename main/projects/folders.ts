/** Where each project's folder is on this computer. */
export { DesktopProjectWorkspaces, type FolderTask } from './folders/service.ts';
export { PrivateProjectFolders } from './private/private-folders.ts';
