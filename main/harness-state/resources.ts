/** Local files and folders, known to everybody else by handles only. */
export { DurableChatAttachmentStore } from './durable/store.ts';
export type { InputAttachmentFile } from './resources/attachment-handles.ts';
export { HarnessWorkspaceCatalogueError } from './resources/catalogue-entries.ts';
export { DeviceStateHarnessWorkspaceCatalogue } from './resources/catalogue.ts';
export { FOLDER_MIME_TYPE } from './resources/media-types.ts';
export { HarnessResourceRegistryError } from './resources/registry-error.ts';
export { HarnessOpaqueResourceRegistry, type CreatePreviewBundle } from './resources/registry.ts';
