/** This computer's own copies of project folders in OneDrive, SharePoint and Google Drive. */
export { createCloudFolderConnector, type ConnectorAccess } from './cloud/connector.ts';
export { CLOUD_COPY_CHECK_MS, ProjectCloudCopies, type CopyNotice } from './cloud/copies.ts';
export { projectCopyWorkspaceHandleId } from './cloud/handle.ts';
export { resolveCloudFolderIds } from './cloud/providers.ts';
