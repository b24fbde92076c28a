/** Files that members attach, from the moment they choose them. */
export { DesktopChatProductActions } from './attachments/chat-actions.ts';
export { DesktopNativeResourcePicker, type DesktopNativeResourcePickerError } from './attachments/picker.ts';
export { ChatAttachmentStaging } from './attachments/staging.ts';
