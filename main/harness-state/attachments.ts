/** Files that members attach, from the moment they choose them. */
export { DesktopChatProductActions, type ChatProductActionsOptions } from './attachments/chat-actions.ts';
export { ChatAttachmentStaging, type ChatAttachmentStagingOptions } from './attachments/staging.ts';
