/** Files on their way between this computer and the cloud. */
export {
  SupabaseCommentAttachmentTransfer,
  type CommentAttachmentSelection,
  type CommentAttachmentTransferOptions,
  type InputAttachment,
  type InputAttachments,
} from './transfers/comment-upload.ts';
export { taskCommentAttachmentId } from './transfers/comment-attachment.ts';
export {
  CloudTaskCommentDownloadService,
  removeAbandonedDownloads,
  type CommentDownloadOptions,
  type DownloadResult,
} from './transfers/comment-download.ts';
export {
  SupabaseConnectorOutgoingFileTransfer,
  type ConnectorUpload,
  type ConnectorUploadOptions,
} from './transfers/connector-upload.ts';
export {
  assertNoNativeConnectorLocalFiles,
  connectorFileCallTimeoutMs,
  connectorSaveFolder,
  namesConnectorLocalFiles,
  namesConnectorSaveFolder,
  sendConnectorLocalFiles,
  TEMPORARY_DOWNLOAD_NOTE,
  withTemporaryDownloadNote,
  type ConnectorFileCall,
  type SentConnectorFiles,
} from './transfers/connector-files.ts';
export { ConnectorFileFailure, connectorFileFailureResult } from './transfers/connector-file-failure.ts';
export {
  openStableLocalFile,
  type ChatFolders,
  type StableLocalFile,
} from './transfers/stable-local-file.ts';
