/** Local files and folders, known to everybody else by handles only. */
export { DurableChatAttachmentStore } from './durable/store.ts';
export { DeviceStateHarnessWorkspaceCatalogue } from './resources/catalogue.ts';
export { FOLDER_MIME_TYPE } from './resources/media-types.ts';
export { HarnessOpaqueResourceRegistry, type CreatePreviewBundle } from './resources/registry.ts';
